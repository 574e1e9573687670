import { AudioWorkerClient } from '#platform/audio/worker/client.ts';
import { RAW_OPUS_PROFILE } from '#platform/audio/raw-profile.ts';
import type { AudioWorkerReport, UploadUnit } from '#platform/audio/types.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import { OneShot } from '#shared/async/one-shot.ts';
import { SdkException, type SdkError, type SdkErrorCode } from '#shared/voice/sdk-error.ts';
import { CaptureFault } from './capture-fault.ts';
import { CaptureQueue } from './capture-queue.ts';
import { MicrophoneFeed } from './microphone-feed.ts';
import { splitBudget } from './parallel-capture.ts';
import { PcmFeed } from './pcm-feed.ts';
import { PreparationObserver } from './preparation-observer.ts';
import { configError, safeError, toRecorderCode } from './recorder-errors.ts';
import { TaskDelivery } from './task-delivery.ts';
import type {
  BrowserPlatform,
  CaptureBarrier,
  CaptureBlock,
  CaptureFeed,
  CaptureReport,
  FeedOwner,
  MicrophoneOptions,
  PcmFormat,
  Recorder,
  RecorderContext,
  RecorderFormat,
  RecorderSignal,
  RecorderSink,
} from './types.ts';

export type Admission =
  | { readonly ready: true; readonly preparationStartedAtMs: number }
  | { readonly ready: false; readonly reason: 'failed'; readonly error: SdkError }
  | { readonly ready: false; readonly reason: 'cancelled' };

export type Readiness =
  | { readonly ready: true }
  | { readonly ready: false; readonly error: SdkError };

interface Parts {
  readonly options: MicrophoneOptions;
  readonly platform: BrowserPlatform;
  readonly output: RecorderFormat;
  /** Identifies the recorder host that this recorder belongs to. */
  readonly host: object;
  /** Called once everything is released. */
  readonly released: () => void;
}

const longestRecordingMs = 180_000;
const defaultPrepareTimeoutMs = 10_000;
const defaultWorkerTimeoutMs = 5000;
const longestBatch = 5;

let counter = 0;

/**
 * Records one dictation: captures audio, has a worker encode it, and passes it to the recognition task that claims
 * the recorder. The preparation starts at once, before there is a task. In the parallel mode, so does the encoding.
 */
export class Microphone implements Recorder, FeedOwner {
  readonly operationId: string;
  readonly options: MicrophoneOptions;
  readonly host: object;
  readonly observer: PreparationObserver;
  readonly #output: RecorderFormat;
  readonly #platform: BrowserPlatform;
  readonly #released: () => void;
  readonly #feed: CaptureFeed;
  readonly #delivery: TaskDelivery;
  readonly #admitted = new OneShot<Admission>();
  readonly #ready = new OneShot<Readiness>();
  readonly #stopped = new OneShot<CaptureReport | undefined>();
  readonly #quiesced = new OneShot();
  #queue: CaptureQueue | undefined;
  #worker: AudioWorkerClient | undefined;
  #rate = 0;
  #origin: number | undefined;
  #startedAtMs: number | undefined;
  #sessionId = '';
  #signal: RecorderSignal | undefined;
  #forgetSignal = (): void => {};
  #prepareTimer: ReturnType<typeof setTimeout> | undefined;
  #limitTimer: ReturnType<typeof setTimeout> | undefined;
  #failure: SdkError | undefined;
  #report: CaptureReport | undefined;
  #isClaimed = false;
  #isReady = false;
  #hasStarted = false;
  #isPumping = false;
  #isStopping = false;
  #isFlushing = false;
  #isDisposed = false;

  constructor({ options, platform, output, host, released }: Parts) {
    counter += 1;
    this.operationId = `microphone-${counter}`;
    this.options = options;
    this.host = host;
    this.#output = output;
    this.#platform = platform;
    this.#released = released;
    const { capture, pcmSource, prepareTimeoutMs = defaultPrepareTimeoutMs } = options;
    this.#delivery = new TaskDelivery(capture && splitBudget(capture.sourceBufferBudget).host);
    this.#feed = pcmSource ? new PcmFeed(this, pcmSource) : new MicrophoneFeed(this, platform);
    this.observer = new PreparationObserver(
      () => options.onDiagnostic,
      () => this.#feed.context,
    );
    if (pcmSource) {
      this.admit();
      if (!capture) this.#startedAtMs = performance.now();
    }
    this.#prepareTimer = setTimeout(() => {
      const error = new SdkException(safeError('SDK_TIMEOUT'));
      this.observer.fail('prepare_deadline', error, error.code);
      this.#failWith(error.error);
    }, prepareTimeoutMs);
    this.#prepare().catch((error: unknown) => this.fail(error));
  }

  /** Resolves once the microphone is granted. */
  get admitted(): Promise<Admission> {
    return this.#admitted.promise;
  }

  get ready(): Promise<Readiness> {
    return this.#ready.promise;
  }

  get quiesced(): Promise<void> {
    return this.#quiesced.promise;
  }

  get claimed(): boolean {
    return this.#isClaimed;
  }

  /** When the microphone was granted, if it was. */
  get admissionOrigin(): number | undefined {
    return this.#origin;
  }

  get usable(): boolean {
    return this.#isReady && !this.#isDisposed;
  }

  get failure(): SdkError | undefined {
    return this.#failure;
  }

  get cancelled(): boolean {
    return this.#isDisposed;
  }

  get report(): CaptureReport | undefined {
    return this.#report;
  }

  get hasStarted(): boolean {
    return this.#hasStarted;
  }

  get isStopping(): boolean {
    return this.#isStopping;
  }

  get isAborted(): boolean {
    return this.#signal?.aborted === true;
  }

  get isIdle(): boolean {
    const hasTaker = this.#delivery.sink !== undefined || this.options.capture !== undefined;
    return hasTaker && !this.#isPumping && !this.#isDisposed && !!this.#queue && !!this.#worker;
  }

  /** Takes the recorder for a task that starts once the recorder is ready. */
  claim(sessionId: string): this {
    if (this.#isClaimed || !this.usable) throw this.#createRefusal();
    this.#isClaimed = true;
    this.#sessionId = sessionId;
    return this;
  }

  /** Takes the recorder for a task that starts while the recorder may still be preparing. */
  claimParallel({ capture: wanted, audio }: RecorderContext): this {
    if (this.#isDisposed) throw new SdkException(this.#failure ?? safeError());
    const { capture } = this.options;
    const [budget, wantedBudget] = [capture?.sourceBufferBudget, wanted?.sourceBufferBudget];
    const isSame =
      capture &&
      wanted &&
      !this.#isClaimed &&
      this.#origin !== undefined &&
      wanted.clock === capture.clock &&
      wanted.preparationStartedAtMs === this.#origin &&
      wanted.maxRecordingMs === capture.maxRecordingMs &&
      wantedBudget?.maxAudioMs === budget?.maxAudioMs &&
      wantedBudget?.maxBytes === budget?.maxBytes &&
      wantedBudget?.maxUnits === budget?.maxUnits &&
      audio?.codec === this.#output.codec &&
      audio.sampleRate === this.#output.sampleRate &&
      audio.channels === this.#output.channels &&
      audio.profileId === this.#output.profileId;
    if (!isSame) {
      const error = configError('准备对象与并行会话配置不一致');
      this.#failWith(error.error);
      throw error;
    }
    this.#isClaimed = true;
    return this;
  }

  /** Finishes the session three minutes after the capture began, which may be before the session did. */
  bindRecordingLimit(session: { finish(): unknown }): void {
    if (this.options.capture || this.#startedAtMs === undefined || this.#isDisposed) return;
    const endsAtMs = this.#startedAtMs + longestRecordingMs;
    this.#limitTimer = setTimeout(() => void session.finish(), endsAtMs - performance.now());
  }

  async start(sink: RecorderSink, signal: RecorderSignal): Promise<RecorderFormat> {
    this.#checkSignal(signal);
    if (this.#hasStarted || this.#isDisposed || !this.#isClaimed) throw this.#createRefusal();
    this.#hasStarted = true;
    this.#signal = signal;
    this.#forgetSignal = signal.onAbort(() => this.abort());
    this.#checkSignal(signal);
    if (!this.#delivery.attach(sink)) this.abort();
    try {
      if (this.options.bufferBeforeStart) await this.#ready.promise;
      else await this.#feed.open(this.#sessionId);
    } catch {
      throw this.#createRefusal();
    }
    if (this.#isDisposed || signal.aborted) throw this.#createRefusal();
    this.pump();
    return this.#output;
  }

  /** Resolves with the report of a flushed recording, and with nothing if it was aborted. */
  stop({ flush }: { readonly flush: boolean }): Promise<CaptureReport | undefined> {
    if (this.#isStopping) return this.#stopped.promise;
    this.#isStopping = true;
    if (flush && !this.#isDisposed && !this.isAborted) {
      this.#isFlushing = true;
      this.#feed.close();
    } else this.abort();
    return this.#stopped.promise;
  }

  abort(): void {
    this.#stopped.resolve(undefined);
    this.#cleanUp();
  }

  async dispose(): Promise<{ readonly status: 'disposed' | 'cleanup_timeout' }> {
    this.abort();
    let isQuiet = false;
    const quiet = this.quiesced.then(() => {
      isQuiet = true;
    });
    await waitAtMost(this.options.prepareTimeoutMs ?? defaultPrepareTimeoutMs, quiet);
    return { status: isQuiet ? 'disposed' : 'cleanup_timeout' };
  }

  /** Called when the microphone is granted. */
  admit(): void {
    const origin = this.options.capture?.clock.nowMs() ?? performance.now();
    if (!Number.isFinite(origin) || origin < 0) throw configError('准入 Clock 返回非法时刻');
    this.#origin = origin;
    this.#admitted.resolve({ ready: true, preparationStartedAtMs: origin });
  }

  offer(block: CaptureBlock): void {
    this.#queue!.offer(block);
    this.#checkBudget();
  }

  end(barrier: CaptureBarrier): void {
    this.#queue!.barrier(barrier);
  }

  captureStarted(atMs: number): void {
    if (this.#startedAtMs === atMs) return;
    if (this.#startedAtMs !== undefined) {
      this.fail(new CaptureFault());
      return;
    }
    this.#startedAtMs = atMs;
    this.#observe((sink) => sink.captureStarted(atMs));
  }

  reportLevel(level: number, atMs: number): void {
    this.#observe((sink) => sink.reportLevel(level, atMs));
  }

  sourceLimitReached(atMs: number): void {
    this.#observe((sink) => sink.sourceLimitReached(atMs));
  }

  fail(error: unknown, keptCodes: readonly SdkErrorCode[] = this.#keptCodes): void {
    this.#failWith(safeError(toRecorderCode(error, keptCodes)));
  }

  pump(): void {
    if (this.isIdle) void this.#encode();
  }

  get #keptCodes(): readonly SdkErrorCode[] {
    return this.options.capture ? ['SDK_BACKPRESSURE', 'SDK_CONFIG_ERROR'] : ['SDK_BACKPRESSURE'];
  }

  async #prepare(): Promise<void> {
    const { bufferBeforeStart, capture } = this.options;
    const format = await this.#feed.prepare();
    this.#checkOpen();
    this.#rate = format.rate;
    this.#queue = this.#createQueue(format);
    await this.observer.promise('worker_start', () => this.#startWorker(format));
    this.#checkOpen();
    if (bufferBeforeStart) {
      if (!capture) this.#startedAtMs ??= performance.now();
      await this.#feed.open(this.operationId);
      this.#checkOpen();
    }
    this.observer.complete();
    this.#isReady = true;
    clearTimeout(this.#prepareTimer);
    this.#ready.resolve({ ready: true });
    this.pump();
  }

  #createQueue({ rate, channels }: PcmFormat): CaptureQueue {
    const { capture } = this.options;
    if (!capture) return new CaptureQueue(rate, channels);
    const budget = splitBudget(capture.sourceBufferBudget).host;
    const twoBlocks = (rate / 50) * channels * Float32Array.BYTES_PER_ELEMENT * 2;
    const isEnough =
      budget.maxUnits >= 2 && budget.maxAudioMs >= 40 && budget.maxBytes >= twoBlocks;
    if (!isEnough) throw configError('Host 预算不能容纳一个采集块及 Worker 副本');
    return new CaptureQueue(rate, channels, budget);
  }

  async #startWorker({ rate, channels }: PcmFormat): Promise<void> {
    const { onDiagnostic, workerTimeoutMs = defaultWorkerTimeoutMs, workerUrl } = this.options;
    if (onDiagnostic) this.observer.progress('worker_entry', 'started');
    const worker = this.#platform.worker(workerUrl);
    try {
      this.#worker = new AudioWorkerClient(
        worker,
        workerTimeoutMs,
        onDiagnostic && (({ stage, status }) => this.observer.progress(stage, status)),
      );
    } catch (error) {
      worker.terminate();
      throw error;
    }
    const format = this.#output.profileId === RAW_OPUS_PROFILE ? 'raw' : 'ogg';
    await this.#worker.request({ type: 'start', rate, channels, serial: counter >>> 0, format });
  }

  async #encode(): Promise<void> {
    const [queue, worker] = [this.#queue!, this.#worker!];
    const limit = this.options.capture ? 1 : longestBatch;
    this.#isPumping = true;
    try {
      for (let batch = queue.takeBatch(limit); batch; batch = queue.takeBatch(limit)) {
        this.#checkBudget();
        const { units } = await worker.request({ type: 'push', channels: join(batch) });
        if (!this.#emit(units)) return;
        for (const { sequence } of batch) queue.complete(sequence);
        this.#feed.takeBack(batch);
      }
      if (this.#isFlushing && queue.finished) await this.#finish(queue, worker);
    } catch (error) {
      this.fail(error);
    } finally {
      this.#isPumping = false;
    }
    if (!this.#isDisposed) this.#feed.pull();
  }

  async #finish(queue: CaptureQueue, worker: AudioWorkerClient): Promise<void> {
    const { units, report } = await worker.request({ type: 'finish' });
    if (!this.#emit(units)) return;
    const barrier = queue.report;
    const isComplete =
      report &&
      report.sourceRateHz === barrier?.sourceRateHz &&
      report.sourceFrames === barrier.sourceFrames;
    if (!isComplete) throw new CaptureFault();
    this.#report = createReport(report);
    this.#stopped.resolve(this.#report);
    this.#cleanUp();
  }

  /** Returns false if the recorder or its task has ended. */
  #emit(units: readonly UploadUnit[]): boolean {
    if (this.#isDisposed || this.isAborted) return false;
    const isTaken = this.#delivery.deliver(units);
    if (isTaken) this.#checkBudget();
    else this.abort();
    return isTaken;
  }

  #observe(observation: (sink: RecorderSink) => void): void {
    if (this.#isDisposed) return;
    try {
      this.#delivery.observe(observation);
      this.#checkBudget();
    } catch (error) {
      this.fail(error);
    }
  }

  #checkBudget(): void {
    if (this.#queue) this.#delivery.checkBudget(this.#queue, this.#rate);
  }

  /** Ends a preparation that goes on although the recorder was disposed. */
  #checkOpen(): void {
    if (this.#isDisposed) throw new CaptureFault();
  }

  #checkSignal(signal: RecorderSignal): void {
    if (!signal.aborted) return;
    this.abort();
    throw new CaptureFault();
  }

  #createRefusal(): CaptureFault | SdkException {
    if (!this.options.bufferBeforeStart) return new CaptureFault();
    return new SdkException(this.#failure ?? safeError());
  }

  #failWith(failure: SdkError): void {
    if (this.#isDisposed || this.#failure) return;
    this.#failure = failure;
    this.#admitted.resolve({ ready: false, reason: 'failed', error: failure });
    this.#ready.resolve({ ready: false, error: failure });
    const error = new SdkException(failure);
    this.#stopped.reject(error);
    try {
      if (!this.isAborted) this.#delivery.sink?.fail(error);
    } finally {
      this.#cleanUp();
    }
  }

  #cleanUp(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    this.#admitted.resolve({ ready: false, reason: 'cancelled' });
    this.#ready.resolve({ ready: false, error: safeError() });
    this.observer.cancel();
    clearTimeout(this.#prepareTimer);
    clearTimeout(this.#limitTimer);
    this.#forgetSignal();
    this.#delivery.clear();
    this.#queue?.clear();
    this.#worker?.close();
    // A recorder that cannot release everything stays counted by its host.
    void this.#feed.dispose().then((isQuiet) => {
      if (!isQuiet) return;
      this.#quiesced.resolve();
      this.#released();
    });
  }
}

/** Returns the samples of consecutive blocks, channel by channel. */
function join(blocks: readonly CaptureBlock[]): readonly Float32Array[] {
  const [first, ...others] = blocks;
  if (others.length === 0) return first!.channels;
  const frames = blocks.reduce((sum, block) => sum + block.frames, 0);
  return first!.channels.map((_, channel) => {
    const joined = new Float32Array(frames);
    let start = 0;
    for (const block of blocks) {
      joined.set(block.channels[channel]!, start);
      start += block.frames;
    }
    return joined;
  });
}

function createReport(report: AudioWorkerReport): CaptureReport {
  const { sourceRateHz, sourceFrames, normalizedSamples, encodedInputSamples } = report;
  return Object.freeze({
    sourceRateHz,
    sourceFrames,
    normalizedSamples,
    preprocessedSamples: normalizedSamples,
    encodedInputSamples,
  });
}
