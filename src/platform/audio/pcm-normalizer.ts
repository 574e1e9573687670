import { AudioCodecError } from './codec-error.ts';
import { allocate } from './codec-memory.ts';
import type { NormalizerReport, ResampleModule } from './types.ts';

const TARGET_RATE_HZ = 16_000;
const SOURCE_RATES_HZ = [8000, 16_000, 44_100, 48_000];
const MAX_SECONDS = 180;
/** 100 ms at the highest rate. */
const INPUT_FRAMES = 4800;
const OUTPUT_SAMPLES = 9600;
const MAX_CARRY = 32;
const MAX_FLUSH_PASSES = 8;

/** Tests whether audio of this rate and number of channels can be normalised. */
export function isSourceFormat(rateHz: number, channels: number): boolean {
  return SOURCE_RATES_HZ.includes(rateHz) && (channels === 1 || channels === 2);
}

/**
 * Turns captured audio into 16 kHz mono samples, of which there are exactly as many as the source's frames make once
 * `finish` has run. A failure of `push` or `finish` releases the normaliser.
 */
export class PcmNormalizer {
  readonly #module: ResampleModule;
  readonly #rate: number;
  readonly #channels: number;
  readonly #handle: number;
  readonly #input: number;
  readonly #output: number;
  /** Resampled values that lie beyond what the source's frames make so far. */
  #carry = new Float32Array();
  #sourceFrames = 0;
  #normalizedSamples = 0;
  #isFinished = false;
  #isReleased = false;

  constructor(module: ResampleModule, sourceRateHz: number, channels: number) {
    if (!isSourceFormat(sourceRateHz, channels))
      throw new AudioCodecError('AUDIO_INPUT', '采样率或通道数不支持');
    this.#module = module;
    this.#rate = sourceRateHz;
    this.#channels = channels;
    this.#handle = module._res_create(sourceRateHz);
    if (this.#handle === 0) throw new AudioCodecError('AUDIO_CODEC', '重采样器初始化失败');
    let input = 0;
    try {
      input = allocate(module, INPUT_FRAMES * 4);
      this.#output = allocate(module, OUTPUT_SAMPLES * 4);
    } catch (error) {
      if (input !== 0) module._free(input);
      module._res_destroy(this.#handle);
      throw error;
    }
    this.#input = input;
  }

  /** Takes at most 100 ms, as one array per channel, and returns the samples that became ready. */
  push(channels: readonly Float32Array[]): Int16Array<ArrayBuffer> {
    this.#assertUsable();
    if (this.#isFinished) throw new AudioCodecError('AUDIO_STATE', '重采样器已经结束');
    return this.#releaseOnFailure(() => {
      const frames = this.#mix(channels);
      this.#sourceFrames += frames;
      const resampled = this.#resample(frames, '重采样输入未完整处理');
      const samples = this.#take(resampled);
      if (this.#carry.length > MAX_CARRY)
        throw new AudioCodecError('AUDIO_BACKPRESSURE', '重采样分数余量超过预算');
      return samples;
    });
  }

  /** Returns the last samples. Later calls return none. */
  finish(): Int16Array<ArrayBuffer> {
    this.#assertUsable();
    if (this.#isFinished) return new Int16Array();
    return this.#releaseOnFailure(() => {
      const missing = this.#target - this.#normalizedSamples;
      const samples = new Int16Array(missing);
      const latency = this.#module._res_input_latency(this.#handle);
      const frames = Math.max(32, latency + Math.ceil(this.#rate / TARGET_RATE_HZ) * 4);
      const zeros = Math.min(INPUT_FRAMES, frames);
      let count = 0;
      for (let pass = 0; pass < MAX_FLUSH_PASSES && count < missing; pass++) {
        this.#module.HEAPF32.fill(0, this.#input / 4, this.#input / 4 + zeros);
        const ready = this.#take(this.#resample(zeros, '重采样收尾失败'));
        samples.set(ready, count);
        count += ready.length;
      }
      if (count !== missing) throw new AudioCodecError('AUDIO_CODEC', '重采样总数与源计数不一致');
      this.#isFinished = true;
      return samples;
    });
  }

  getReport(): NormalizerReport {
    this.#assertUsable();
    return {
      sourceRateHz: this.#rate,
      sourceFrames: this.#sourceFrames,
      normalizedSamples: this.#normalizedSamples,
    };
  }

  dispose(): void {
    if (this.#isReleased) return;
    this.#isReleased = true;
    this.#module._res_destroy(this.#handle);
    this.#module._free(this.#input);
    this.#module._free(this.#output);
  }

  get #target(): number {
    return Math.floor((this.#sourceFrames * TARGET_RATE_HZ) / this.#rate);
  }

  /** Writes the mean of the channels into the module's input buffer and returns the number of frames. */
  #mix(channels: readonly Float32Array[]): number {
    if (
      !Array.isArray(channels) ||
      channels.length !== this.#channels ||
      !channels.every((channel) => channel instanceof Float32Array)
    )
      throw new AudioCodecError('AUDIO_INPUT', '输入通道不合法');
    const frames = channels[0]!.length;
    if (
      channels.some(({ length }) => length !== frames) ||
      frames < 1 ||
      frames > Math.floor(this.#rate / 10) ||
      this.#sourceFrames + frames > this.#rate * MAX_SECONDS
    )
      throw new AudioCodecError('AUDIO_INPUT', '输入须为完整声道帧且每块不超过100ms');
    const mono = this.#module.HEAPF32.subarray(this.#input / 4, this.#input / 4 + frames);
    mono.fill(0);
    for (const channel of channels) {
      for (let i = 0; i < frames; i++) {
        const value = channel[i]!;
        if (!Number.isFinite(value)) throw new AudioCodecError('AUDIO_INPUT', '输入包含非有限样本');
        mono[i]! += clamp(value) / channels.length;
      }
    }
    return frames;
  }

  /** Returns a view of the module's output buffer, valid until the next call. */
  #resample(frames: number, failure: string): Float32Array {
    const count = this.#module._res_process(
      this.#handle,
      this.#input,
      frames,
      this.#output,
      OUTPUT_SAMPLES,
    );
    if (count < 0 || this.#module._res_consumed(this.#handle) !== frames)
      throw new AudioCodecError('AUDIO_CODEC', failure);
    return this.#module.HEAPF32.subarray(this.#output / 4, this.#output / 4 + count);
  }

  /** Converts what is due, and keeps the rest for the next call. */
  #take(resampled: Float32Array): Int16Array<ArrayBuffer> {
    const values = new Float32Array(this.#carry.length + resampled.length);
    values.set(this.#carry);
    values.set(resampled, this.#carry.length);
    const due = Math.min(values.length, this.#target - this.#normalizedSamples);
    this.#carry = values.slice(due);
    this.#normalizedSamples += due;
    return new Int16Array(due).map((_, i) => toInt16(values[i]!));
  }

  #assertUsable(): void {
    if (this.#isReleased) throw new AudioCodecError('AUDIO_STATE', '重采样器已经释放');
  }

  #releaseOnFailure<Result>(run: () => Result): Result {
    try {
      return run();
    } catch (error) {
      this.dispose();
      throw error;
    }
  }
}

function clamp(value: number): number {
  return Math.max(-1, Math.min(1, value));
}

function toInt16(value: number): number {
  if (!Number.isFinite(value)) throw new AudioCodecError('AUDIO_CODEC', '重采样输出不合法');
  return Math.round(clamp(value) * (value < 0 ? 32_768 : 32_767));
}
