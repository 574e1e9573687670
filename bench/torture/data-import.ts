import { HalvoData } from '#main/lib/data-import/test/halvo-data.ts';
import { delay } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import type { Actor, ActorDeps } from './actor.ts';
import { findFaults } from './ledger.ts';
import type { StoredData } from './stored-data.ts';

const source = 'halvo';
const sessionsAtOnce = 40;
const messagesPerSession = 20;
const mostSessions = 400;

/** Works with another program too, and keeps bringing its conversations along. */
export class DataImport implements Actor {
  readonly #deps: ActorDeps;
  #halvo: HalvoData | undefined;
  /** The first message of each conversation in the other program. */
  readonly #written: string[] = [];
  /** How many of them were here when the application was last asked. */
  #importedCount = 0;

  constructor(deps: ActorDeps) {
    this.#deps = deps;
  }

  async begin(): Promise<void> {
    this.#halvo = new HalvoData(this.#deps.device.home);
    this.#converse();
    await this.#bringAlong();
  }

  async use(signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      const isComplete = await this.#bringAlong();
      if (isComplete && this.#written.length < mostSessions) this.#converse();
      else await delay(this.#deps.random.between(100, 1000));
    }
  }

  isDone = (): Promise<boolean> => this.#bringAlong();

  check({ requests }: StoredData): void {
    const found = requests.filter((text) => /^Halvo, question \d+$/.test(text));
    const present = new Set(found);
    const expected = this.#written.filter(
      (text, index) => index < this.#importedCount || present.has(text),
    );
    const faults = findFaults(expected, found);
    if (faults.length > 0) throw new Error(`Imported conversations: ${faults.join(', ')}`);
  }

  describe(): string {
    return `${this.#importedCount} imported conversations`;
  }

  async dispose(): Promise<void> {
    this.#halvo?.close();
  }

  /** Returns whether everything is here already. Otherwise an import is running afterwards. */
  async #bringAlong(): Promise<boolean> {
    const { migration } = this.#deps.device.rpc;
    const count = this.#written.length;
    const { newCounts, failures } = await migration.getPreview.query({ source });
    if (newCounts.tasks === 0 && failures.length === 0) {
      this.#importedCount = count;
      return true;
    }
    const tasks = { mode: 'time', range: 'all' } as const;
    const starting = migration.startDataImport.mutate({ source, tasks, resources: [] });
    await starting.catch((error: unknown) => {
      if (errorMessage(error) !== 'IMPORT_ALREADY_RUNNING') throw error;
    });
    return false;
  }

  #converse(): void {
    const halvo = this.#halvo!;
    const firstNumber = this.#written.length + 1;
    const questions = Array.from(
      { length: sessionsAtOnce },
      (_, index) => `Halvo, question ${firstNumber + index}`,
    );
    halvo.transaction(() => {
      for (const question of questions) {
        const answers = Array.from({ length: messagesPerSession }, (_, index) => `Word ${index}`);
        halvo.addSession({ id: question.replace(/\D+/, 'session-') }, [question, ...answers]);
      }
    });
    // A full disk takes back all of them.
    this.#written.push(...questions);
  }
}
