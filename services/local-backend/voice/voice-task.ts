import { randomUUID } from 'node:crypto';
import protobuf from 'protobufjs/minimal.js';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import {
  type AsrServiceMessage,
  type CompletedPayload,
  MAX_AUDIO_PAYLOAD_BYTES,
  type OpeningPayload,
  type ServiceErrorCode,
  type TaskClientMessage,
  taskClientMessageSchema,
} from '#shared/voice/task-messages.ts';
import type { TaskMessage } from '#shared/voice/voice-gateway.ts';
import { OpusSamples } from './opus-samples.ts';
import type { Recognition } from './recognition.ts';
import { SpeechServerError } from './speech-server.ts';
import type { RecognitionRequest } from './speech-service.ts';

interface Options {
  recognise: (listeners: Pick<RecognitionRequest, 'onText' | 'onFailed'>) => Recognition;
  isBusy: () => boolean;
  send: (message: AsrServiceMessage) => void;
  /** Called with the last message. */
  onEnded: (message: AsrServiceMessage) => void;
}

class TaskError extends Error {
  readonly code: ServiceErrorCode;

  constructor(code: ServiceErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

/** Recognises the speech of one task, whose messages it takes one after the other. */
export class VoiceTask {
  /** How many messages of the client have arrived. */
  received = 0;
  readonly #options: Options;
  readonly #transactionId = randomUUID();
  readonly #recognition: Recognition;
  #opus: OpusSamples | undefined;
  #isOpen = false;
  #isEnded = false;
  #nextSequence = 0;
  #sentPassages = 0;
  #work = Promise.resolve();

  constructor(options: Options) {
    this.#options = options;
    this.#recognition = options.recognise({
      onText: () => this.#reportText(),
      onFailed: (error) => this.#fail(error),
    });
  }

  take(message: TaskMessage): void {
    this.received += 1;
    this.#work = this.#work
      .then(() => {
        if (this.#isEnded) return undefined;
        return 'text' in message ? this.#follow(message.text) : this.#hear(message.frame);
      })
      .catch((error: unknown) => this.#fail(error));
  }

  end(): void {
    this.#isEnded = true;
    this.#recognition.cancel();
    this.#opus?.free();
    this.#opus = undefined;
  }

  async #follow(text: string): Promise<void> {
    const message = taskClientMessageSchema.safeParse(parseJson(text)).data;
    if (message?.type === 'open' && !this.#isOpen) this.#open(message.payload);
    else if (message?.type === 'commit' && this.#isOpen) await this.#commit(message);
    else throw new TaskError('REQUEST_INVALID', 'The message is invalid');
  }

  #open({ audio }: OpeningPayload): void {
    if (this.#options.isBusy()) throw new TaskError('BUSY', 'Too many tasks are open');
    if (audio.sampleRate !== 16_000)
      throw new TaskError('REQUEST_INVALID', 'The sample rate is not supported');
    if (audio.codec === 'opus') this.#opus = new OpusSamples(audio.profileId);
    this.#isOpen = true;
    this.#send('pre_ack', {});
  }

  async #hear(text: string): Promise<void> {
    const { transactionId, sequence, audio } = readFrame(Buffer.from(text, 'base64'));
    if (transactionId !== this.#transactionId || sequence !== this.#nextSequence)
      throw new TaskError('REQUEST_INVALID', 'The audio is out of order');
    this.#nextSequence += 1;
    const samples = this.#opus
      ? await this.#opus.decode(audio)
      : new Int16Array(Uint8Array.from(audio).buffer);
    if (!this.#isEnded) this.#recognition.write(samples);
  }

  async #commit({
    transactionId,
    payload: { lastSequence },
  }: Extract<TaskClientMessage, { type: 'commit' }>): Promise<void> {
    if (transactionId !== this.#transactionId || lastSequence !== this.#nextSequence - 1)
      throw new TaskError('COMMIT_REJECTED', 'Not all audio has arrived');
    this.#send('commit_ack', {});
    const finalText = await this.#recognition.finish();
    const payload: CompletedPayload = {
      lastSequence,
      finalText,
      finalTextSource: 'asr',
      tidyStatus: 'not_requested',
    };
    this.#conclude({ version: 1, type: 'completed', transactionId, payload });
  }

  /** Sends the passages that are new. */
  #reportText(): void {
    const { passages } = this.#recognition;
    const sentences = passages
      .map(({ text }, index) => ({ index, text, isFinal: true }))
      .slice(this.#sentPassages);
    this.#sentPassages = passages.length;
    this.#send('result', { sentences });
  }

  #send(type: 'pre_ack' | 'commit_ack' | 'result', payload: Record<string, unknown>): void {
    const transactionId = this.#transactionId;
    if (!this.#isEnded) this.#options.send({ version: 1, type, transactionId, payload });
  }

  #fail(error: unknown): void {
    if (this.#isEnded) return;
    const isKnown = error instanceof TaskError || error instanceof SpeechServerError;
    const code = isKnown ? error.code : 'AUDIO_INVALID';
    const payload = { code, message: errorMessage(error), fatal: true, retryable: false };
    const transactionId = this.#transactionId;
    this.#conclude({ version: 1, type: 'error', transactionId, payload });
  }

  #conclude(message: AsrServiceMessage): void {
    if (this.#isEnded) return;
    this.end();
    this.#options.onEnded(message);
  }
}

function readFrame(bytes: Uint8Array): {
  transactionId: string;
  sequence: number;
  audio: Uint8Array;
} {
  const reader = protobuf.Reader.create(bytes);
  const [idTag, transactionId] = [reader.uint32(), reader.string()];
  const [audioTag, numbered] = [reader.uint32(), reader.bytes()];
  const isSized = numbered.length > 4 && numbered.length <= 4 + MAX_AUDIO_PAYLOAD_BYTES;
  if (idTag !== 0x0a || audioTag !== 0x12 || !isSized || reader.pos < reader.len)
    throw new TaskError('REQUEST_INVALID', 'The audio frame is invalid');
  const sequence = Buffer.from(numbered).readUInt32BE();
  return { transactionId, sequence, audio: numbered.subarray(4) };
}
