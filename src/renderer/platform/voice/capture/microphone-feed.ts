import { OneShot } from '#shared/async/one-shot.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { SdkException, type SdkErrorCode } from '#shared/voice/sdk-error.ts';
import { CaptureFault } from './capture-fault.ts';
import { captureRates } from './capture-queue.ts';
import { splitBudget } from './parallel-capture.ts';
import { safeError, toRecorderCode } from './recorder-errors.ts';
import type {
  BrowserPlatform,
  CaptureBarrier,
  CaptureBlock,
  CaptureFeed,
  FeedOwner,
  PcmFormat,
} from './types.ts';

/** Captures the microphone on the browser's audio thread. */
export class MicrophoneFeed implements CaptureFeed {
  context: AudioContext | undefined;
  readonly #owner: FeedOwner;
  readonly #platform: BrowserPlatform;
  readonly #format = new OneShot<PcmFormat>();
  readonly #opened = new OneShot();
  readonly #listening = new AbortController();
  /** What the browser is still busy with. */
  readonly #steps: Promise<unknown>[] = [];
  #stream: MediaStream | undefined;
  #node: AudioWorkletNode | undefined;
  #disconnect = (): void => {};
  #sessionId = '';
  #hasOpened = false;
  #startedAtMs = 0;
  #frames = 0;

  constructor(owner: FeedOwner, platform: BrowserPlatform) {
    this.#owner = owner;
    this.#platform = platform;
  }

  async prepare(): Promise<PcmFormat> {
    const { observer, options } = this.#owner;
    const context = observer.sync('context_create', () =>
      this.#platform.context(options.contextSampleRate),
    );
    this.context = context;
    // All three start at once, while the browser still knows that the user has asked for them.
    this.#steps.push(
      observer.promise('context_resume', () => context.resume()),
      observer
        .promise('media_request', () => this.#platform.media())
        .then((stream) => this.#accept(stream)),
      observer.promise('worklet_load', () =>
        context.audioWorklet.addModule(options.workletUrl.href),
      ),
    );
    await Promise.all(this.#steps);
    this.#listening.signal.throwIfAborted();
    const { sampleRate } = context;
    observer.sync('sample_rate_check', () => check(captureRates.includes(sampleRate)));
    const node = observer.sync('node_create', () => this.#createNode(context));
    observer.sync('source_connect', () => this.#connect(context, node));
    const format = await observer.promise('format_wait', () => this.#format.promise);
    observer.sync('sample_rate_check', () => check(format.rate === sampleRate));
    return format;
  }

  async open(sessionId: string): Promise<void> {
    // The worklet ignores returned buffers of another session, so the id never changes.
    this.#sessionId = sessionId;
    await this.#owner.observer.promise('source_connect', () => {
      this.#post({ type: 'open' });
      return this.#opened.promise;
    });
  }

  close(): void {
    this.#post({ type: 'close' });
  }

  pull(): void {}

  takeBack(blocks: readonly CaptureBlock[]): void {
    for (const { sequence, channels } of blocks) {
      const buffers = channels.map(({ buffer }) => buffer);
      this.#post({ type: 'return', sequence, buffers }, buffers);
    }
  }

  async dispose(): Promise<boolean> {
    this.#listening.abort();
    const ended = new CaptureFault();
    this.#format.reject(ended);
    this.#opened.reject(ended);
    if (this.#node) {
      this.#node.port.onmessage = null;
      this.#node.port.close();
    }
    this.#disconnect();
    stopTracks(this.#stream);
    const { context } = this;
    if (context && context.state !== 'closed') this.#steps.push(context.close());
    await Promise.allSettled(this.#steps);
    const tracks = this.#stream?.getTracks() ?? [];
    return (
      (!context || isClosed(context)) && tracks.every(({ readyState }) => readyState === 'ended')
    );
  }

  #accept(stream: MediaStream): void {
    this.#stream = stream;
    if (this.#listening.signal.aborted) stopTracks(stream);
    else this.#owner.admit();
  }

  #createNode(context: AudioContext): AudioWorkletNode {
    const { capture } = this.#owner.options;
    return this.#platform.node(
      context,
      capture && {
        maxRecordingMs: capture.maxRecordingMs,
        sourceBufferBudget: splitBudget(capture.sourceBufferBudget).source,
      },
    );
  }

  #connect(context: AudioContext, node: AudioWorkletNode): void {
    const { observer, options } = this.#owner;
    this.#node = node;
    if (options.forceMonoInput === true) {
      node.channelCount = 1;
      node.channelCountMode = 'explicit';
      node.channelInterpretation = 'speakers';
    }
    const { signal } = this.#listening;
    const failAt = (stage: 'track_ended' | 'context_state' | 'processor_error') => () => {
      if (stage === 'context_state' && context.state === 'running') return;
      observer.fail(stage);
      this.#owner.fail(new CaptureFault());
    };
    node.port.onmessage = ({ data }: MessageEvent<unknown>) => this.#receive(data);
    node.addEventListener('processorerror', failAt('processor_error'), { signal });
    context.addEventListener('statechange', failAt('context_state'), { signal });
    for (const track of this.#stream!.getTracks()) {
      track.addEventListener('ended', failAt('track_ended'), { signal });
    }
    const source = context.createMediaStreamSource(this.#stream!);
    // The browser processes only what leads to an output, and this one stays silent.
    const silence = context.createGain();
    silence.gain.value = 0;
    this.#disconnect = () => {
      for (const part of [node, source, silence]) part.disconnect();
    };
    source.connect(node).connect(silence).connect(context.destination);
  }

  #receive(data: unknown): void {
    if (this.#listening.signal.aborted || !isRecord(data)) return;
    try {
      this.#handle(data);
    } catch (error) {
      this.#owner.observer.fail('format_wait', error, errorCode(error));
      this.#owner.fail(error);
    }
  }

  #handle(message: Record<string, unknown>): void {
    const owner = this.#owner;
    const { clock } = owner.options.capture ?? {};
    // A task that has started with a prepared recorder relies on its format.
    const isBound = clock === undefined && owner.hasStarted;
    if (message.type === 'format') {
      this.#takeFormat(message, isBound);
      return;
    }
    // A worklet that fails before it was opened knows no ids yet.
    if (message.type === 'fault' && !this.#hasOpened && !isBound) {
      throw toFault(
        message,
        clock ? ['SDK_BACKPRESSURE', 'SDK_CONFIG_ERROR'] : ['SDK_BACKPRESSURE'],
      );
    }
    const isOurs =
      message.operationId === owner.operationId && message.sessionId === this.#sessionId;
    if (!isOurs || owner.isAborted) return;
    switch (message.type) {
      case 'opened':
        this.#hasOpened = true;
        this.#startedAtMs = clock?.nowMs() ?? 0;
        if (clock) owner.captureStarted(this.#startedAtMs);
        this.#opened.resolve();
        return;
      case 'source_limit':
        check(clock);
        owner.sourceLimitReached(clock.nowMs());
        return;
      case 'fault':
        throw toFault(message, ['SDK_BACKPRESSURE']);
      case 'block':
        check(owner.hasStarted || this.#hasOpened);
        this.#takeBlock(message);
        break;
      case 'barrier':
        check(owner.isStopping);
        owner.end(message as unknown as CaptureBarrier);
        break;
      default:
        throw new CaptureFault();
    }
    owner.pump();
  }

  #takeFormat({ rate, channels }: Record<string, unknown>, isBound: boolean): void {
    const isExpected = !this.#owner.usable && !isBound && rate === this.context?.sampleRate;
    check(isExpected && (channels === 1 || channels === 2));
    this.#format.resolve({ rate: rate as number, channels });
  }

  #takeBlock({ sequence, frames, buffers }: Record<string, unknown>): void {
    const rate = this.context!.sampleRate;
    const size = (rate / 50) * Float32Array.BYTES_PER_ELEMENT;
    check(Array.isArray(buffers) && Number.isInteger(frames));
    check(buffers.every((buffer) => buffer instanceof ArrayBuffer && buffer.byteLength === size));
    const block: CaptureBlock = {
      sequence: sequence as number,
      frames: frames as number,
      channels: buffers.map((buffer: ArrayBuffer) => new Float32Array(buffer, 0, frames as number)),
    };
    const { capture } = this.#owner.options;
    if (capture) {
      // Messages can pile up, so the level belongs to the block's place in the recording.
      this.#frames += block.frames;
      const recordedAtMs = this.#startedAtMs + (this.#frames * 1000) / rate;
      const atMs = Math.min(capture.clock.nowMs(), recordedAtMs);
      this.#owner.reportLevel(measureLevel(block), atMs);
    }
    this.#owner.offer(block);
  }

  #post(message: Record<string, unknown>, transfer: Transferable[] = []): void {
    const ids = { operationId: this.#owner.operationId, sessionId: this.#sessionId };
    this.#node?.port.postMessage({ ...message, ...ids }, transfer);
  }
}

/** Returns the root mean square over all channels, from 0 to 1. */
function measureLevel({ channels, frames }: CaptureBlock): number {
  let power = 0;
  for (const samples of channels) for (const sample of samples) power += sample * sample;
  return Math.min(1, Math.sqrt(power / (frames * channels.length)));
}

function toFault(message: unknown, kept: readonly SdkErrorCode[]): SdkException {
  return new SdkException(safeError(toRecorderCode(message, kept)));
}

function check(condition: unknown): asserts condition {
  if (!condition) throw new CaptureFault();
}

function isClosed({ state }: AudioContext): boolean {
  return state === 'closed';
}

function stopTracks(stream: MediaStream | undefined): void {
  for (const track of stream?.getTracks() ?? []) track.stop();
}
