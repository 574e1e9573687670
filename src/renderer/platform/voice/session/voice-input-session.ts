import { resolveAsrSdkAssetUrls } from '#platform/audio/assets.ts';
import { LOCAL_OGG_OPUS_PROFILE } from '#platform/audio/ogg-profiles.ts';
import { OneShot } from '#shared/async/one-shot.ts';
import { isRecord } from '#shared/json.ts';
import type { TaskTarget } from '#shared/voice/asr-sdk-dev.ts';
import type { PageNodeKind } from '#shared/voice/observations.ts';
import { createSdkError, type SdkError, SdkException } from '#shared/voice/sdk-error.ts';
import { createBrowserPlatform } from '../capture/browser-platform.ts';
import { CaptureFault } from '../capture/capture-fault.ts';
import type { Microphone } from '../capture/microphone.ts';
import { BrowserRecorderHost } from '../capture/recorder-host.ts';
import type { BrowserPlatform, RecorderFormat } from '../capture/types.ts';
import { createSdkClient, maxRecordingMs, taskConfig } from '../task/sdk-client.ts';
import type {
  ChannelFactory,
  RecorderFactory,
  SdkClient,
  TaskDependencies,
  TaskEvent,
  TaskOptions,
  TaskResult,
  TaskSession,
  TaskStartup,
  TelemetryEvent,
} from '../task/types.ts';
import type { NativeVoiceCaptureAdapter } from './native-capture-adapter.ts';
import type { NativeCandidate } from './session-manager.ts';
import { reasonOfMediaFailure, toMeterReading } from './voice-run.ts';

export interface VoiceMedia {
  stream: MediaStream;
  /** The loudness as root mean square, from 0 to 1. */
  volume: number;
}

export interface VoiceSessionOptions {
  target: TaskTarget;
  /** The chosen microphone. */
  deviceId?: string;
  /** Receives what happens to the run. It holds neither speech nor text. */
  observation?: (kind: PageNodeKind, fields: Record<string, unknown>) => void;
  onTelemetry?: (event: TelemetryEvent) => void;
  onEvent?: (event: TaskEvent) => void;
  onMedia?: (media: VoiceMedia) => void;
  platform?: BrowserPlatform;
}

interface Parts {
  id: string;
  options: VoiceSessionOptions;
  dependencies: TaskDependencies;
  channelFactory: ChannelFactory;
  /** Set if the recording begins before the task does. */
  parallel?: TaskStartup;
  nativeCandidate?: NativeCandidate;
  /** Called once the run has its result. */
  onTerminal: () => void;
  /** Called once all resources are released. */
  onClosed: () => void;
}

const meterIntervalMs = 50;
const meterSamples = 1024;

/** Reports what happens to a run. An observer that fails does not disturb the run. */
function emitVoiceObservation(
  sink: VoiceSessionOptions['observation'],
  kind: PageNodeKind,
  fields: Record<string, unknown>,
): void {
  try {
    sink?.(kind, fields);
  } catch {
    // There is nobody to tell.
  }
}

/** Turns the speech of one press of the microphone button into text. */
export class VoiceInputSession {
  readonly id: string;
  readonly #parts: Parts;
  readonly #final = new OneShot<TaskResult>();
  readonly #audio: RecorderFormat;
  readonly #host: BrowserRecorderHost;
  #prepared: Microphone | undefined;
  #nativeRecorder: NativeVoiceCaptureAdapter | undefined;
  #task: TaskSession | undefined;
  #context: AudioContext | undefined;
  #stream: MediaStream | undefined;
  #mediaError: unknown;
  #stopMeter = (): void => {};
  #isCancelled = false;
  #isSettled = false;
  #finishRequested = false;
  #preparationFailed = false;
  #mediaCleanup: Promise<void> | undefined;
  #closing: Promise<void> | undefined;

  constructor(parts: Parts) {
    this.id = parts.id;
    this.#parts = parts;
    const profileId = LOCAL_OGG_OPUS_PROFILE;
    this.#audio = { codec: 'opus', sampleRate: 16_000, channels: 1, profileId };
    this.#host = new BrowserRecorderHost(this.#audio, this.#watch(parts.options));
  }

  /** Resolves when the run ends. Never rejects. */
  get final(): Promise<TaskResult> {
    return this.#final.promise;
  }

  /** What is wrong with the microphone: the browser's own error, such as "NotAllowedError", or "MICROPHONE_DISCONNECTED". */
  get mediaError(): unknown {
    return this.#mediaError;
  }

  begin(): void {
    const { nativeCandidate, options } = this.#parts;
    // The native audio host records only from the system's default microphone.
    if (nativeCandidate && !options.deviceId) void this.#beginNative(nativeCandidate);
    else this.beginBrowser();
  }

  /** Records with the page's own microphone. */
  beginBrowser(): void {
    const { parallel, dependencies } = this.#parts;
    const { worker: workerUrl, worklet: workletUrl } = resolveAsrSdkAssetUrls();
    const onDiagnostic = (event: unknown): void => this.recordPreparation(event);
    const capture = parallel && {
      clock: dependencies.clock,
      sourceBufferBudget: parallel.sourceBufferBudget,
      maxRecordingMs,
    };
    try {
      this.#prepared = this.#host.prepareMicrophone({
        workerUrl,
        workletUrl,
        onDiagnostic,
        ...(capture && { bufferBeforeStart: true, capture }),
      });
    } catch (error) {
      this.#preparationFailed = true;
      this.#observe('media_failed', { status: 'failed', reason: 'media_failure' });
      this.#fail(error);
      return;
    }
    this.run().catch((error: unknown) => {
      this.#preparationFailed = true;
      this.#fail(error);
    });
  }

  /** Starts the recognition task once the microphone is there. */
  async run(): Promise<void> {
    const prepared = this.#prepared!;
    const isParallel = this.#parts.parallel !== undefined;
    const state = await (isParallel ? prepared.admitted : prepared.ready);
    if (this.#hasEnded) return;
    if (!state.ready) {
      this.#preparationFailed = true;
      if (!('error' in state)) return this.#settle({ status: 'cancelled' });
      const reason = reasonOfMediaFailure(this.#mediaError);
      this.#observe('media_failed', { status: 'failed', reason, code: state.error.code });
      return this.#settle({ status: 'failed', error: state.error });
    }
    const reportReady = (): void =>
      this.#observe('media_ready', {
        status: 'ok',
        ...(this.#context && { contextSampleRateHz: this.#context.sampleRate }),
      });
    if (isParallel) {
      void prepared.ready.then(({ ready }) => ready && !this.#hasEnded && reportReady());
    } else {
      reportReady();
    }
    if (this.#stream) this.startMeter(this.#stream);
    const start = (client: SdkClient, options: TaskOptions): TaskSession =>
      isParallel
        ? this.#host.startPreparing(client, prepared, options)
        : this.#host.startWithPrepared(client, prepared, options);
    const { parallelRecorderFactory, recorderFactory } = this.#host;
    this.#startTask(start, isParallel ? parallelRecorderFactory : recorderFactory, {
      audio: this.#audio,
    });
  }

  /** Passes a step of the preparation on to the observer. Of several failures, only the first counts. Never throws. */
  recordPreparation(event: unknown): void {
    if (!isRecord(event) || !event.stage || !event.status) return;
    const { stage, status, errorName, ...rest } = event;
    const { contextState, contextSampleRateHz, durationMs, code, nativeFailureReason } = rest;
    const fields = {
      prepareStage: stage,
      prepareStatus: status,
      exceptionName: errorName,
      contextState,
      contextSampleRateHz,
      durationMs,
      code,
      nativeFailureReason,
    };
    if (this.#preparationFailed) return;
    if (status !== 'failed') return this.#observe('media_prepare', fields);
    this.#preparationFailed = true;
    const exceptionName = errorName ?? 'Unknown';
    this.#observe('media_prepare_failed', { ...fields, exceptionName, status: 'failed' });
  }

  /** Measures the loudness for the visualiser until the run ends. */
  startMeter(stream: MediaStream): void {
    const context = this.#context;
    if (!context) return;
    const meterSource = context.createMediaStreamSource(stream);
    const analyser = context.createAnalyser();
    analyser.fftSize = meterSamples;
    const meterGain = context.createGain();
    meterGain.gain.value = 0;
    meterSource.connect(analyser).connect(meterGain).connect(context.destination);
    const samples = new Float32Array(meterSamples);
    const meterTimer = setInterval(() => {
      if (this.#hasEnded) return;
      analyser.getFloatTimeDomainData(samples);
      const power = samples.reduce((total, sample) => total + sample * sample, 0);
      const volume = Math.sqrt(power / meterSamples);
      this.#observe('meter', toMeterReading(volume));
      this.#parts.options.onMedia?.({ stream, volume });
    }, meterIntervalMs);
    this.#stopMeter = () => {
      clearInterval(meterTimer);
      meterSource.disconnect();
      meterGain.disconnect();
    };
  }

  /** Stops the recording. Returns the promise of the run's result. */
  finish(): Promise<TaskResult> {
    if (this.#finishRequested || this.#hasEnded) return this.final;
    this.#finishRequested = true;
    if (this.#task) this.#task.finish();
    else if (this.#parts.nativeCandidate) {
      const error = createSdkError('SDK_EMPTY_AUDIO', 'client', 'No captured audio');
      this.#settle({ status: 'failed', error });
    }
    return this.final;
  }

  /** Ends the run without a text. */
  cancel(): void {
    if (this.#hasEnded) return;
    this.#isCancelled = true;
    this.#task?.cancel();
    this.#settle({ status: 'cancelled' });
  }

  /** Resolves once everything is released. */
  dispose(): Promise<void> {
    this.#closing ??= (async () => {
      await this.disposeMedia();
      await Promise.all([
        this.#task?.closed,
        this.#prepared?.quiesced,
        this.#nativeRecorder?.quiesced,
      ]);
      this.#parts.onClosed();
    })();
    return this.#closing;
  }

  disposeMedia(): Promise<void> {
    this.#mediaCleanup ??= (async () => {
      try {
        this.#stopMeter();
        const native = this.#nativeRecorder;
        if (native && (this.#isCancelled || !native.isClaimed)) native.abort();
        await this.#prepared?.dispose();
      } catch {
        const failure = { owner: 'media', status: 'failed', reason: 'media_failure' };
        this.#observe('media_failed', failure);
      }
    })();
    return this.#mediaCleanup;
  }

  get #hasEnded(): boolean {
    return this.#isCancelled || this.#isSettled;
  }

  /** Records with the native audio host, or with the page's own microphone if that fails. */
  async #beginNative(createRecorder: NativeCandidate): Promise<void> {
    const recorder = createRecorder();
    this.#nativeRecorder = recorder;
    let preparationStartedAtMs: number;
    try {
      preparationStartedAtMs = await recorder.open();
    } catch {
      if (this.#hasEnded) return;
      const nativeFailureReason = recorder.failureReason;
      // The run itself has not failed.
      this.recordPreparation({ stage: 'source_open', status: 'cancelled', nativeFailureReason });
      this.beginBrowser();
      return;
    }
    if (this.#hasEnded) return;
    this.#observe('media_ready', { status: 'ok' });
    try {
      const start = (client: SdkClient, options: TaskOptions): TaskSession => client.start(options);
      const audio = recorder.format;
      this.#startTask(start, () => recorder, { audio, preparationStartedAtMs });
    } catch (error) {
      this.#fail(error);
    }
  }

  #startTask(
    start: (client: SdkClient, options: TaskOptions) => TaskSession,
    recorderFactory: RecorderFactory,
    recording: Pick<TaskOptions, 'audio' | 'preparationStartedAtMs'>,
  ): void {
    const { options, dependencies, channelFactory, parallel } = this.#parts;
    const { target, onEvent, onTelemetry } = options;
    const config = parallel ? { ...taskConfig, startup: parallel } : taskConfig;
    const client = createSdkClient({ dependencies, config, channelFactory, recorderFactory });
    const task = start(client, { ...recording, target, onEvent, onTelemetry });
    this.#task = task;
    void task.final.then((result) => this.#settle(result));
    if (this.#finishRequested) task.finish();
  }

  #fail(error: unknown): void {
    const known: SdkError | undefined = error instanceof SdkException ? error.error : undefined;
    const unknown = createSdkError('SDK_RECORDER_ERROR', 'recorder', '本地录音资源或音频处理失败');
    this.#settle({ status: 'failed', error: known ?? unknown });
  }

  #settle(result: TaskResult): void {
    if (this.#isSettled) return;
    this.#isSettled = true;
    this.#final.resolve(result);
    this.#parts.onTerminal();
    void this.dispose();
  }

  #observe(kind: PageNodeKind, fields: Record<string, unknown>): void {
    emitVoiceObservation(this.#parts.options.observation, kind, fields);
  }

  /** Learns the audio context, the stream and the browser's refusal from the platform that the recorder uses. */
  #watch({ deviceId, platform }: VoiceSessionOptions): BrowserPlatform {
    const browser = platform ?? createBrowserPlatform({ deviceId });
    return {
      ...browser,
      context: (rate) => (this.#context = browser.context(rate)),
      media: async () => {
        try {
          const stream = await browser.media();
          for (const track of stream.getTracks())
            track.addEventListener('ended', () => {
              this.#mediaError = new CaptureFault('MICROPHONE_DISCONNECTED');
            });
          this.#stream = stream;
          return stream;
        } catch (error) {
          this.#mediaError = error;
          throw error;
        }
      },
    };
  }
}
