import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { type CommandLine, findCreationHook, findJsonObject } from './created-pages.ts';

/** The task in which the command has run. */
export interface CommandOwner {
  /** Tells the tasks apart. */
  key: string;
  /** Shows the page beside the task. */
  openPage: (url: string) => Promise<void>;
}

const maxTrackedJobs = 20;
const maxQueueAgeMs = 30_000;
const maxJobAgeMs = 60_000;

/** Shows the user what a command of the agent has just created. */
export class CommandHookRuntime {
  readonly #log: CategoryLogger;
  readonly #queue = new KeyedMutex();
  #trackedJobs = 0;

  constructor(log: CategoryLogger) {
    this.#log = log;
  }

  /** Must be called once for each command that has succeeded. Never throws, because the command is done. */
  async handle(owner: CommandOwner, line: CommandLine, readOutput: () => string): Promise<void> {
    const hook = findCreationHook(line);
    if (!hook) return;
    const fields = { hook: hook.id };
    if (this.#trackedJobs >= maxTrackedJobs) {
      this.#log.warn('Too many pages are waiting to be opened', fields);
      return;
    }
    this.#trackedJobs++;
    const queuedAt = Date.now();
    try {
      const url = hook.readPage(findJsonObject(readOutput()));
      await this.#queue.run(owner.key, async () => {
        if (Date.now() - queuedAt >= maxQueueAgeMs) throw new Error('The page has waited too long');
        await withDeadline(maxJobAgeMs, () => owner.openPage(url), { what: 'Opening a page' });
      });
    } catch (error) {
      this.#log.warn('Failed to open what a command has created', {
        ...fields,
        error: errorMessage(error),
      });
    } finally {
      this.#trackedJobs--;
    }
  }
}
