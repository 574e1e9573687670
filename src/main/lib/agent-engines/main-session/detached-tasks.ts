import type { BackgroundTasks } from '#platform/agent-sdk/tools/background-tasks.ts';
import type { TurnRequester } from '#shared/chat-session/turn-policy.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

/** A conversation, and who has asked for the agent's work there. */
export interface RequestedWork {
  subChatId: string;
  requester: TurnRequester;
}

interface DetachedRuntime extends RequestedWork {
  identityScope: LocalIdentityScope;
  tasks: BackgroundTasks;
}

/** After any other, the conversation goes on, and so do the commands that others have started there. */
const endingReasons = ['subchat-cleanup', 'sub-chat-deleted', 'identity-switch', 'shutdown'];

/**
 * Keeps the background commands of runtimes that another policy has replaced. They go on, and the next runtime of whoever
 * has started them takes them over: nobody else may read or end them.
 */
export class DetachedTasks {
  #runtimes: readonly DetachedRuntime[] = [];

  keep(runtime: DetachedRuntime): void {
    this.#runtimes = [...this.#runtimes, runtime];
  }

  list(): readonly DetachedRuntime[] {
    return this.#runtimes;
  }

  take(subChatId: string, requester: TurnRequester): BackgroundTasks[] {
    const starter = starterOf(requester);
    return this.#remove(
      (each) => each.subChatId === subChatId && starterOf(each.requester) === starter,
    );
  }

  /** Stops the conversation's tasks if it is closed for a reason that ends it. */
  async endConversation(subChatId: string, reason: string): Promise<void> {
    if (endingReasons.includes(reason)) await this.stop((each) => each.subChatId === subChatId);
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

/** The owner goes on where a schedule has stopped. */
function starterOf(requester: TurnRequester): TurnRequester {
  return requester === 'schedule' ? 'owner' : requester;
}
