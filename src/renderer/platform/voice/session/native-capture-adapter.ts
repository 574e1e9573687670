import { KXAUDIO_OGG_OPUS_PROFILE } from '#platform/audio/ogg-profiles.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { OneShot } from '#shared/async/one-shot.ts';
import { CodedError, type ErrorCode } from '#shared/errors.ts';
import type { NativeCaptureEvent, NativeClockSample } from '#shared/voice/native-capture.ts';
import type { DesktopApi } from '../../../../page-bridge/desktop-api.ts';
import type {
  CaptureClock,
  Recorder,
  RecorderFormat,
  RecorderSignal,
  RecorderSink,
} from '../capture/types.ts';
import { maxRecordingMs, parallelStartup } from '../task/sdk-client.ts';
import type { EncodedReport } from '../task/types.ts';

export type NativeCaptureApi = DesktopApi['nativeVoiceCapture'];

export type NativeFailureReason =
  | 'clock_sample'
  | 'clock_request'
  | 'clock_interval'
  | 'queue_limit'
  | 'header_limit';

interface Parts {
  api: NativeCaptureApi;
  clock: CaptureClock;
}

const sampleRate = 16_000;
const longestCaptureFrames = (maxRecordingMs * sampleRate) / 1000;
const maxQueuedEvents = 1024;
/** The stream's header may come before the capture begins, but no audio. */
const maxHeaderUnits = 4;
const maxHeaderBytes = 16 * 1024;
const maxClockSamples = 3;
/** A sample that took longer says too little about the time in which the sound was heard. */
const longestSampleMs = 50;

const nativeFormat: RecorderFormat = {
  codec: 'opus',
  sampleRate,
  channels: 1,
  profileId: KXAUDIO_OGG_OPUS_PROFILE,
};

/** Records with the native audio host for one recognition task. */
export class NativeVoiceCaptureAdapter implements Recorder<EncodedReport> {
  readonly format = nativeFormat;
  readonly #api: NativeCaptureApi;
  readonly #clock: CaptureClock;
  readonly #operationId = crypto.randomUUID();
  readonly #quiet = new OneShot();
  readonly #queue: NativeCaptureEvent[] = [];
  #token: string | undefined;
  #sink: RecorderSink | undefined;
  /** What to add to a time of the audio host. */
  #clockOffsetMs = 0;
  #captureStartedAtMs: number | undefined;
  #isCancelled = false;
  #hasEnded = false;
  #failure: CodedError | undefined;
  #failureReason: NativeFailureReason | undefined;
  #stopListening: Dispose = () => {};

  constructor({ api, clock }: Parts) {
    this.#api = api;
    this.#clock = clock;
  }

  get quiesced(): Promise<void> {
    return this.#quiet.promise;
  }

  get isClaimed(): boolean {
    return this.#sink !== undefined;
  }

  /** Says what went wrong first. */
  get failureReason(): NativeFailureReason | undefined {
    return this.#failureReason;
  }

  /** Starts the capture and returns when that was, in the page's time. */
  async open(): Promise<number> {
    const startedAtMs = this.#clock.nowMs();
    this.#stopListening = this.#api.onEvent(this.#operationId, (event) => this.#receive(event));
    try {
      const opening = await this.#api.openAndStart(this.#operationId, {
        maxRecordingMs,
        sourceBufferBudget: parallelStartup.sourceBufferBudget,
        streamOnly: true,
        observePCM: true,
      });
      if (opening.kind === 'rejected') throw new CodedError(opening.code);
      this.#token = opening.token;
      // The run may have ended before there was a capture to cancel.
      if (this.#hasEnded) this.#api.cancel(opening.token).catch(() => {});
      const page = { beforeMs: startedAtMs, afterMs: this.#clock.nowMs() };
      await this.#verifyNativeClockSample(page, opening.clock);
      return startedAtMs;
    } catch (error) {
      this.abort();
      throw error;
    }
  }

  async start(sink: RecorderSink, signal: RecorderSignal): Promise<RecorderFormat> {
    if (this.#sink) throw new CodedError('ASR_NATIVE_ALREADY_CLAIMED');
    this.#sink = sink;
    if (this.#failure) throw this.#createFailure();
    this.#throwIfCancelled(signal);
    const stopFollowing = signal.onAbort(() => this.abort());
    void this.quiesced.then(stopFollowing);
    this.#throwIfCancelled(signal);
    for (const event of this.#queue.splice(0)) this.#deliver(event);
    if (this.#isCancelled) throw this.#createFailure();
    return this.format;
  }

  async stop({ flush }: { readonly flush: boolean }): Promise<EncodedReport | undefined> {
    if (!flush) {
      this.abort();
      return undefined;
    }
    if (!this.#token || this.#captureStartedAtMs === undefined || this.#isCancelled) {
      throw new CodedError('ASR_NATIVE_STOP_FAILED');
    }
    const { sourceFrames, validSamples } = await this.#api.finish(this.#token);
    const isValid =
      Number.isSafeInteger(sourceFrames) &&
      sourceFrames >= 0 &&
      sourceFrames <= longestCaptureFrames &&
      validSamples === sourceFrames;
    if (!isValid || this.#isCancelled) {
      this.abort();
      throw new CodedError('ASR_NATIVE_INVALID_STOP_REPORT');
    }
    this.#end();
    return { kind: 'encoded', sourceRateHz: sampleRate, sourceFrames, validSamples };
  }

  /** Releases the microphone and drops what was not yet delivered. */
  abort(): void {
    if (this.#hasEnded) return;
    this.#isCancelled = true;
    for (const event of this.#queue.splice(0)) this.#release(event);
    if (this.#token) this.#api.cancel(this.#token).catch(() => {});
    this.#end();
  }

  /** Relates the clock of the audio host to the page's. */
  async #verifyNativeClockSample(
    page: NativeClockSample,
    opened: NativeClockSample | undefined,
  ): Promise<void> {
    this.#throwIfCancelled();
    if (!opened) throw this.#record('clock_sample', new CodedError('ASR_NATIVE_UNAVAILABLE'));
    if (this.#takeClockSample(page, opened)) return;
    for (let attempt = 0; attempt < maxClockSamples; attempt += 1) {
      const beforeMs = this.#clock.nowMs();
      const sample = await this.#api.readClock(this.#token!).catch((error: unknown) => {
        if (!this.#isCancelled) this.#record('clock_request', error);
        throw error;
      });
      const afterMs = this.#clock.nowMs();
      this.#throwIfCancelled();
      if (this.#takeClockSample({ beforeMs, afterMs }, sample)) return;
    }
    throw this.#record('clock_interval', new CodedError('ASR_NATIVE_INVALID_OBSERVATION_TIME'));
  }

  /** Returns false if the readings of the page lie too far apart. */
  #takeClockSample(page: NativeClockSample, native: NativeClockSample): boolean {
    const interval = page.afterMs - page.beforeMs;
    const isValid =
      Number.isFinite(native.beforeMs) &&
      native.afterMs >= native.beforeMs &&
      native.afterMs - native.beforeMs <= interval &&
      interval <= longestSampleMs;
    const middleOf = ({ beforeMs, afterMs }: NativeClockSample): number => (beforeMs + afterMs) / 2;
    if (isValid) this.#clockOffsetMs = middleOf(page) - middleOf(native);
    return isValid;
  }

  #receive(event: NativeCaptureEvent): void {
    if (event.type === 'failed') this.#fail(event.code as ErrorCode);
    else if (this.#hasEnded) this.#release(event);
    else if (this.#sink) this.#deliver(event);
    else this.#queueNativeCaptureEvent(event);
  }

  #queueNativeCaptureEvent(event: NativeCaptureEvent): void {
    const hasStarted = this.#queue.some(({ type }) => type === 'capture-started');
    const header = this.#queue.flatMap((queued) => (queued.type === 'audio' ? queued.data : []));
    const isHeader = event.type === 'audio' && !hasStarted;
    const bytes = header.reduce((total, { length }) => total + length, 0);
    if (this.#queue.length >= maxQueuedEvents) {
      this.#refuse(event, 'queue_limit', 'SDK_BACKPRESSURE');
    } else if (isHeader && header.length >= maxHeaderUnits) {
      this.#refuse(event, 'header_limit', 'SDK_RECORDER_ERROR');
    } else if (isHeader && bytes + event.data.length > maxHeaderBytes) {
      this.#refuse(event, 'header_limit', 'SDK_BACKPRESSURE');
    } else {
      this.#queue.push(event);
    }
  }

  #refuse(event: NativeCaptureEvent, reason: NativeFailureReason, code: ErrorCode): void {
    this.#record(reason);
    this.#release(event);
    this.#fail(code);
  }

  #deliver(event: NativeCaptureEvent): void {
    const sink = this.#sink!;
    if (event.type === 'capture-started') {
      this.#captureStartedAtMs ??= this.#toPageTime(event.atMs);
      sink.captureStarted(this.#captureStartedAtMs);
    } else if (event.type === 'level') {
      sink.reportLevel(event.value, this.#toPageTime(event.atMs));
    } else if (event.type === 'source-limit') {
      sink.sourceLimitReached(this.#toPageTime(event.atMs));
    } else if (event.type === 'audio') {
      const isTaken = !this.#hasEnded && sink.offerAudio(Uint8Array.from(event.data));
      this.#release(event);
      if (!isTaken) this.abort();
    }
  }

  #toPageTime(nativeMs: number): number {
    return Math.min(this.#clock.nowMs(), nativeMs + this.#clockOffsetMs);
  }

  /** Lets the audio host forget the audio. */
  #release(event: NativeCaptureEvent): void {
    if (event.type === 'audio') this.#api.ack(event.token, event.delivery).catch(() => {});
  }

  #fail(code: ErrorCode): void {
    if (this.#hasEnded) return;
    this.#failure ??= new CodedError(code);
    this.abort();
    this.#sink?.fail(this.#failure);
  }

  #record(reason: NativeFailureReason, error?: unknown): unknown {
    this.#failureReason ??= reason;
    return error;
  }

  #createFailure(): CodedError {
    const message = 'Native voice capture failed';
    return new CodedError(this.#failure?.code ?? 'ASR_NATIVE_CAPTURE_FAILED', { message });
  }

  #throwIfCancelled(signal?: RecorderSignal): void {
    if (!this.#isCancelled && !this.#hasEnded && !signal?.aborted) return;
    this.abort();
    throw new CodedError('ASR_CAPTURE_CANCELLED');
  }

  #end(): void {
    this.#hasEnded = true;
    this.#stopListening();
    this.#quiet.resolve();
  }
}
