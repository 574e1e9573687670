import { readFileSync } from 'node:fs';
import { splitEntries } from '#main/lib/memory/store/entry-text.ts';
import { delay } from '#shared/async/abort.ts';
import type { Actor, ActorDeps } from './actor.ts';
import { Ledger } from './ledger.ts';
import type { StoredData } from './stored-data.ts';

const mostEntries = 8;

/** Edits what the agent remembers about the user. */
export class Memory implements Actor {
  readonly #deps: ActorDeps;
  readonly #entries = new Ledger();
  #written = 0;

  constructor(deps: ActorDeps) {
    this.#deps = deps;
  }

  begin = (): Promise<void> => this.#write();

  async use(signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      await this.#write();
      await delay(this.#deps.random.between(20, 1000));
    }
  }

  async isDone(): Promise<boolean> {
    return true;
  }

  check({ files }: StoredData): void {
    const found = files.filter((file) => file.endsWith('/USER.md'));
    this.#entries.settle(
      'Memory',
      found.flatMap((file) => splitEntries(readFileSync(file, 'utf8'))),
    );
  }

  describe(): string {
    return `${this.#written} memories`;
  }

  async #write(): Promise<void> {
    const { awareness } = this.#deps.device.rpc;
    const text = `The user has ${++this.#written} plants`;
    const [oldest = ''] = this.#entries.items;
    if (this.#entries.items.length < mostEntries) {
      await this.#entries.replace([], [text], () =>
        awareness.addEntry.mutate({ target: 'user', text }),
      );
    } else {
      await this.#entries.replace([oldest], [], () =>
        awareness.deleteEntry.mutate({ target: 'user', text: oldest }),
      );
    }
  }
}
