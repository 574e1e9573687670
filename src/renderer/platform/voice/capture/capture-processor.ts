import type { WorkletCapture } from './types.ts';

// This script runs on the browser's audio thread, which must never wait: while it captures, it allocates no samples.

declare const sampleRate: number;
declare function registerProcessor(name: string, processor: unknown): void;
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}

interface ProcessorOptions {
  readonly processorOptions?: {
    readonly capture?: WorkletCapture;
    /** Captures for as long as the user speaks, rather than for three minutes. */
    readonly isEndless?: boolean;
  };
}

type FaultCode = 'SDK_RECORDER_ERROR' | 'SDK_CONFIG_ERROR' | 'SDK_BACKPRESSURE';
type Samples = Float32Array<ArrayBuffer>;

const supportedRates = [8000, 16_000, 44_100, 48_000];
const poolSize = 150;
/** Lets dictation survive a page that is busy for ten seconds. */
const endlessPoolSize = 500;
const longestCaptureMs = 180_000;

/** Posts the input as blocks of 20 ms. Their buffers come from a pool and return to it. */
export class AsrCaptureProcessor extends AudioWorkletProcessor {
  readonly #capture: WorkletCapture | undefined;
  readonly #isEndless: boolean;
  readonly #capacity = sampleRate / 50;
  readonly #pool: Samples[][] = [];
  readonly #outstanding = new Set<number>();
  #operationId = '';
  #sessionId = '';
  #isOpen = false;
  #isStopped = false;
  #channels = 0;
  #block: Samples[] | undefined;
  #fill = 0;
  #sequence = 0;
  #frames = 0;

  constructor({ processorOptions }: ProcessorOptions = {}) {
    super();
    this.#capture = processorOptions?.capture;
    this.#isEndless = processorOptions?.isEndless === true;
    this.port.onmessage = ({ data }: MessageEvent<unknown>) => this.#receive(data);
  }

  process(
    [input]: readonly (readonly Samples[])[],
    outputs: readonly (readonly Samples[])[],
  ): boolean {
    for (const output of outputs) for (const channel of output) channel.fill(0);
    if (this.#isStopped || !input?.[0]?.length) return true;
    if (this.#channels === 0) this.#prepare(input.length);
    if (this.#isOpen) this.#take(input);
    return true;
  }

  #prepare(channels: number): void {
    if (!supportedRates.includes(sampleRate) || channels > 2) {
      this.#fail('SDK_RECORDER_ERROR');
      return;
    }
    const freeSize = this.#isEndless ? endlessPoolSize : poolSize;
    const size = this.#capture ? this.#countBlocks(this.#capture, channels) : freeSize;
    if (size < 1) {
      this.#fail('SDK_CONFIG_ERROR');
      return;
    }
    while (this.#pool.length < size) {
      this.#pool.push(Array.from({ length: channels }, () => new Float32Array(this.#capacity)));
    }
    this.#channels = channels;
    this.#post({ type: 'format', rate: sampleRate, channels });
  }

  /** Returns how many blocks fit into the budget, or 0 if it is invalid. */
  #countBlocks({ maxRecordingMs, sourceBufferBudget }: WorkletCapture, channels: number): number {
    const { maxAudioMs, maxBytes, maxUnits } = sourceBufferBudget;
    const limits = [maxAudioMs, maxBytes, maxUnits, maxRecordingMs];
    const areValid = limits.every((limit) => Number.isSafeInteger(limit) && limit > 0);
    if (!areValid || maxRecordingMs > longestCaptureMs) return 0;
    const blockBytes = this.#capacity * channels * Float32Array.BYTES_PER_ELEMENT;
    const [audio, bytes] = [Math.floor(maxAudioMs / 20), Math.floor(maxBytes / blockBytes)];
    return Math.min(poolSize, maxUnits, audio, bytes);
  }

  #take(input: readonly Samples[]): void {
    const { length } = input[0]!;
    const isValid =
      input.length === this.#channels &&
      input.every((samples) => samples.length === length && samples.every(Number.isFinite)) &&
      Number.isSafeInteger(this.#frames + length);
    if (!isValid) {
      this.#fail('SDK_RECORDER_ERROR');
      return;
    }
    const limit = this.#frameLimit();
    const end = Math.min(length, limit - this.#frames);
    for (let start = 0; start < end;) {
      this.#block ??= this.#pool.pop();
      if (!this.#block) {
        this.#fail('SDK_BACKPRESSURE');
        return;
      }
      const count = Math.min(end - start, this.#capacity - this.#fill);
      for (let channel = 0; channel < input.length; channel += 1) {
        const [from, to] = [input[channel]!, this.#block[channel]!];
        for (let index = 0; index < count; index += 1)
          to[this.#fill + index] = from[start + index]!;
      }
      start += count;
      this.#fill += count;
      this.#frames += count;
      if (this.#fill === this.#capacity) this.#postBlock();
    }
    if (!this.#capture || this.#frames < limit) return;
    this.#isOpen = false;
    this.#post({ type: 'source_limit' });
  }

  #frameLimit(): number {
    if (this.#isEndless) return Infinity;
    const durationMs = this.#capture?.maxRecordingMs ?? longestCaptureMs;
    return Math.floor((sampleRate * durationMs) / 1000);
  }

  #receive(data: unknown): void {
    const message = (data ?? {}) as Record<string, unknown>;
    if (message.type === 'open') {
      this.#open(message);
      return;
    }
    const isOurs =
      message.operationId === this.#operationId && message.sessionId === this.#sessionId;
    if (!isOurs) return;
    if (message.type === 'close') this.#close();
    else if (message.type === 'return') this.#takeBack(message);
  }

  #open({ operationId, sessionId }: Record<string, unknown>): void {
    const hasIds = isId(operationId) && isId(sessionId);
    // A processor captures once. Before the first input, it knows no format.
    if (!hasIds || this.#operationId || this.#isStopped || this.#channels === 0) {
      this.#fail('SDK_RECORDER_ERROR');
      return;
    }
    this.#operationId = operationId;
    this.#sessionId = sessionId;
    this.#isOpen = true;
    this.#post({ type: 'opened' });
  }

  #close(): void {
    if (this.#isStopped) return;
    this.#isOpen = false;
    this.#isStopped = true;
    if (this.#fill > 0) this.#postBlock();
    this.#post({
      type: 'barrier',
      lastSequence: this.#sequence - 1,
      sourceRateHz: sampleRate,
      sourceFrames: this.#frames,
    });
  }

  #takeBack({ sequence, buffers }: Record<string, unknown>): void {
    const isValid =
      Array.isArray(buffers) &&
      buffers.length === this.#channels &&
      buffers.every(
        (buffer) =>
          buffer instanceof ArrayBuffer &&
          buffer.byteLength === this.#capacity * Float32Array.BYTES_PER_ELEMENT,
      );
    if (!isValid || !this.#outstanding.delete(sequence as number)) {
      this.#fail('SDK_RECORDER_ERROR');
      return;
    }
    this.#pool.push(buffers.map((buffer: ArrayBuffer) => new Float32Array(buffer)));
  }

  #postBlock(): void {
    const buffers = this.#block!.map(({ buffer }) => buffer);
    this.#outstanding.add(this.#sequence);
    this.#post({ type: 'block', sequence: this.#sequence, frames: this.#fill, buffers }, buffers);
    this.#sequence += 1;
    this.#block = undefined;
    this.#fill = 0;
  }

  #fail(code: FaultCode): void {
    this.#isOpen = false;
    this.#isStopped = true;
    this.#post({ type: 'fault', code });
  }

  #post(message: Record<string, unknown>, transfer: Transferable[] = []): void {
    const ids = { operationId: this.#operationId, sessionId: this.#sessionId };
    this.port.postMessage({ ...message, ...ids }, transfer);
  }
}

function isId(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

registerProcessor('asr-capture-v1', AsrCaptureProcessor);
