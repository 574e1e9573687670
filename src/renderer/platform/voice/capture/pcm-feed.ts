import { CaptureFault } from './capture-fault.ts';
import { captureRates, validateCaptureBlock } from './capture-queue.ts';
import { splitBudget } from './parallel-capture.ts';
import type {
  CaptureBarrier,
  CaptureBlock,
  CaptureFeed,
  FeedOwner,
  PcmFormat,
  PcmSource,
} from './types.ts';

const longestBatch = 5;
const longestCaptureSeconds = 180;
/** A source that answers at once, although it has nothing, must not be asked in a tight loop. */
const retryMs = 5;

/** Reads the blocks of a `PcmSource`, and checks that none is missing. */
export class PcmFeed implements CaptureFeed {
  readonly #owner: FeedOwner;
  readonly #source: PcmSource;
  #format: PcmFormat = { rate: 0, channels: 0 };
  #reading: Promise<void> | undefined;
  #retry: ReturnType<typeof setTimeout> | undefined;
  #isDisposed = false;
  #hasBarrier = false;
  #nextSequence = 0;
  #frames = 0;
  #keptFrames = 0;
  #lastKept = -1;

  constructor(owner: FeedOwner, source: PcmSource) {
    this.#owner = owner;
    this.#source = source;
  }

  async prepare(): Promise<PcmFormat> {
    this.#format = await this.#owner.observer.promise('source_open', async () => {
      const format = await this.#openSource();
      const isValid = captureRates.includes(format.rate) && [1, 2].includes(format.channels);
      if (!isValid) throw new CaptureFault();
      return { rate: format.rate, channels: format.channels };
    });
    return this.#format;
  }

  async open(): Promise<void> {
    if (this.#owner.options.capture) return;
    // The source keeps the other blocks until the task starts.
    await this.#owner.observer.promise('source_read', () => {
      this.#reading = this.#read().then(() => {});
      return this.#reading;
    });
    this.#reading = undefined;
  }

  close(): void {
    void (async () => {
      try {
        await this.#source.stop();
        this.pull();
      } catch (error) {
        this.#owner.fail(error);
      }
    })();
  }

  pull(): void {
    const isWaiting = this.#reading || this.#hasBarrier || this.#isDisposed || !this.#owner.isIdle;
    if (isWaiting) return;
    clearTimeout(this.#retry);
    this.#reading = this.#readAndPump();
  }

  takeBack(): void {}

  async dispose(): Promise<boolean> {
    this.#isDisposed = true;
    clearTimeout(this.#retry);
    const disposed = (async () => this.#source.dispose())();
    const [result] = await Promise.allSettled([disposed, this.#reading]);
    return result.status === 'fulfilled';
  }

  async #openSource(): Promise<PcmFormat> {
    const { capture } = this.#owner.options;
    if (!capture) return this.#source.open();
    const owner = this.#owner;
    return this.#source.openParallel!({
      ...capture,
      sourceBufferBudget: splitBudget(capture.sourceBufferBudget).source,
      notifications: {
        captureStarted: (atMs) => owner.captureStarted(atMs),
        reportLevel: (level, atMs) => owner.reportLevel(level, atMs),
        sourceLimitReached: (atMs) => owner.sourceLimitReached(atMs),
        fail: (error) => owner.fail(error, ['SDK_BACKPRESSURE', 'SDK_CONFIG_ERROR', 'SDK_TIMEOUT']),
      },
    });
  }

  async #readAndPump(): Promise<void> {
    try {
      const isEmpty = await this.#read();
      this.#reading = undefined;
      if (this.#isDisposed) return;
      if (isEmpty) this.#retry = setTimeout(() => this.pull(), retryMs);
      else this.#owner.pump();
    } catch (error) {
      this.#owner.fail(error);
    }
  }

  /** Returns whether there was nothing to read. */
  async #read(): Promise<boolean> {
    const { blocks, barrier } = await this.#source.read();
    if (this.#isDisposed) return true;
    if (!Array.isArray(blocks) || blocks.length > longestBatch) throw new CaptureFault();
    const before = this.#frames;
    for (const block of blocks) this.#accept(block);
    if (this.#frames - before > this.#format.rate / 10) throw new CaptureFault();
    if (barrier) this.#end(barrier);
    return blocks.length === 0 && !barrier;
  }

  #accept(block: CaptureBlock): void {
    const { rate, channels } = this.#format;
    validateCaptureBlock(block, rate, channels);
    const { capture } = this.#owner.options;
    const limit = capture ? Math.floor((rate * capture.maxRecordingMs) / 1000) : Infinity;
    if (block.sequence !== this.#nextSequence || this.#frames + block.frames > limit) {
      throw new CaptureFault();
    }
    this.#nextSequence += 1;
    this.#frames += block.frames;
    const frames = Math.min(block.frames, rate * longestCaptureSeconds - this.#keptFrames);
    if (frames === 0) return;
    this.#owner.offer({
      ...block,
      frames,
      channels: block.channels.map((samples) => trim(samples, frames)),
    });
    this.#keptFrames += frames;
    this.#lastKept = block.sequence;
  }

  #end({ lastSequence, sourceRateHz, sourceFrames }: CaptureBarrier): void {
    const isValid =
      this.#owner.isStopping &&
      !this.#hasBarrier &&
      lastSequence === this.#nextSequence - 1 &&
      sourceFrames === this.#frames;
    if (!isValid) throw new CaptureFault();
    this.#hasBarrier = true;
    this.#owner.end({ lastSequence: this.#lastKept, sourceRateHz, sourceFrames: this.#keptFrames });
  }
}

/** Returns the first samples. They own their buffer, because the worker gets a copy of all of it. */
function trim(samples: Float32Array<ArrayBuffer>, frames: number): Float32Array<ArrayBuffer> {
  const isWhole = samples.length === frames && samples.byteLength === samples.buffer.byteLength;
  return isWhole ? samples : samples.slice(0, frames);
}
