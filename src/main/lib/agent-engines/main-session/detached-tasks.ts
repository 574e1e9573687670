import type { BackgroundTasks } from '#platform/agent-sdk/tools/background-tasks.ts';
import type { TurnRequester } from '#shared/chat-session/turn-policy.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

interface DetachedRuntime {
  subChatId: string;
  identityScope: LocalIdentityScope;
  requester: TurnRequester;
  tasks: BackgroundTasks;
}

/**
 * Keeps the background commands of runtimes that another policy has replaced. They go on, and the next runtime of whoever
 * has started them takes them over: nobody else may read or end them.
 */
export class DetachedTasks {
  #runtimes: readonly DetachedRuntime[] = [];

  keep(runtime: DetachedRuntime): void {
    this.#runtimes = [...this.#runtimes, runtime];
  }

  take(subChatId: string, requester: TurnRequester): BackgroundTasks[] {
    return this.#remove((each) => each.subChatId === subChatId && each.requester === requester);
  }

  /** Stops the tasks of the runtimes that `isEnded` selects. */
  async stop(isEnded: (runtime: DetachedRuntime) => boolean): Promise<void> {
    await Promise.all(this.#remove(isEnded).map((tasks) => tasks.stopAll()));
  }

  #remove(isRemoved: (runtime: DetachedRuntime) => boolean): BackgroundTasks[] {
    const removed = this.#runtimes.filter((each) => isRemoved(each));
    this.#runtimes = this.#runtimes.filter((each) => !removed.includes(each));
    return removed.map(({ tasks }) => tasks);
  }
}
