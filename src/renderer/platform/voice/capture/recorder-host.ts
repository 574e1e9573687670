import { createSdkError, SdkException } from '#shared/voice/sdk-error.ts';
import { createBrowserPlatform } from './browser-platform.ts';
import { CaptureFault } from './capture-fault.ts';
import { captureRates } from './capture-queue.ts';
import { Microphone } from './microphone.ts';
import { captureOptions, hasMethods } from './parallel-capture.ts';
import { configError, safeError } from './recorder-errors.ts';
import type { SdkClient, TaskOptions, TaskSession } from '../task/types.ts';
import type {
  BrowserPlatform,
  MicrophoneOptions,
  RecorderContext,
  RecorderFormat,
} from './types.ts';

interface Lease {
  readonly prepared: Microphone;
  /** Absent until the task has started. */
  sessionId?: string;
}

const longestTimeoutMs = 60_000;

/**
 * Prepares recorders, and hands each to exactly one recognition task. Counts the recorders that have not released
 * everything yet, so that the microphone is never opened without end.
 */
export class BrowserRecorderHost {
  readonly #output: RecorderFormat;
  readonly #platform: BrowserPlatform;
  readonly #retained = new Set<Microphone>();
  #lease: Lease | undefined;

  constructor(output: RecorderFormat, platform: BrowserPlatform = createBrowserPlatform()) {
    const { codec, sampleRate, channels, profileId } = output;
    const isValid =
      codec === 'opus' &&
      sampleRate === 16_000 &&
      channels === 1 &&
      typeof profileId === 'string' &&
      profileId !== '';
    if (!isValid) throw new CaptureFault();
    this.#output = Object.freeze({ codec, sampleRate, channels, profileId });
    this.#platform = platform;
  }

  /** The number of recorders that still hold resources. */
  get retainedResources(): number {
    return this.#retained.size;
  }

  /** Opens the microphone. */
  prepareMicrophone(options: MicrophoneOptions): Microphone {
    const capture = captureOptions(options);
    const retained = [...this.#retained];
    if (capture && retained.length > 0) {
      throw new SdkException(
        createSdkError('SDK_RESOURCE_BUSY', 'client', '上一轮采集尚未实际静默'),
      );
    }
    if (retained.length > 1 || retained.some(({ cancelled }) => !cancelled)) {
      throw new CaptureFault('SDK_BACKPRESSURE');
    }
    checkOptions(options);
    const prepared: Microphone = new Microphone({
      options: {
        ...options,
        workerUrl: new URL(options.workerUrl),
        workletUrl: new URL(options.workletUrl),
        ...(capture ? { bufferBeforeStart: true, capture } : {}),
      },
      platform: this.#platform,
      output: this.#output,
      host: this,
      released: () => void this.#retained.delete(prepared),
    });
    this.#retained.add(prepared);
    return prepared;
  }

  /** Starts a task with a recorder that is ready. */
  startWithPrepared(client: SdkClient, prepared: Microphone, options: TaskOptions): TaskSession {
    if (prepared instanceof Microphone && prepared.options.capture) {
      const isFree = !prepared.claimed && this.#lease?.prepared !== prepared;
      if (prepared.host === this && isFree) void prepared.dispose();
      throw configError('旧入口不能领取并行准备对象');
    }
    if (!(prepared instanceof Microphone) || this.#lease) throw new CaptureFault();
    if (!this.#retained.has(prepared) || !prepared.usable) {
      if (!prepared.options.bufferBeforeStart) throw new CaptureFault();
      throw new SdkException(prepared.failure ?? safeError());
    }
    return this.#start(client, prepared, options);
  }

  /** Starts a task with a recorder that has the microphone, but may still be preparing. */
  startPreparing(client: SdkClient, prepared: Microphone, options: TaskOptions): TaskSession {
    if (prepared instanceof Microphone && prepared.host === this) {
      if (this.#lease?.prepared === prepared || prepared.claimed) {
        throw configError('准备对象已由其他会话领取');
      }
      if (prepared.failure) throw new SdkException(prepared.failure);
    }
    const isRetained = this.#retained.has(prepared);
    const origin = isRetained ? prepared.admissionOrigin : undefined;
    const isUsable =
      origin !== undefined &&
      !this.#lease &&
      prepared.options.capture !== undefined &&
      !prepared.cancelled &&
      (options.preparationStartedAtMs ?? origin) === origin;
    if (!isUsable) {
      if (isRetained) void prepared.dispose();
      throw configError('并行入口需要本 Host 已准入且未领取的准备对象');
    }
    return this.#start(client, prepared, { ...options, preparationStartedAtMs: origin });
  }

  /** Gives a task the recorder that `startWithPrepared` has reserved for it. */
  readonly recorderFactory = ({ sessionId }: RecorderContext): Microphone => {
    const lease = this.#lease;
    if (!lease || lease.sessionId !== sessionId) throw new CaptureFault();
    const { prepared } = lease;
    if (prepared.options.capture) {
      prepared.abort();
      this.#lease = undefined;
      throw configError('旧录音工厂不能领取并行准备对象');
    }
    prepared.claim(sessionId);
    this.#lease = undefined;
    return prepared;
  };

  /** Gives a task the recorder that `startPreparing` has reserved for it. */
  readonly parallelRecorderFactory = (context: RecorderContext): Microphone => {
    const lease = this.#lease;
    if (!lease || lease.sessionId !== context.sessionId) {
      throw configError('并行录音工厂缺少本轮准备对象');
    }
    this.#lease = undefined;
    return lease.prepared.claimParallel(context);
  };

  #start(client: SdkClient, prepared: Microphone, options: TaskOptions): TaskSession {
    const lease: Lease = { prepared };
    this.#lease = lease;
    const release = (): boolean => {
      if (this.#lease !== lease) return false;
      this.#lease = undefined;
      return true;
    };
    try {
      const session = client.start(options);
      lease.sessionId = session.id;
      prepared.bindRecordingLimit(session);
      // A task that has claimed a sequential recorder also stops it.
      const end = (): void => {
        if (release() || prepared.options.capture) void prepared.dispose();
      };
      session.final.then(end, end);
      return session;
    } catch (error) {
      release();
      void prepared.dispose();
      throw error;
    }
  }
}

function checkOptions(options: MicrophoneOptions): void {
  const { bufferBeforeStart, contextSampleRate, pcmSource } = options;
  const isTimeout = (value: number | undefined): boolean =>
    value === undefined || (Number.isInteger(value) && value >= 1 && value <= longestTimeoutMs);
  const isValid =
    options.workerUrl instanceof URL &&
    options.workletUrl instanceof URL &&
    (!pcmSource ||
      (bufferBeforeStart === true && hasMethods(pcmSource, ['open', 'read', 'stop', 'dispose']))) &&
    (bufferBeforeStart === undefined || typeof bufferBeforeStart === 'boolean') &&
    (contextSampleRate === undefined || captureRates.includes(contextSampleRate)) &&
    isTimeout(options.prepareTimeoutMs) &&
    isTimeout(options.workerTimeoutMs);
  if (!isValid) throw new CaptureFault();
}
