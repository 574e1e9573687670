import { randomUUID } from 'node:crypto';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { DICTATION_AUDIO } from '#shared/voice/dictation.ts';
import { delay } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import type { Actor, ActorDeps } from './actor.ts';
import { Ledger } from './ledger.ts';
import type { StoredData } from './stored-data.ts';

const mostEntries = 8;
const unheard = 'The speech server has not heard everything';
const { sampleRate } = DICTATION_AUDIO;
const secondOfSound = new Uint8Array(
  Int16Array.from({ length: sampleRate }, (_, index) => Math.sin(index / 10) * 10_000).buffer,
);

/** Dictates notes. A server on this machine writes down what it hears. */
export class Dictation implements Actor {
  readonly #deps: ActorDeps;
  readonly #notes = new Ledger();
  readonly #server = createServer((request, response) => {
    request.resume().on('end', () => response.end(JSON.stringify({ text: this.#spoken })));
  });
  /** The last notes, with the times at which they were written down. */
  #written: { text: string; at: number }[] = [];
  #spoken = 'Test';
  #count = 0;
  #last: Promise<void> = Promise.resolve();

  constructor(deps: ActorDeps) {
    this.#deps = deps;
  }

  async prepare(): Promise<void> {
    await new Promise<void>((resolve) => this.#server.listen(0, '127.0.0.1', resolve));
  }

  async begin(): Promise<void> {
    const { port } = this.#server.address() as AddressInfo;
    const url = `http://127.0.0.1:${port}/v1`;
    const { server, failure } = await this.#deps.device.rpc.voice.setServer.mutate({ url });
    if (!server) throw new Error(`The speech server was not accepted: ${failure}`);
  }

  async use(signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      // On a full disk the work goes on while that before it ends, but a person dictates one note at a time.
      this.#last = this.#last.catch(() => {}).then(() => this.#dictate());
      await this.#last;
      await delay(this.#deps.random.between(50, 1000));
    }
  }

  async isDone(): Promise<boolean> {
    return true;
  }

  check({ dictations }: StoredData): void {
    this.#notes.settle('Dictations', dictations.map(noteOf));
  }

  /** The user has the text then, but the history may lack it. */
  noteFullDisk(since: number): void {
    for (const { text, at } of this.#written) if (at >= since) this.#notes.doubt(text);
  }

  describe(): string {
    return `${this.#count} dictations`;
  }

  async dispose(): Promise<void> {
    this.#server.close();
    this.#server.closeAllConnections();
  }

  async #dictate(): Promise<void> {
    const { voice } = this.#deps.device.rpc;
    const history = await voice.listHistory.query();
    const oldest = history.at(-1);
    if (oldest && history.length >= mostEntries) {
      await this.#notes.replace([noteOf(oldest.finalText)], [], () =>
        voice.deleteHistoryItem.mutate({ id: oldest.id }),
      );
    }
    const sessionId = randomUUID();
    const text = `Note ${++this.#count}`;
    await voice.start.mutate({ sessionId, source: 'composer' });
    this.#spoken = text;
    const speaking = this.#notes.replace([], [text], async () => {
      await voice.sendAudio.mutate({ sessionId, samples: secondOfSound });
      const { isComplete } = await voice.finish.mutate({ sessionId });
      if (!isComplete) throw new Error(unheard);
      this.#written = [...this.#written, { text, at: Date.now() }].slice(-mostEntries);
    });
    await speaking.catch((error: unknown) => {
      if (errorMessage(error) !== unheard) throw error;
    });
  }
}

/** The server may be asked twice for the same sound, and repeats itself then. */
function noteOf(text: string): string {
  return /Note \d+/.exec(text)?.[0] ?? text;
}
