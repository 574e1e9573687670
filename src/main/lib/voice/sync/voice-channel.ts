import type * as z from 'zod';
import { OneShot } from '#shared/async/one-shot.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { type openTaskSchema, type TaskMessage, VOICE_ROUTE } from '#shared/voice/voice-gateway.ts';

interface Waiting {
  readonly message: TaskMessage;
  readonly size: number;
  readonly sent: OneShot;
}

/** How the speech of a task is recognised. */
export type TaskRequest = Omit<z.infer<typeof openTaskSchema>, 'openId'>;

export interface VoiceChannelOptions {
  openId: string;
  request: TaskRequest;
  /** Calls the service, again after a broken connection. */
  call: (route: string, body: object) => Promise<unknown>;
  onMessage: (text: string) => void;
  /** Called when nothing more will come although the channel was not aborted. */
  onLost: (reason: string) => void;
}

/** Leaves room for the encoding. */
const maxBatchBytes = 256 * 1024;

/** Carries the messages of one recognition task, in their order and each once. */
export class VoiceChannel {
  /** Resolves once nothing is sent any more. */
  readonly quiesced: Promise<void>;
  readonly #options: VoiceChannelOptions;
  readonly #quiet = new OneShot();
  readonly #waiting: Waiting[] = [];
  readonly #opened: Promise<unknown>;
  #sent = 0;
  #isPumping = false;
  #isEnded = false;

  constructor(options: VoiceChannelOptions) {
    this.#options = options;
    this.quiesced = this.#quiet.promise;
    const { openId, request, call } = options;
    this.#opened = call(VOICE_ROUTE.open, { openId, ...request });
    this.#opened.catch((error: unknown) => this.lose(errorMessage(error)));
  }

  /** Resolves once the service has the message. */
  send(message: string | Uint8Array): Promise<void> {
    const sent = new OneShot();
    if (this.#isEnded) sent.reject(new CodedError('ASR_DEV_STALE'));
    else {
      const isText = typeof message === 'string';
      const entry: TaskMessage = isText
        ? { text: message }
        : { frame: Buffer.from(message).toString('base64') };
      this.#waiting.push({ message: entry, size: message.length, sent });
      void this.#pump();
    }
    return sent.promise;
  }

  receive(text: string): void {
    if (!this.#isEnded) this.#options.onMessage(text);
  }

  /** Ends the channel because the service or the connection has gone. */
  lose(reason: string): void {
    if (this.#isEnded) return;
    this.#end();
    this.#quiet.resolve();
    this.#options.onLost(reason);
  }

  /** Ends the task, and tells the service. A text that is ready stays there until it was accepted. */
  abort(): void {
    if (this.#isEnded) return;
    this.#end();
    const { openId, call } = this.#options;
    // The service notices a connection that is gone by itself.
    const closed = this.#opened.then(() => call(VOICE_ROUTE.close, { openId })).catch(() => {});
    void closed.then(() => this.#quiet.resolve());
  }

  #end(): void {
    this.#isEnded = true;
    for (const { sent } of this.#waiting.splice(0)) sent.reject(new CodedError('ASR_DEV_STALE'));
  }

  /** Sends together what has gathered meanwhile, so that a slow connection does not hold up the speech. */
  async #pump(): Promise<void> {
    if (this.#isPumping) return;
    this.#isPumping = true;
    const { openId, call } = this.#options;
    try {
      await this.#opened;
      while (this.#waiting.length > 0) {
        let size = 0;
        const fits = this.#waiting.findIndex((entry) => (size += entry.size) > maxBatchBytes);
        const batch = this.#waiting.slice(0, fits === -1 ? undefined : Math.max(fits, 1));
        const messages = batch.map(({ message }) => message);
        await call(VOICE_ROUTE.send, { openId, first: this.#sent, messages });
        if (this.#isEnded) return;
        this.#sent += batch.length;
        for (const { sent } of this.#waiting.splice(0, batch.length)) sent.resolve();
      }
    } catch (error) {
      this.lose(errorMessage(error));
    } finally {
      this.#isPumping = false;
    }
  }
}
