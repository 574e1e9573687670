import { joinPassages } from '#shared/voice/recognition-socket.ts';
import { SpeechServerError } from './speech-server.ts';
import { SpeechCutter, type SpeechPiece } from './speech-cutter.ts';

interface Passage {
  /** Counts samples from the start of the speech. */
  start: number;
  text: string;
}

interface Options {
  /** Called for one piece at a time. Waits before it reports that the server is unreachable. */
  transcribe: (samples: Int16Array, signal: AbortSignal) => Promise<string>;
  /** Called after each piece. */
  onPassage?: (passage: Passage) => void;
  /** Called once. The speech that follows is ignored. */
  onFailed?: (error: unknown) => void;
}

/** Recognises a stream of 16 kHz samples piece by piece, while it is still being spoken. */
export class Recognition {
  readonly passages: Passage[] = [];
  readonly #options: Options;
  readonly #cutter = new SpeechCutter();
  readonly #cancelling = new AbortController();
  readonly #waiting: SpeechPiece[] = [];
  #isFinishing = false;
  #work: Promise<void> = Promise.resolve();

  constructor(options: Options) {
    this.#options = options;
  }

  /** The speech before this sample has been recognised, or there was none. */
  get settled(): number {
    return this.#waiting[0]?.start ?? this.#cutter.position;
  }

  get isBusy(): boolean {
    return this.#waiting.length > 0;
  }

  get text(): string {
    return joinPassages(this.passages.map(({ text }) => text));
  }

  write(samples: Int16Array): void {
    for (const piece of this.#cutter.push(samples)) this.#add(piece);
  }

  /** Returns the whole text. Throws if a piece could not be recognised. */
  async finish(): Promise<string> {
    this.#isFinishing = true;
    const piece = this.#cutter.finish();
    if (piece) this.#add(piece);
    await this.#work;
    return this.text;
  }

  cancel(): void {
    this.#cancelling.abort();
  }

  #add(piece: SpeechPiece): void {
    const { onPassage, onFailed } = this.#options;
    const { signal } = this.#cancelling;
    this.#waiting.push(piece);
    const previous = this.#work;
    this.#work = (async () => {
      await previous;
      signal.throwIfAborted();
      try {
        const text = await this.#transcribe(piece.samples, signal);
        signal.throwIfAborted();
        this.#waiting.shift();
        const passage = { start: piece.start, text };
        this.passages.push(passage);
        onPassage?.(passage);
      } catch (error) {
        if (!signal.aborted) onFailed?.(error);
        throw error;
      }
    })();
    // `finish` reports it.
    this.#work.catch(() => {});
  }

  /** Waits for an unreachable server as long as the user speaks, who would not notice that nobody listens any more. */
  async #transcribe(samples: Int16Array, signal: AbortSignal): Promise<string> {
    for (;;) {
      try {
        return await this.#options.transcribe(samples, signal);
      } catch (error) {
        const isUnreachable =
          error instanceof SpeechServerError && error.code === 'SPEECH_SERVER_UNREACHABLE';
        if (this.#isFinishing || !isUnreachable) throw error;
      }
    }
  }
}
