import type { CategoryLogger } from '#shared/logger.ts';
import { DICTATION_AUDIO } from '#shared/voice/dictation.ts';

const SAMPLE_RATE = DICTATION_AUDIO.sampleRate;
const FFT_SIZE = 512;
const MEL_BANDS = 26;
/** Two seconds of speech. */
const MIN_ENROLL_FRAMES = 100;
const MAX_ENROLL_SAMPLES = 10 * SAMPLE_RATE;
const minTimedOutFrames = 5;

/** 20 milliseconds, as long as the blocks in which pages record. */
const frameSamples = SAMPLE_RATE / 50;
const spectrumBins = FFT_SIZE / 2 + 1;
/** Without the first coefficient, which is only the loudness. */
const coefficients = 12;
/** Quieter frames say nothing about the voice. */
const quietestVoice = 0.004;
/** Single sounds differ more than voices do, so the distance is that of the last second's mean sound. */
const smoothing = 0.04;
const unlikeVoiceGain = 0.15;
const suppressedBelow = 0.99;
const diagnosticFrames = 30;

interface Fingerprint {
  means: Float64Array;
  deviations: Float64Array;
  /** Up to `near`, a frame is the speaker's; from `far` on, it is somebody else's. */
  near: number;
  far: number;
}

/** Learns the voice with which a stream of samples begins, and attenuates other voices afterwards. */
export class VoiceprintDspProcessor {
  readonly #log: Pick<CategoryLogger, 'debug' | 'info'>;
  readonly #bitReversal = createBitReversal();
  readonly #melFilterbank = this.buildMelFilterbank();
  readonly #window = Float64Array.from(
    { length: frameSamples },
    (_, at) => 0.5 - 0.5 * Math.cos((2 * Math.PI * at) / frameSamples),
  );
  #processedSamples = 0;
  #residual: number[] = [];
  #enrollMfccs: Float64Array[] = [];
  #fingerprint: Fingerprint | undefined;
  #recent: Float64Array | undefined;
  #lastGain = 1;
  #lastDistance = 0;
  #isolationFrameCounter = 0;
  #lastDiagLogFrame = 0;

  constructor(log: Pick<CategoryLogger, 'debug' | 'info'>) {
    this.#log = log;
  }

  get isEnrolled(): boolean {
    return this.#fingerprint !== undefined;
  }

  /** Takes and returns 16-bit values, as many as it gets. */
  processSamples(samples: readonly number[]): number[] {
    const buffer = this.#residual.concat(samples.map((sample) => sample / 32_768));
    this.#processedSamples += samples.length;
    if (!this.isEnrolled) {
      const known = this.#enrollMfccs.length;
      this.#collectEnrollFrames(buffer);
      this.#updateResidualAfterFrameScan(buffer);
      const newFrames = this.#enrollMfccs.length - known;
      if (this.#processedSamples <= SAMPLE_RATE || newFrames > 0) {
        this.#log.debug('Voiceprint enrollment chunk processed', {
          samples: samples.length,
          newFrames,
          totalFrames: this.#enrollMfccs.length,
          processedSamples: this.#processedSamples,
        });
      }
      this.tryBuildFingerprint();
      return [...samples];
    }
    const { output, consumed } = this.#processWithFrameMask(buffer);
    this.#residual = buffer.slice(consumed);
    if (output.length < samples.length) return [...samples];
    return output.slice(output.length - samples.length).map(toSample);
  }

  tryBuildFingerprint(): void {
    if (this.isEnrolled) return;
    const frames = this.#enrollMfccs.length;
    if (frames >= MIN_ENROLL_FRAMES) {
      const elapsedMs = Math.round((this.#processedSamples / SAMPLE_RATE) * 1000);
      this.#log.info('Voiceprint enrollment ready', { frames, elapsedMs });
    } else if (this.#processedSamples >= MAX_ENROLL_SAMPLES && frames >= minTimedOutFrames) {
      this.#log.info('Voiceprint enrollment timed out, using available frames', { frames });
    } else return;
    this.#fingerprint = buildFingerprint(this.#enrollMfccs);
    this.#enrollMfccs = [];
  }

  /** Returns the weights of each band for the bins of the spectrum. */
  buildMelFilterbank(): number[][] {
    const top = hzToMel(SAMPLE_RATE / 2);
    const points = Array.from({ length: MEL_BANDS + 2 }, (_, point) => {
      const hz = melToHz((top * point) / (MEL_BANDS + 1));
      return Math.min(Math.floor((FFT_SIZE * hz) / SAMPLE_RATE), spectrumBins - 1);
    });
    return Array.from({ length: MEL_BANDS }, (_, band) => {
      const [left = 0, centre = 0, right = 0] = points.slice(band, band + 3);
      return Array.from({ length: spectrumBins }, (__, bin) => {
        if (bin >= left && bin < centre) return (bin - left) / Math.max(1, centre - left);
        if (bin >= centre && bin < right) return (right - bin) / Math.max(1, right - centre);
        return 0;
      });
    });
  }

  logMaskDiagnostics(distances: readonly number[], gains: readonly number[]): void {
    this.#isolationFrameCounter += distances.length;
    if (this.#isolationFrameCounter - this.#lastDiagLogFrame < diagnosticFrames) return;
    this.#lastDiagLogFrame = this.#isolationFrameCounter;
    this.#log.debug('Voiceprint mask diagnostics', {
      frames: distances.length,
      averageDistance: round(mean(distances)),
      minDistance: round(Math.min(...distances)),
      maxDistance: round(Math.max(...distances)),
      averageGain: round(mean(gains)),
      suppressed: gains.filter((gain) => gain < suppressedBelow).length,
    });
  }

  /** Transforms `FFT_SIZE` points in place. */
  fft(re: Float64Array, im: Float64Array): void {
    for (const [at, reversed] of this.#bitReversal.entries()) {
      if (reversed <= at) continue;
      [re[at], re[reversed]] = [re[reversed]!, re[at]!];
      [im[at], im[reversed]] = [im[reversed]!, im[at]!];
    }
    for (let length = 2; length <= FFT_SIZE; length *= 2) {
      const half = length / 2;
      const stepRe = Math.cos((-2 * Math.PI) / length);
      const stepIm = Math.sin((-2 * Math.PI) / length);
      for (let start = 0; start < FFT_SIZE; start += length) {
        let twiddleRe = 1;
        let twiddleIm = 0;
        for (let even = start; even < start + half; even += 1) {
          const odd = even + half;
          const re1 = twiddleRe * re[odd]! - twiddleIm * im[odd]!;
          const im1 = twiddleRe * im[odd]! + twiddleIm * re[odd]!;
          re[odd] = re[even]! - re1;
          im[odd] = im[even]! - im1;
          re[even]! += re1;
          im[even]! += im1;
          const nextRe = twiddleRe * stepRe - twiddleIm * stepIm;
          twiddleIm = twiddleRe * stepIm + twiddleIm * stepRe;
          twiddleRe = nextRe;
        }
      }
    }
  }

  #collectEnrollFrames(buffer: readonly number[]): void {
    for (let start = 0; start + frameSamples <= buffer.length; start += frameSamples) {
      const mfcc = this.#toMfcc(buffer.slice(start, start + frameSamples));
      if (mfcc) this.#enrollMfccs.push(mfcc);
    }
  }

  #updateResidualAfterFrameScan(buffer: readonly number[]): void {
    this.#residual = buffer.slice(buffer.length - (buffer.length % frameSamples));
  }

  /**
   * Returns the whole buffer, so that its end is the newest chunk whatever that one's length, or nothing if the buffer
   * does not fill a frame. Samples after the last frame get its gain, and are analysed with the next chunk.
   */
  #processWithFrameMask(buffer: readonly number[]): { output: number[]; consumed: number } {
    const consumed = buffer.length - (buffer.length % frameSamples);
    if (consumed === 0) return { output: [], consumed };
    const output: number[] = [];
    const distances: number[] = [];
    const gains: number[] = [];
    for (let start = 0; start < consumed; start += frameSamples) {
      const frame = buffer.slice(start, start + frameSamples);
      const previous = this.#lastGain;
      const gain = this.#toGain(frame);
      // A sudden change of the gain would be heard as a click.
      for (const [at, sample] of frame.entries())
        output.push(sample * (previous + ((gain - previous) * (at + 1)) / frameSamples));
      distances.push(this.#lastDistance);
      gains.push(gain);
    }
    for (const sample of buffer.slice(consumed)) output.push(sample * this.#lastGain);
    this.logMaskDiagnostics(distances, gains);
    return { output, consumed };
  }

  #toGain(frame: readonly number[]): number {
    const mfcc = this.#toMfcc(frame);
    const fingerprint = this.#fingerprint;
    if (!mfcc || !fingerprint) return this.#lastGain;
    this.#recent = smooth(this.#recent ?? fingerprint.means, mfcc);
    this.#lastDistance = distanceTo(fingerprint, this.#recent);
    const { near, far } = fingerprint;
    const unlikeness = Math.min(1, Math.max(0, (this.#lastDistance - near) / (far - near)));
    this.#lastGain = 1 - unlikeness * (1 - unlikeVoiceGain);
    return this.#lastGain;
  }

  /** Returns what the sound is made of, or undefined for a frame without a voice. */
  #toMfcc(frame: readonly number[]): Float64Array | undefined {
    const power = frame.reduce((sum, sample) => sum + sample * sample, 0) / frame.length;
    if (Math.sqrt(power) < quietestVoice) return undefined;
    const re = new Float64Array(FFT_SIZE);
    const im = new Float64Array(FFT_SIZE);
    for (const [at, sample] of frame.entries()) re[at] = sample * this.#window[at]!;
    this.fft(re, im);
    const bands = this.#melFilterbank.map((weights) => {
      let energy = 0;
      for (const [bin, weight] of weights.entries())
        if (weight > 0) energy += weight * (re[bin]! ** 2 + im[bin]! ** 2);
      return Math.log(energy + 1e-10);
    });
    return Float64Array.from({ length: coefficients }, (_, index) =>
      bands.reduce(
        (sum, band, at) => sum + band * Math.cos((Math.PI * (index + 1) * (at + 0.5)) / MEL_BANDS),
        0,
      ),
    );
  }
}

/** Returns a filter for the 16-bit frames of one dictation. */
export function createVoiceprintFilter(
  log: Pick<CategoryLogger, 'debug' | 'info'>,
): (frame: Buffer) => Buffer {
  const processor = new VoiceprintDspProcessor(log);
  return (frame) => {
    const samples = Array.from({ length: frame.length / 2 }, (_, at) => frame.readInt16LE(at * 2));
    const filtered = Buffer.alloc(frame.length);
    for (const [at, sample] of processor.processSamples(samples).entries())
      filtered.writeInt16LE(sample, at * 2);
    return filtered;
  };
}

function buildFingerprint(mfccs: readonly Float64Array[]): Fingerprint {
  const of = (index: number): number[] => mfccs.map((mfcc) => mfcc[index]!);
  const means = Float64Array.from({ length: coefficients }, (_, index) => mean(of(index)));
  const deviations = Float64Array.from({ length: coefficients }, (_, index) =>
    Math.max(1e-3, Math.sqrt(mean(of(index).map((value) => (value - means[index]!) ** 2)))),
  );
  let recent: Float64Array = means;
  const distances = mfccs.map((mfcc) => {
    recent = smooth(recent, mfcc);
    return distanceTo({ means, deviations }, recent);
  });
  const usual = Math.max(0.1, ...distances);
  return { means, deviations, near: usual * 1.5, far: usual * 2.2 };
}

function smooth(previous: Float64Array, next: Float64Array): Float64Array {
  return previous.map((value, at) => value + (next[at]! - value) * smoothing);
}

/** Returns the distance in standard deviations. */
function distanceTo(
  { means, deviations }: Pick<Fingerprint, 'means' | 'deviations'>,
  mfcc: Float64Array,
): number {
  const squares = Array.from(mfcc, (value, at) => ((value - means[at]!) / deviations[at]!) ** 2);
  return Math.sqrt(mean(squares));
}

function createBitReversal(): Uint16Array {
  const bits = Math.log2(FFT_SIZE);
  return Uint16Array.from({ length: FFT_SIZE }, (_, index) => {
    let reversed = 0;
    for (let bit = 0; bit < bits; bit += 1)
      if (index & (1 << bit)) reversed |= 1 << (bits - 1 - bit);
    return reversed;
  });
}

function toSample(value: number): number {
  return Math.round(clampSample(value) * 32_767);
}

function clampSample(value: number): number {
  return Math.min(1, Math.max(-1, value));
}

function hzToMel(hz: number): number {
  return 2595 * Math.log10(1 + hz / 700);
}

function melToHz(mel: number): number {
  return 700 * (10 ** (mel / 2595) - 1);
}

function mean(values: readonly number[]): number {
  return values.reduce((sum, value) => sum + value, 0) / values.length;
}

function round(value: number): number {
  return Math.round(value * 100) / 100;
}
