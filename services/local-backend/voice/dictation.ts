import type { WebSocket } from 'ws';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import {
  dictationClientMessageSchema,
  type DictationClientMessage,
  type DictationServiceMessage,
} from '#shared/voice/recognition-socket.ts';
import { Recognition } from './recognition.ts';
import { SpeechServerError } from './speech-server.ts';

interface Options {
  transcribe: (
    samples: Int16Array,
    hotwords: readonly string[],
    signal: AbortSignal,
  ) => Promise<string>;
  /** How long the speech of a broken connection is kept. */
  keepMs: number;
  onEnded: () => void;
}

const sampleBytes = 2;
const normalClosure = 1000;
const protocolError = 1002;
/** The client forgets settled speech, so it need not know at once. */
const settledStepBytes = 64_000;

/** Serves one dictation over any number of connections, one after the other. */
export class Dictation {
  readonly #options: Options;
  readonly #recognition: Recognition;
  #socket: WebSocket | undefined;
  #hotwords: readonly string[] = [];
  /** The position of the first sample, after the client had to begin again. */
  #origin = 0;
  #received: number | null = null;
  #reportedSettled = 0;
  #end: DictationServiceMessage | undefined;
  #isFinishing = false;
  #expiry: NodeJS.Timeout | undefined;

  constructor(options: Options) {
    this.#options = options;
    this.#recognition = new Recognition({
      transcribe: (samples, signal) => options.transcribe(samples, this.#hotwords, signal),
      onPassage: ({ start, text }) => {
        this.#send(this.#toResult(start, text));
        this.#reportSettled(0);
      },
      onFailed: (error) => this.#fail(error),
    });
  }

  /** Continues over this socket. An earlier one is dead, even if nobody has noticed yet. */
  attach(socket: WebSocket): void {
    clearTimeout(this.#expiry);
    this.#socket?.terminate();
    this.#socket = socket;
    socket.on('message', (data: Buffer, isBinary) => {
      if (this.#socket === socket) this.#receive(data, isBinary);
    });
    socket.on('close', (code) => {
      if (this.#socket !== socket) return;
      this.#socket = undefined;
      if (code === normalClosure) this.end();
      else this.#expiry = setTimeout(() => this.end(), this.#options.keepMs).unref();
    });
    this.#send({ type: 'session', position: this.#received });
    for (const { start, text } of this.#recognition.passages)
      this.#send(this.#toResult(start, text));
    if (this.#end) this.#send(this.#end);
  }

  end(): void {
    clearTimeout(this.#expiry);
    this.#recognition.cancel();
    this.#socket?.terminate();
    this.#options.onEnded();
  }

  #receive(data: Buffer, isBinary: boolean): void {
    if (isBinary) return this.#hear(data);
    const { data: message } = dictationClientMessageSchema.safeParse(parseJson(data.toString()));
    if (message) this.#follow(message);
    else this.#socket?.close(protocolError);
  }

  #hear(data: Buffer): void {
    if (data.length % sampleBytes > 0) return this.#socket?.close(protocolError);
    this.#received = (this.#received ?? this.#origin) + data.length;
    if (this.#isFinishing) return;
    // The bytes may lie at an odd address, where no samples can be read.
    this.#recognition.write(new Int16Array(new Uint8Array(data).buffer));
    this.#reportSettled(settledStepBytes);
  }

  #follow(message: DictationClientMessage): void {
    if (message.type === 'resume') {
      if (this.#received === null) this.#origin = this.#received = message.position;
    } else if (message.type === 'hotwords') {
      this.#hotwords = message.hotwords;
    } else if (!this.#isFinishing) {
      this.#isFinishing = true;
      this.#recognition.finish().then(
        () => this.#conclude({ type: 'done' }),
        // The failure was reported when it happened.
        () => {},
      );
    }
  }

  #fail(error: unknown): void {
    const code = error instanceof SpeechServerError ? error.code : 'SPEECH_SERVER_FAILED';
    this.#conclude({ type: 'error', code, message: errorMessage(error) });
  }

  #conclude(end: DictationServiceMessage): void {
    this.#end = end;
    this.#send(end);
  }

  #reportSettled(stepBytes: number): void {
    const position = this.#toPosition(this.#recognition.settled);
    if (position <= this.#reportedSettled + stepBytes) return;
    this.#reportedSettled = position;
    this.#send({ type: 'settled', position });
  }

  #toResult(start: number, text: string): DictationServiceMessage {
    const isFinal = this.#isFinishing && !this.#recognition.isBusy;
    return { type: 'result', from: this.#toPosition(start), text, isFinal };
  }

  #toPosition(sample: number): number {
    return this.#origin + sample * sampleBytes;
  }

  #send(message: DictationServiceMessage): void {
    if (this.#socket?.readyState === this.#socket?.OPEN)
      this.#socket?.send(JSON.stringify(message));
  }
}
