import { CaptureFault } from './capture-fault.ts';
import type { AudioBudget, CaptureBarrier, CaptureBlock } from './types.ts';

export const captureRates: readonly number[] = [8000, 16_000, 44_100, 48_000];

// Three seconds: as much as the worklet's pool holds.
const maxBlocks = 150;
const maxQueueBytes = 1.5 * 2 ** 20;
const longestBatch = 5;
const sampleBytes = Float32Array.BYTES_PER_ELEMENT;

/** Throws unless the block holds up to 20 ms of audio in this format. */
export function validateCaptureBlock(
  block: CaptureBlock,
  rate: number,
  channelCount: number,
): void {
  const { frames, channels } = block;
  const isValid =
    Number.isInteger(frames) &&
    frames >= 1 &&
    frames <= rate / 50 &&
    Array.isArray(channels) &&
    channels.length === channelCount &&
    channels.every(
      (samples: unknown) =>
        samples instanceof Float32Array &&
        samples.length === frames &&
        samples.every((sample) => Number.isFinite(sample)),
    );
  if (!isValid) throw new CaptureFault();
}

/** Holds captured blocks in their order until they are encoded, and keeps their memory within a budget. */
export class CaptureQueue {
  /** The most memory that was in use, copies included. */
  peakBytes = 0;
  peakBlocks = 0;
  readonly #rate: number;
  readonly #channelCount: number;
  readonly #budget: AudioBudget | undefined;
  readonly #pending = new Map<number, CaptureBlock>();
  #inFlight: CaptureBlock[] = [];
  #next = 0;
  #sourceFrames = 0;
  #heldFrames = 0;
  #heldBytes = 0;
  #barrier: CaptureBarrier | undefined;

  constructor(rate: number, channelCount: number, budget?: AudioBudget) {
    if (!captureRates.includes(rate)) throw new CaptureFault();
    this.#rate = rate;
    this.#channelCount = channelCount;
    this.#budget = budget;
  }

  /** The number of frames ever offered. */
  get sourceFrames(): number {
    return this.#sourceFrames;
  }

  get report(): CaptureBarrier | undefined {
    return this.#barrier;
  }

  /** What the queue keeps in memory. Encoding copies each batch: into one array, and into the worker. */
  get retained() {
    const framesInFlight = this.#inFlight.reduce((sum, { frames }) => sum + frames, 0);
    const copies = Math.min(this.#inFlight.length, 2);
    const copiedFrames = framesInFlight * copies;
    return {
      audioMs: ((this.#heldFrames + copiedFrames) * 1000) / this.#rate,
      copiedAudioMs: (copiedFrames * 1000) / this.#rate,
      bytes: this.#heldBytes + copiedFrames * this.#channelCount * sampleBytes,
      units: this.#pending.size + this.#inFlight.length + copies,
    };
  }

  /** Returns true once every block up to the barrier was completed. Throws if audio is missing. */
  get finished(): boolean {
    const barrier = this.#barrier;
    if (!barrier || this.#inFlight.length > 0 || this.#next !== barrier.lastSequence + 1) {
      return false;
    }
    if (this.#pending.size > 0 || this.#sourceFrames !== barrier.sourceFrames) {
      throw new CaptureFault();
    }
    return true;
  }

  offer(block: CaptureBlock): void {
    validateCaptureBlock(block, this.#rate, this.#channelCount);
    const { sequence, frames } = block;
    const isExpected =
      Number.isSafeInteger(sequence) &&
      sequence >= this.#next + this.#inFlight.length &&
      sequence < this.#next + maxBlocks &&
      !this.#pending.has(sequence) &&
      sequence <= (this.#barrier?.lastSequence ?? Infinity);
    if (!isExpected) throw new CaptureFault();
    const blocks = this.#pending.size + this.#inFlight.length + 1;
    const bytes = this.#heldBytes + this.#countBytes(block);
    const { maxUnits = maxBlocks, maxBytes = maxQueueBytes } = this.#budget ?? {};
    if (blocks > maxUnits || bytes > maxBytes) throw new CaptureFault('SDK_BACKPRESSURE');
    this.#pending.set(sequence, block);
    this.#heldBytes = bytes;
    this.#sourceFrames += frames;
    this.#heldFrames += frames;
    this.peakBlocks = Math.max(this.peakBlocks, blocks);
    this.#measure();
  }

  take(): CaptureBlock | undefined {
    return this.takeBatch(1)?.[0];
  }

  /** Returns the next blocks that are there, without waiting for more. There is one batch at a time. */
  takeBatch(limit = longestBatch): readonly CaptureBlock[] | undefined {
    if (!Number.isInteger(limit) || limit < 1 || limit > longestBatch) throw new CaptureFault();
    if (this.#inFlight.length > 0) return undefined;
    const batch: CaptureBlock[] = [];
    while (batch.length < limit) {
      const block = this.#pending.get(this.#next + batch.length);
      if (!block) break;
      batch.push(block);
    }
    if (batch.length === 0) return undefined;
    for (const { sequence } of batch) this.#pending.delete(sequence);
    this.#inFlight = batch;
    this.#measure();
    return [...batch];
  }

  /** Releases the first block of the batch. */
  complete(sequence: number): void {
    const [block] = this.#inFlight;
    if (block?.sequence !== sequence) throw new CaptureFault();
    this.#heldBytes -= this.#countBytes(block);
    this.#heldFrames -= block.frames;
    this.#inFlight.shift();
    this.#next += 1;
  }

  /** Sets the end of the capture. */
  barrier({ lastSequence, sourceRateHz, sourceFrames }: CaptureBarrier): void {
    const held = [...this.#pending.keys(), ...this.#inFlight.map(({ sequence }) => sequence)];
    const isValid =
      !this.#barrier &&
      sourceRateHz === this.#rate &&
      Number.isSafeInteger(sourceFrames) &&
      sourceFrames >= 0 &&
      Number.isSafeInteger(lastSequence) &&
      lastSequence >= Math.max(-1, this.#next - 1) &&
      lastSequence < this.#next + maxBlocks &&
      held.every((sequence) => sequence <= lastSequence) &&
      (lastSequence === -1) === (sourceFrames === 0);
    if (!isValid) throw new CaptureFault();
    this.#barrier = Object.freeze({ lastSequence, sourceRateHz, sourceFrames });
  }

  clear(): void {
    this.#pending.clear();
    this.#inFlight = [];
    this.#heldBytes = 0;
    this.#heldFrames = 0;
  }

  #countBytes({ frames, channels }: CaptureBlock): number {
    if (!this.#budget) return frames * channels.length * sampleBytes;
    // A short block still occupies its whole buffer.
    const buffers = new Set(channels.map(({ buffer }) => buffer));
    return [...buffers].reduce((sum, { byteLength }) => sum + byteLength, 0);
  }

  #measure(): void {
    const { audioMs, bytes, units } = this.retained;
    const budget = this.#budget;
    const isOverBudget =
      budget && (audioMs > budget.maxAudioMs || bytes > budget.maxBytes || units > budget.maxUnits);
    if (isOverBudget || bytes > maxQueueBytes) throw new CaptureFault('SDK_BACKPRESSURE');
    this.peakBytes = Math.max(this.peakBytes, bytes);
  }
}
