import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { type CommandHook, type CommandLine, findJsonObject } from './created-pages.ts';
import { matchCommandHooks } from './hook-rules.ts';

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

/** What is known of a command that has ended. */
export interface EndedCommand {
  line: CommandLine;
  isFailed?: boolean;
  readOutput: () => string;
}

interface Deps {
  /** Returns the hooks in force. */
  getHooks: () => readonly CommandHook[];
  log: CategoryLogger;
}

/** Shows the user a page after a command of the agent, such as the document that it has created. */
export class CommandHookRuntime {
  readonly #deps: Deps;
  readonly #queue = new KeyedMutex();
  #trackedJobs = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Must be called once for each command. Never throws, because the command is done. */
  async handle(owner: CommandOwner, { line, isFailed, readOutput }: EndedCommand): Promise<void> {
    const phase = isFailed ? 'failed' : 'after';
    const hooks = matchCommandHooks(this.#deps.getHooks(), line, phase);
    await Promise.all(
      hooks.map((hook) =>
        this.#run(hook, owner, () => hook.readPage(findJsonObject(readOutput()), line)),
      ),
    );
  }

  async #run({ id }: CommandHook, owner: CommandOwner, readPage: () => string): Promise<void> {
    const { log } = this.#deps;
    const fields = { hook: id };
    if (this.#trackedJobs >= maxTrackedJobs) {
      log.warn('Too many pages are waiting to be opened', fields);
      return;
    }
    this.#trackedJobs++;
    const queuedAt = Date.now();
    try {
      const url = readPage();
      await this.#queue.run(owner.key, async () => {
        if (Date.now() - queuedAt >= maxQueueAgeMs) throw new Error('The page has waited too long');
        await withDeadline(maxJobAgeMs, () => owner.openPage(url), { what: 'Opening a page' });
      });
    } catch (error) {
      log.warn('Failed to open the page of a command', { ...fields, error: errorMessage(error) });
    } finally {
      this.#trackedJobs--;
    }
  }
}
