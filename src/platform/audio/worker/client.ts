import { AudioCodecError } from '../codec-error.ts';
import { isSourceFormat } from '../pcm-normalizer.ts';
import type {
  AudioCodecErrorCode,
  AudioWorkerCommand,
  AudioWorkerDiagnostic,
  AudioWorkerFailure,
  AudioWorkerPort,
  AudioWorkerReply,
} from '../types.ts';

const MAX_SERIAL = 0xffff_ffff;
const MAX_TIMEOUT_MS = 60_000;
const errorCodes: readonly AudioCodecErrorCode[] = [
  'AUDIO_LOAD',
  'AUDIO_CODEC',
  'AUDIO_INPUT',
  'AUDIO_STATE',
  'AUDIO_BACKPRESSURE',
];
/** The order in which a starting worker reports its progress. The two last stages may end with "failed" instead. */
const progressOrder = [
  'worker_entry:ok',
  'worker_modules:started',
  'worker_modules:ok',
  'worker_codecs:started',
  'worker_codecs:ok',
];

interface PendingCommand {
  readonly id: number;
  /** Whether the worker was asked to report its progress. */
  readonly hasDiagnostics: boolean;
  readonly resolve: (reply: AudioWorkerReply) => void;
  readonly reject: (error: AudioCodecError) => void;
  readonly timer: ReturnType<typeof setTimeout>;
}

/** Sends commands to an audio worker, one at a time. Every failure of the worker closes the client and ends the worker. */
export class AudioWorkerClient {
  readonly #port: AudioWorkerPort;
  readonly #timeoutMs: number;
  readonly #onDiagnostic: ((diagnostic: AudioWorkerDiagnostic) => unknown) | undefined;
  #nextId = 0;
  #pending: PendingCommand | undefined;
  #progress: string[] = [];
  #format: { rate: number; channels: number } | undefined;
  #isClosed = false;

  constructor(
    port: AudioWorkerPort,
    timeoutMs = 5000,
    onDiagnostic?: (diagnostic: AudioWorkerDiagnostic) => unknown,
  ) {
    if (!Number.isInteger(timeoutMs) || timeoutMs < 1 || timeoutMs > MAX_TIMEOUT_MS)
      throw new AudioCodecError('AUDIO_INPUT', 'Worker期限不合法');
    this.#port = port;
    this.#timeoutMs = timeoutMs;
    this.#onDiagnostic = onDiagnostic;
    port.addEventListener('message', this.#onMessage);
    port.addEventListener('error', this.#onError);
  }

  /** Rejects a command that is malformed or comes too early, without sending it. */
  async request(command: AudioWorkerCommand): Promise<AudioWorkerReply> {
    if (this.#isClosed) throw new AudioCodecError('AUDIO_STATE', 'Worker已关闭');
    if (this.#pending) throw new AudioCodecError('AUDIO_BACKPRESSURE', 'Worker已有未完成命令');
    this.#check(command);
    const id = this.#nextId++;
    const hasDiagnostics = command.type === 'start' && this.#onDiagnostic !== undefined;
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => this.#fail('Worker响应超时'), this.#timeoutMs);
      this.#pending = { id, hasDiagnostics, resolve, reject, timer };
      try {
        this.#port.postMessage({ ...command, id, ...(hasDiagnostics && { diagnostics: true }) });
      } catch (error) {
        this.#fail('Worker命令投递失败', error);
      }
    });
  }

  close(): void {
    this.#close(new AudioCodecError('AUDIO_STATE', 'Worker已关闭'));
  }

  #check(command: AudioWorkerCommand): void {
    switch (command.type) {
      case 'start': {
        const { rate, channels, serial, format = 'ogg' } = command;
        const isValid =
          isSourceFormat(rate, channels) &&
          Number.isInteger(serial) &&
          serial >= 0 &&
          serial <= MAX_SERIAL &&
          ['ogg', 'raw'].includes(format);
        if (!isValid) throw new AudioCodecError('AUDIO_INPUT', 'Worker初始参数不合法');
        this.#format = { rate, channels };
        return;
      }
      case 'push': {
        const { channels } = command;
        const isValid =
          Array.isArray(channels) &&
          channels.length === this.#format?.channels &&
          channels.every(
            (channel) =>
              channel instanceof Float32Array &&
              channel.length >= 1 &&
              channel.length <= this.#format!.rate / 10 &&
              channel.length === channels[0].length,
          );
        if (!isValid) throw new AudioCodecError('AUDIO_INPUT', 'Worker输入超过块边界');
        return;
      }
      case 'finish':
      case 'dispose':
        return;
      default:
        throw new AudioCodecError('AUDIO_INPUT', 'Worker命令不支持');
    }
  }

  readonly #onMessage = ({ data }: { data?: unknown }): void => {
    // A reply that comes after the time-out has nobody to go to.
    const pending = this.#pending;
    if (!pending) return;
    if (isDiagnostic(data)) {
      this.#forward(data, pending);
      return;
    }
    const reply = data as AudioWorkerReply | AudioWorkerFailure | null | undefined;
    if (reply?.id !== pending.id || typeof reply.ok !== 'boolean') {
      this.#fail('Worker响应不合法');
    } else if (reply.ok) {
      clearTimeout(pending.timer);
      this.#pending = undefined;
      pending.resolve(reply);
    } else {
      const code = errorCodes.includes(reply.error) ? reply.error : 'AUDIO_CODEC';
      this.#close(new AudioCodecError(code, 'Worker音频处理失败'));
    }
  };

  readonly #onError = (): void => this.#fail('Worker意外退出');

  #forward(data: AudioWorkerDiagnostic, pending: PendingCommand): void {
    const { type, schemaVersion, id, stage, status } = data;
    const step = `${stage}:${status}`;
    const expected = progressOrder[this.#progress.length];
    const isFailure =
      status === 'failed' &&
      stage !== 'worker_entry' &&
      this.#progress.at(-1) === `${stage}:started`;
    const isValid =
      pending.hasDiagnostics &&
      schemaVersion === 1 &&
      id === pending.id &&
      !this.#progress.at(-1)?.endsWith(':failed') &&
      (step === expected || isFailure);
    if (!isValid) {
      this.#fail('Worker诊断不合法');
      return;
    }
    this.#progress.push(step);
    // Watching the start must not change it, whether the callback throws or rejects.
    void (async () => {
      await this.#onDiagnostic?.(Object.freeze({ type, schemaVersion, id, stage, status }));
    })().catch(() => {});
  }

  #fail(message: string, cause?: unknown): void {
    this.#close(new AudioCodecError('AUDIO_CODEC', message, cause));
  }

  #close(reason: AudioCodecError): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    const pending = this.#pending;
    this.#pending = undefined;
    clearTimeout(pending?.timer);
    this.#port.removeEventListener('message', this.#onMessage);
    this.#port.removeEventListener('error', this.#onError);
    void this.#port.terminate();
    pending?.reject(reason);
  }
}

function isDiagnostic(data: unknown): data is AudioWorkerDiagnostic {
  return typeof data === 'object' && data !== null && 'type' in data && data.type === 'diagnostic';
}
