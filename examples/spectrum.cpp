// Finds the tone on each channel of a noisy recording, with all channels in one call.
#include <vok/transforms.h>

#include <cmath>
#include <complex>
#include <cstdio>
#include <numbers>
#include <random>
#include <vector>

int main()
{
    constexpr int64_t channels = 3, samples = 8000;  // one second
    const double tones[channels] = {262, 330, 392};

    // The channels take turns, as in a sound file.
    std::vector<double> sound;
    std::mt19937 bits;
    std::normal_distribution<double> noise(0, 2);
    for (int64_t time = 0; time < samples; ++time)
        for (const double tone : tones)
            sound.push_back(std::sin(2 * std::numbers::pi * tone * double(time) / samples) + noise(bits));

    // Real values have samples / 2 + 1 complex points. The spectra lie one behind the other.
    constexpr int64_t points = samples / 2 + 1;
    std::vector<std::complex<double>> spectra(channels * points);
    vok_dft_descriptor* transform =
        vok_dft_create_descriptor(1, &samples, 1, VOK_DFT_OUT_OF_PLACE, vok_dft_bless_node_thr);
    if (!transform) return 1;
    transform->dimension[0].in_stride = channels;
    transform->batch = {channels, 1, points};
    int32_t status = vok_dft_commit_node_d_r2c_1d_omp(transform->node);
    if (status == 0) status = vok_dft_compute_forward_dz_out_par(transform, sound.data(), spectra.data(), nullptr);
    vok_dft_free_descriptor(transform);
    if (status != 0) {
        std::printf("failed with status %d\n", status);
        return 1;
    }

    for (int64_t channel = 0; channel < channels; ++channel) {
        const std::complex<double>* const spectrum = &spectra[size_t(channel * points)];
        int64_t loudest = 1;
        for (int64_t k = 2; k < points; ++k)
            if (std::abs(spectrum[k]) > std::abs(spectrum[loudest])) loudest = k;
        std::printf("channel %d: %d Hz\n", int(channel), int(loudest));
    }
}
