import type { AudioInspector, RawAccounting } from '#platform/audio/types.ts';
import { OneShot } from '#shared/async/one-shot.ts';
import { createSdkError, type SdkError, SdkException } from '#shared/voice/sdk-error.ts';
import { TaskAbortController } from '#shared/voice/task-abort.ts';
import {
  type AsrServiceMessage,
  type CompletedPayload,
  encodeAsrAudioFrame,
  MAX_AUDIO_PAYLOAD_BYTES,
  type OpeningPayload,
  parseAsrServiceMessage,
  SentenceTable,
  type TaskClientMessage,
} from '#shared/voice/task-messages.ts';
import type { RecorderSink } from '../capture/types.ts';
import { Deadlines } from './deadlines.ts';
import { checkAsrSampleReport, checkEncodedReport } from './stop-report.ts';
import type { AsrTelemetryQueue } from './telemetry-queue.ts';
import type {
  ChannelFactory,
  ChannelMessage,
  RecorderFactory,
  TaskChannel,
  TaskConfig,
  TaskDependencies,
  TaskEvent,
  TaskOptions,
  TaskRecorder,
  TaskResult,
  TaskSession,
} from './types.ts';
import { toOperationError, toServiceError, toThrownError } from './task-errors.ts';
import { TaskReports } from './task-reports.ts';
import { AsrUploadBuffer } from './upload-buffer.ts';

type Step = (nowMs: number) => void;
type Origin = SdkError['origin'];

type DeadlineName =
  | 'task'
  | 'channelOpen'
  | 'preparation'
  | 'recorderStart'
  | 'recordingEnd'
  | 'stop'
  | 'commitRequest'
  | 'completion';

/** The operations that a failure can be attributed to. */
type OperationStage = 'recorder_start' | 'recorder_stop' | 'pre_send' | 'commit_ack';

interface Operation<Value> {
  readonly origin: Origin;
  readonly stage: OperationStage;
  readonly run: () => Promise<Value>;
  /** Runs as soon as the operation has ended, even if the task has its result by then. */
  readonly cleanUp?: () => void;
  readonly proceed: (value: Value, nowMs: number) => void;
}

export interface TaskSessionInit {
  readonly id: string;
  readonly options: TaskOptions;
  readonly config: TaskConfig;
  readonly dependencies: TaskDependencies;
  readonly channelFactory: ChannelFactory;
  readonly recorderFactory: RecorderFactory;
  readonly telemetry: AsrTelemetryQueue;
  /** Told when the task has its result. */
  readonly onTerminal?: () => void;
}

const maxQueuedSteps = 1024;
/** 100 ms of 16-bit samples at 16 kHz. */
const pcmFrameBytes = 3200;

/**
 * Runs one recognition task, from its first step to the release of every resource. Whatever comes from outside waits in one
 * queue, so that nothing happens in between the parts of a step.
 */
export class AsrTaskSession implements TaskSession {
  readonly id: string;
  readonly ready: Promise<{ readonly ready: true }>;
  readonly final: Promise<TaskResult>;
  readonly closed: Promise<{ readonly status: 'disposed' }>;
  readonly #init: TaskSessionInit;
  readonly #isParallel: boolean;
  readonly #startedAtMs: number;
  readonly #preparationStartedAtMs: number;
  readonly #isReady = new OneShot<{ readonly ready: true }>();
  readonly #final = new OneShot<TaskResult>();
  readonly #closed = new OneShot<{ readonly status: 'disposed' }>();
  readonly #abort = new TaskAbortController();
  readonly #deadlines: Deadlines<DeadlineName>;
  readonly #reports: TaskReports;
  readonly #buffer = new AsrUploadBuffer();
  readonly #sentences = new SentenceTable();
  readonly #operations = new Set<number>();
  /** Failures after the result, which stands. */
  readonly #lateFailures: SdkError[] = [];
  #steps: Step[] = [];
  #lastOperation = 0;
  #channel: TaskChannel | undefined;
  #recorder: TaskRecorder | undefined;
  #inspector: AudioInspector | undefined;
  #isChannelQuiet = false;
  #isRecorderQuiet = false;
  #transactionId: string | undefined;
  #isRecorderStarted = false;
  /** The first start that the recorder reported. Its step may still wait. */
  #reportedStartMs: number | undefined;
  #localStartedAtMs: number | undefined;
  #uploadReadyAtMs: number | undefined;
  #isUploading = false;
  #isLimitReached = false;
  #isFinishing = false;
  #isStopping = false;
  #isStopped = false;
  #isSendingText = false;
  #isCommitted = false;
  #acceptedSamples = 0;
  #queuedFrames = 0;
  #sentFrames = 0;
  #readyMs: number | undefined;
  #commitStartMs: number | undefined;
  #result: TaskResult | undefined;
  #resultAtMs = 0;
  #isClosed = false;

  constructor(init: TaskSessionInit) {
    const { id, options, config, dependencies } = init;
    const { timeouts, startup } = config;
    const { clock, captureState } = dependencies;
    this.id = id;
    this.ready = this.#isReady.promise;
    this.final = this.#final.promise;
    this.closed = this.#closed.promise;
    this.#init = init;
    this.#isParallel = startup !== undefined;
    this.#startedAtMs = clock.nowMs();
    this.#preparationStartedAtMs = options.preparationStartedAtMs ?? this.#startedAtMs;
    this.#reports = new TaskReports({
      sessionId: id,
      startedAtMs: this.#startedAtMs,
      queue: init.telemetry,
      getTransactionId: () => this.#transactionId,
      getCapture: () =>
        startup && {
          preparationStartedAtMs: this.#preparationStartedAtMs,
          sourceBufferBudget: startup.sourceBufferBudget,
          localStartedAtMs: this.#localStartedAtMs,
          uploadReadyAtMs: this.#uploadReadyAtMs,
        },
    });
    this.#deadlines = new Deadlines(clock, (name) =>
      this.#enqueue((nowMs) => this.#expire(name, nowMs)),
    );
    this.#deadlines.set('task', this.#startedAtMs + timeouts.taskMs);
    this.#deadlines.set('channelOpen', this.#startedAtMs + timeouts.channelOpenMs);
    if (startup) {
      const origin = this.#preparationStartedAtMs;
      this.#deadlines.set('preparation', origin + startup.preparationTimeoutMs);
      this.#deadlines.set('recorderStart', origin + timeouts.recorderStartMs);
    }
    if (captureState) captureState.owner = this;
    this.#enqueue((nowMs) => this.#begin(nowMs));
    Object.freeze(this);
  }

  finish(): void {
    this.#enqueue((nowMs) => this.#finish(nowMs));
  }

  cancel(): void {
    this.#enqueue((nowMs) => this.#settle({ status: 'cancelled' }, nowMs));
  }

  // --- Steps ---

  #enqueue(step: Step): void {
    this.#steps.push(step);
    if (this.#steps.length === 1) this.#init.dependencies.clock.defer(() => this.#runSteps());
  }

  /** Queues what the recorder or the service says. Without a limit, it could fill the memory. */
  #enqueueInput(step: Step): void {
    if (this.#result) return;
    if (this.#steps.length < maxQueuedSteps) return this.#enqueue(step);
    const error = createSdkError('SDK_INBOUND_BACKPRESSURE', 'client', '任务输入队列超过容量');
    this.#fail(error, this.#init.dependencies.clock.nowMs());
  }

  #runSteps(): void {
    const steps = this.#steps;
    this.#steps = [];
    for (const step of steps) {
      const nowMs = this.#init.dependencies.clock.nowMs();
      try {
        step(nowMs);
        this.#tryCommit(nowMs);
      } catch (error) {
        this.#fail(toThrownError(error), nowMs);
      }
      this.#tryClose(nowMs);
    }
  }

  #operate<Value>({ origin, stage, run, cleanUp, proceed }: Operation<Value>): void {
    const id = (this.#lastOperation += 1);
    this.#operations.add(id);
    const end = (step: Step): void =>
      this.#enqueue((nowMs) => {
        this.#operations.delete(id);
        cleanUp?.();
        step(nowMs);
      });
    // An operation may throw before it returns a promise.
    (async () => run())().then(
      (value) =>
        end((nowMs) => {
          if (this.#checkDeadlines(nowMs)) proceed(value, nowMs);
        }),
      (reason: unknown) =>
        end((nowMs) => {
          const error = toOperationError(reason, origin);
          if (this.#result) this.#noteLateFailure(error);
          else if (this.#checkDeadlines(nowMs)) this.#fail(error, nowMs, stage);
        }),
    );
  }

  // --- Deadlines ---

  /** Returns whether the task goes on. */
  #checkDeadlines(nowMs: number): boolean {
    for (const name of this.#deadlines.listPassed(nowMs)) this.#expire(name, nowMs);
    return !this.#result;
  }

  #expire(name: DeadlineName, nowMs: number): void {
    if (!this.#deadlines.clear(name) || this.#result) return;
    if (name === 'recordingEnd') this.#finish(nowMs);
    else if (this.#isAwaited(name)) {
      const isOfRecorder = ['preparation', 'recorderStart', 'stop'].includes(name);
      const origin = isOfRecorder ? 'recorder' : name === 'channelOpen' ? 'channel' : 'client';
      this.#fail(createSdkError('SDK_TIMEOUT', origin, `The task timed out: ${name}`), nowMs);
    }
  }

  #isAwaited(name: Exclude<DeadlineName, 'recordingEnd'>): boolean {
    switch (name) {
      case 'channelOpen':
        return this.#transactionId === undefined;
      case 'preparation':
        return !this.#isUploading;
      case 'recorderStart':
        return !this.#isRecorderStarted || this.#localStartedAtMs === undefined;
      case 'stop':
        return !this.#isStopped;
      case 'commitRequest':
        return this.#isSendingText;
      case 'task':
      case 'completion':
        return true;
    }
  }

  // --- Beginning ---

  #begin(nowMs: number): void {
    if (this.#result) return;
    this.#reports.report('asr.task_started', nowMs);
    this.#inspector = this.#createInspector();
    this.#openChannel();
    this.#startRecorder();
  }

  #createInspector(): AudioInspector | undefined {
    const { options, dependencies } = this.#init;
    if (options.audio.codec !== 'opus') return undefined;
    const { profileId } = options.audio;
    const { opusProfiles } = dependencies;
    const refuse = (message: string): never => {
      throw new SdkException(createSdkError('SDK_CONFIG_ERROR', 'client', message));
    };
    if (!Object.hasOwn(opusProfiles, profileId)) refuse('The audio profile is unknown');
    const profile: Partial<(typeof opusProfiles)[string]> = opusProfiles[profileId]!;
    if (!profile.createInspector) return undefined;
    const inspector: Partial<AudioInspector> | undefined = profile.createInspector();
    const isUsable =
      typeof inspector?.inspect === 'function' && typeof inspector.assertComplete === 'function';
    return isUsable ? (inspector as AudioInspector) : refuse('The audio profile has no inspector');
  }

  #openChannel(): void {
    const { channelFactory, options } = this.#init;
    this.#operate({
      origin: 'channel',
      stage: 'pre_send',
      run: async () => {
        const channel = channelFactory({ sessionId: this.id, target: options.target });
        this.#channel = channel;
        this.#watchQuiet(channel.quiesced, 'channel');
        const receive = (text: string): void =>
          this.#enqueueInput((nowMs) => this.#receive(text, nowMs));
        await channel.open(receive, this.#abort.signal);
      },
      proceed: () => {
        const payload = { audio: options.audio } as OpeningPayload;
        this.#sendText({ version: 1, type: 'open', payload }, 'pre_send');
      },
    });
  }

  #startRecorder(): void {
    const { recorderFactory, options, config, dependencies } = this.#init;
    const { startup, maxRecordingMs } = config;
    const capture = startup && {
      clock: dependencies.clock,
      preparationStartedAtMs: this.#preparationStartedAtMs,
      maxRecordingMs,
      sourceBufferBudget: startup.sourceBufferBudget,
    };
    this.#operate({
      origin: 'recorder',
      stage: 'recorder_start',
      run: () => {
        const { audio } = options;
        const recorder = recorderFactory({
          sessionId: this.id,
          audio,
          ...(capture && { capture }),
        });
        this.#recorder = recorder;
        this.#watchQuiet(recorder.quiesced, 'recorder');
        const start = recorder.start(this.#createSink(), this.#abort.signal);
        this.#enqueue((nowMs) => void this.#checkDeadlines(nowMs));
        return start;
      },
      proceed: (format, nowMs) => {
        if (!isSameAudio(format, options.audio))
          return this.#failRecorder('实际录音格式与请求不一致', nowMs);
        this.#isRecorderStarted = true;
        // Recorders that were ready before the task do not report when they began.
        if (!this.#isParallel) this.#noteLocalStart(nowMs);
        if (this.#localStartedAtMs !== undefined) this.#deadlines.clear('recorderStart');
        this.#tryUpload(nowMs);
        this.#tryStop(nowMs);
      },
    });
  }

  #createSink(): RecorderSink {
    return {
      offerAudio: (bytes, accounting) => this.#offerAudio(bytes, accounting),
      fail: (reason) =>
        this.#enqueueInput((nowMs) => this.#fail(toOperationError(reason, 'recorder'), nowMs)),
      captureStarted: (atMs) => this.#captureStarted(atMs),
      reportLevel: (level, atMs) =>
        this.#enqueueInput(() => this.#emit({ type: 'level', sessionId: this.id, level, atMs })),
      sourceLimitReached: (atMs) => this.#sourceLimitReached(atMs),
    };
  }

  #captureStarted(atMs: number): void {
    if (this.#result || this.#isStopped || atMs === this.#reportedStartMs) return;
    const isValid = Number.isFinite(atMs) && atMs >= this.#preparationStartedAtMs;
    if (!isValid || this.#reportedStartMs !== undefined)
      return this.#enqueueInput((nowMs) => this.#failRecorder('本地采集起点不合法', nowMs));
    this.#reportedStartMs = atMs;
    this.#enqueueInput((nowMs) => {
      this.#noteLocalStart(atMs);
      this.#tryUpload(nowMs);
      this.#tryStop(nowMs);
    });
  }

  #noteLocalStart(atMs: number): void {
    if (this.#result || this.#localStartedAtMs !== undefined) return;
    const { timeouts, maxRecordingMs } = this.#init.config;
    this.#localStartedAtMs = atMs;
    if (this.#isRecorderStarted) this.#deadlines.clear('recorderStart');
    // Leaves the time to stop, to commit and to wait for the text.
    const reserveMs = timeouts.stopMs + timeouts.commitRequestMs + timeouts.completedMs;
    const lastMs = this.#startedAtMs + timeouts.taskMs - reserveMs;
    this.#deadlines.set('recordingEnd', Math.min(atMs + maxRecordingMs, lastMs));
    if (this.#isFinishing) return;
    this.#emit({ type: 'state', sessionId: this.id, state: 'recording' });
    this.#emit({ type: 'capture', sessionId: this.id, milestone: 'local_started', atMs });
  }

  #sourceLimitReached(atMs: number): void {
    if (this.#result || this.#isStopped || this.#isFinishing || this.#isLimitReached) return;
    this.#isLimitReached = true;
    this.#enqueueInput((nowMs) => {
      const startedAtMs = this.#localStartedAtMs ?? this.#reportedStartMs;
      const isValid = Number.isFinite(atMs) && startedAtMs !== undefined && atMs >= startedAtMs;
      if (isValid) this.#finish(nowMs);
      else this.#failRecorder('源侧停止时刻不合法', nowMs);
    });
  }

  // --- Sending ---

  #offerAudio(bytes: Uint8Array, accounting?: RawAccounting): boolean {
    if (this.#result || this.#isStopped) return false;
    try {
      const samples = this.#countSamples(bytes, accounting);
      this.#acceptedSamples += samples;
      this.#buffer.push(bytes, samples);
    } catch (reason) {
      this.#enqueue((nowMs) => this.#fail(toOperationError(reason, 'recorder'), nowMs));
      return false;
    }
    this.#enqueueInput(() => this.#sendAudio());
    return true;
  }

  #countSamples(bytes: Uint8Array, accounting?: RawAccounting): number {
    if (this.#inspector) return this.#inspector.inspect(bytes, accounting).sampleCount;
    if (this.#init.options.audio.codec === 'opus') return accounting?.validSamples ?? 0;
    if (bytes.length % 2 > 0) throw new Error('A sample is incomplete');
    return bytes.length / 2;
  }

  #tryUpload(nowMs: number): void {
    if (this.#result || this.#transactionId === undefined || !this.#isRecorderStarted) return;
    if (this.#uploadReadyAtMs === undefined) {
      this.#uploadReadyAtMs = nowMs;
      const milestone = 'upload_ready';
      if (!this.#isFinishing)
        this.#emit({ type: 'capture', sessionId: this.id, milestone, atMs: nowMs });
    }
    if (this.#localStartedAtMs === undefined || this.#isUploading) return;
    this.#isUploading = true;
    this.#deadlines.clear('preparation');
    this.#deadlines.clear('recorderStart');
    this.#reports.enterStage(this.#isFinishing ? 'finalize' : 'streaming', nowMs);
    if (!this.#isFinishing) {
      this.#readyMs = nowMs - this.#startedAtMs;
      this.#isReady.resolve({ ready: true });
    }
    this.#sendAudio();
  }

  #sendAudio(): void {
    if (!this.#isUploading || this.#result) return;
    const isPcm = this.#init.options.audio.codec !== 'opus';
    const maxBytes = isPcm ? pcmFrameBytes : MAX_AUDIO_PAYLOAD_BYTES;
    for (;;) {
      const chunk = this.#buffer.take(maxBytes, this.#isStopped, isPcm);
      if (!chunk) return;
      const bytes = encodeAsrAudioFrame(this.#transactionId!, this.#queuedFrames, chunk.bytes);
      this.#queuedFrames += 1;
      this.#operate({
        origin: 'channel',
        stage: 'pre_send',
        run: () => this.#send({ kind: 'binary', bytes }),
        proceed: () => void (this.#sentFrames += 1),
      });
    }
  }

  #sendText(message: TaskClientMessage, stage: 'pre_send' | 'commit_ack'): void {
    if (this.#isSendingText) throw new Error('Another text is still being sent');
    this.#isSendingText = true;
    this.#operate({
      origin: 'channel',
      stage,
      run: () => this.#send({ kind: 'text', text: JSON.stringify(message) }),
      cleanUp: () => {
        this.#isSendingText = false;
        this.#deadlines.clear('commitRequest');
      },
      proceed: () => {},
    });
  }

  #send(message: ChannelMessage): Promise<void> {
    return this.#channel!.send(message, this.#abort.signal);
  }

  // --- Finishing ---

  #finish(nowMs: number): void {
    if (this.#result || this.#isFinishing) return;
    this.#isFinishing = true;
    this.#deadlines.clear('recordingEnd');
    this.#emit({ type: 'finishing', sessionId: this.id });
    if (this.#isUploading) this.#reports.enterStage('finalize', nowMs);
    this.#tryStop(nowMs);
  }

  #tryStop(nowMs: number): void {
    const isStoppable = this.#isRecorderStarted && this.#localStartedAtMs !== undefined;
    if (!this.#isFinishing || !isStoppable || this.#isStopping || this.#result) return;
    this.#isStopping = true;
    this.#deadlines.clear('recorderStart');
    this.#deadlines.set('stop', nowMs + this.#init.config.timeouts.stopMs);
    this.#operate({
      origin: 'recorder',
      stage: 'recorder_stop',
      run: () => this.#recorder!.stop({ flush: true }),
      proceed: (report, stoppedAtMs) => this.#noteStopped(report, stoppedAtMs),
    });
  }

  #noteStopped(report: unknown, nowMs: number): void {
    const { codec, sampleRate } = this.#init.options.audio;
    const isEncoded = codec === 'opus' && (report as { kind?: unknown } | null)?.kind === 'encoded';
    const check = isEncoded ? checkEncodedReport : checkAsrSampleReport;
    const validSamples = check(report, this.#acceptedSamples, sampleRate);
    if (validSamples === 0) return this.#failEmpty(nowMs);
    const rest: unknown = this.#inspector?.assertComplete(validSamples);
    if (rest !== undefined) throw new Error('The inspector has returned a value');
    this.#isStopped = true;
    this.#deadlines.clear('stop');
    this.#sendAudio();
  }

  #tryCommit(nowMs: number): void {
    const isSending = this.#isSendingText || this.#sentFrames !== this.#queuedFrames;
    if (this.#isCommitted || isSending || this.#result || !this.#isStopped) return;
    if (!this.#isUploading || !this.#buffer.isEmpty) return;
    if (this.#queuedFrames === 0) return this.#failEmpty(nowMs);
    const { commitRequestMs, completedMs } = this.#init.config.timeouts;
    this.#isCommitted = true;
    this.#commitStartMs = nowMs - this.#startedAtMs;
    this.#reports.enterStage('completed_wait', nowMs);
    this.#deadlines.set('completion', nowMs + completedMs);
    this.#deadlines.set('commitRequest', nowMs + commitRequestMs);
    const transactionId = this.#transactionId!;
    const payload = { lastSequence: this.#queuedFrames - 1 };
    this.#sendText({ version: 1, type: 'commit', transactionId, payload }, 'commit_ack');
  }

  // --- Receiving ---

  #receive(text: string, nowMs: number): void {
    if (!this.#checkDeadlines(nowMs)) return;
    const message = parseAsrServiceMessage(text);
    if (message.type === 'pre_ack' && this.#transactionId === undefined) {
      this.#transactionId = message.transactionId;
      this.#tryUpload(nowMs);
      return;
    }
    const isOurs = message.transactionId === this.#transactionId;
    const isExpected = message.type === 'error' ? isOurs || !message.transactionId : isOurs;
    if (!isExpected || message.type === 'pre_ack') return this.#failProtocol(nowMs);
    this.#follow(message, nowMs);
  }

  #follow({ type, payload }: AsrServiceMessage, nowMs: number): void {
    if (type === 'error') this.#fail(toServiceError(payload as { code: string }), nowMs);
    else if (type === 'result') {
      this.#sentences.update(payload);
      this.#emit({ type: 'text', sessionId: this.id, sentences: this.#sentences.list() });
    } else if (!this.#isCommitted) this.#failProtocol(nowMs);
    else if (type === 'completed') this.#complete(payload as CompletedPayload, nowMs);
  }

  #complete(payload: CompletedPayload, nowMs: number): void {
    const { lastSequence, finalText, finalTextSource, tidyStatus } = payload;
    if (lastSequence !== this.#queuedFrames - 1) {
      const message = 'The service has not received all audio';
      return this.#fail(createSdkError('SDK_COMMIT_REJECTED', 'channel', message), nowMs);
    }
    const transactionId = this.#transactionId!;
    const outcome = { text: finalText, textSource: finalTextSource, tidyStatus, transactionId };
    this.#settle({ status: 'succeeded', ...outcome }, nowMs);
  }

  // --- Ending ---

  #failRecorder(message: string, nowMs: number): void {
    this.#fail(createSdkError('SDK_RECORDER_ERROR', 'recorder', message), nowMs);
  }

  #failEmpty(nowMs: number): void {
    this.#fail(createSdkError('SDK_EMPTY_AUDIO', 'client', '没有可以提交的音频'), nowMs);
  }

  #failProtocol(nowMs: number): void {
    const message = 'The service has sent an unexpected message';
    this.#fail(createSdkError('SDK_PROTOCOL_ERROR', 'channel', message), nowMs);
  }

  #fail(error: SdkError, nowMs: number, stage?: OperationStage): void {
    this.#settle({ status: 'failed', error }, nowMs, stage);
  }

  #settle(result: TaskResult, nowMs: number, stage: string = this.#reports.stage): void {
    if (this.#result) return;
    this.#result = Object.freeze(result);
    this.#resultAtMs = nowMs;
    const { status } = result;
    this.#reports.finishStage(status === 'succeeded' ? 'ok' : status, nowMs);
    this.#reports.report('asr.task_finished', nowMs, {
      status,
      ...(result.status === 'failed' && { code: result.error.code, stage }),
      readyMs: this.#readyMs,
      commitStartMs: this.#commitStartMs,
    });
    this.#buffer.clear();
    this.#final.resolve(this.#result);
    // Ends the recorder and the channel, whatever they do.
    this.#abort.abort();
    this.#init.onTerminal?.();
  }

  #noteLateFailure(error: SdkError): void {
    if (this.#result?.status === 'succeeded') this.#lateFailures.push(error);
  }

  #watchQuiet(quiesced: Promise<void>, origin: 'channel' | 'recorder'): void {
    const code = origin === 'channel' ? 'SDK_CHANNEL_ERROR' : 'SDK_RECORDER_ERROR';
    const note = (): void => {
      if (origin === 'channel') this.#isChannelQuiet = true;
      else this.#isRecorderQuiet = true;
    };
    quiesced.then(
      () =>
        this.#enqueue((nowMs) => {
          note();
          const isExpected = origin === 'recorder' && this.#isFinishing;
          if (this.#result || !this.#checkDeadlines(nowMs) || isExpected) return;
          const lost = origin === 'channel' ? 'SDK_CONNECTION_LOST' : code;
          this.#fail(createSdkError(lost, origin, '任务资源提前停止'), nowMs);
        }),
      () =>
        this.#enqueue(
          () => void this.#lateFailures.push(createSdkError(code, origin, '无法确认资源静默')),
        ),
    );
  }

  #tryClose(nowMs: number): void {
    if (!this.#result || this.#isClosed || this.#operations.size > 0) return;
    const isQuiet =
      (this.#isChannelQuiet || !this.#channel) && (this.#isRecorderQuiet || !this.#recorder);
    if (!isQuiet) return;
    this.#isClosed = true;
    this.#deadlines.clearAll();
    this.#emit({ type: 'state', sessionId: this.id, state: 'closed' });
    this.#closed.resolve({ status: 'disposed' });
    this.#channel = undefined;
    this.#recorder = undefined;
    this.#inspector = undefined;
    const durationMs = Math.max(0, nowMs - this.#resultAtMs);
    this.#reports.report('asr.cleanup', nowMs, {
      cleanup: { status: 'released', durationMs },
      ...(this.#lateFailures.length > 0 && { lateFailures: this.#lateFailures }),
    });
  }

  // --- Reporting ---

  #emit(event: TaskEvent): void {
    try {
      this.#init.options.onEvent?.(event);
    } catch {
      // Whoever watches the task must not disturb it.
    }
  }
}

function isSameAudio(format: unknown, audio: TaskOptions['audio']): boolean {
  const actual = format as Partial<Record<string, unknown>> | null | undefined;
  return Object.entries(audio).every(([name, value]) => actual?.[name] === value);
}
