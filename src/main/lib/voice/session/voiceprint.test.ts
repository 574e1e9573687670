import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { VoiceprintDspProcessor } from './voiceprint.ts';

const rate = 16_000;

/** Returns a voice that changes its sounds three times a second, around the given pitch and resonances. */
function voice(seconds: number, pitch: number, resonances: number[]): number[] {
  const harmonics = Array.from({ length: 30 }, (_, index) => (index + 1) * pitch);
  return Array.from({ length: seconds * rate }, (_, at) => {
    const vowel = 1 + 0.15 * Math.sin(Math.floor((at / rate) * 3) * 2);
    let sample = 0;
    for (const hertz of harmonics) {
      const loudness = resonances.reduce(
        (sum, resonance) => sum + Math.exp(-(((hertz - resonance * vowel) / 250) ** 2)),
        0.02,
      );
      sample += loudness * Math.sin((2 * Math.PI * hertz * at) / rate);
    }
    return Math.round(sample * 2500);
  });
}

function process(processor: VoiceprintDspProcessor, samples: number[], step: number): number[] {
  const output: number[] = [];
  for (let at = 0; at < samples.length; at += step) {
    const chunk = samples.slice(at, at + step);
    const processed = processor.processSamples(chunk);
    expect(processed).toHaveLength(chunk.length);
    output.push(...processed);
  }
  return output;
}

const loudness = (samples: number[]): number =>
  Math.sqrt(samples.reduce((sum, sample) => sum + sample ** 2, 0) / samples.length);

test.each([1600, 1001])('keeps the first voice and attenuates others, in chunks of %i', (step) => {
  const processor = new VoiceprintDspProcessor(silentLogger);
  const first = voice(3, 110, [500, 1500, 2500]);
  const learned = first.slice(0, rate);
  expect(process(processor, learned, step)).toEqual(learned);
  expect(processor.isEnrolled).toBe(false);
  process(processor, first, step);
  expect(processor.isEnrolled).toBe(true);
  const own = process(processor, first, step);
  const difference = own.map((sample, at) => sample - first[at]!);
  expect(loudness(difference)).toBeLessThan(loudness(first) / 50);

  const other = voice(3, 230, [900, 2400, 3600]);
  const masked = process(processor, other, step);
  expect(loudness(masked.slice(2 * rate))).toBeLessThan(loudness(other) / 3);
  const loudest = process(
    processor,
    Array.from({ length: 1600 }, () => -32_768),
    step,
  );
  expect(Math.min(...loudest)).toBeGreaterThanOrEqual(-32_767);
});

test('learns from a few sounds only after a long wait', () => {
  const silence = Array.from({ length: 10 * rate }, () => 0);
  const sounds = (frames: number) => voice(1, 110, [500, 1500]).slice(0, frames * 320);
  for (const [frames, isEnrolled] of [
    [4, false],
    [5, true],
  ] as const) {
    const processor = new VoiceprintDspProcessor(silentLogger);
    process(processor, [...sounds(frames), ...silence], 1600);
    expect(processor.isEnrolled).toBe(isEnrolled);
  }
});

test('transforms an impulse and a constant signal', () => {
  const processor = new VoiceprintDspProcessor(silentLogger);
  const transform = (signal: Float64Array): number[] => {
    const im = new Float64Array(signal.length);
    processor.fft(signal, im);
    return Array.from(signal, (re, bin) => Math.round(Math.hypot(re, im[bin]!) * 1e6) / 1e6);
  };
  const impulse = new Float64Array(512);
  impulse[0] = 1;
  expect(new Set(transform(impulse))).toEqual(new Set([1]));
  const [first, ...others] = transform(new Float64Array(512).fill(2));
  expect([first, ...new Set(others)]).toEqual([1024, 0]);
});
