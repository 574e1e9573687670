import { setImmediate } from 'node:timers/promises';
import { getChatIdentityScope, assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { NotificationRequest } from '#main/lib/desktop/notifications/activation-uri.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { AgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { Translator } from '#shared/locale/translate.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export interface TaskActivation {
  chatId: string;
  subChatId: string;
  scope: LocalIdentityScope;
}

interface NotifiedTask {
  chatId: string;
  name: string | null;
}

interface Deps {
  turnEvents: {
    subscribe: (
      listener: (subChatId: string, event: AgentTurnEvent) => void,
      options: { userMessages: boolean },
    ) => Dispose;
  };
  interactions: {
    onChanged: (
      listener: (change: {
        subChatId: string;
        pendingInteractions: readonly { answeredBy?: unknown }[];
      }) => void,
    ) => Dispose;
  };
  isRunning: (subChatId: string) => boolean;
  /** Returns the task of a conversation, or undefined if the user does not see it in the task list. */
  findTask: (subChatId: string) => NotifiedTask | undefined;
  isEnabled: () => boolean;
  isViewed: (scope: LocalIdentityScope, target: { chatId: string; subChatId: string }) => boolean;
  show: (request: NotificationRequest, activation: TaskActivation) => void;
  t: Translator;
  log: CategoryLogger;
}

type Reason = 'finished' | 'failed' | 'waiting';

/** Notifies the user when a task that is not in view has ended or needs an answer. */
export class TaskNotifier {
  readonly #deps: Deps;
  readonly #waiting = new Set<string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  start(): Dispose {
    const { turnEvents, interactions } = this.#deps;
    const disposals = [
      turnEvents.subscribe(
        (subChatId, { type }) => {
          // A turn that the user has stopped is no news.
          if (type === 'turn.completed') this.#notifySoon(subChatId, 'finished');
          else if (type === 'turn.failed') this.#notifySoon(subChatId, 'failed');
        },
        { userMessages: false },
      ),
      interactions.onChanged(({ subChatId, pendingInteractions }) => {
        // Others are answered where the turn came from, such as a chat platform.
        const isWaiting = pendingInteractions.some(({ answeredBy }) => answeredBy === undefined);
        const wasWaiting = this.#waiting.has(subChatId);
        if (isWaiting) this.#waiting.add(subChatId);
        else this.#waiting.delete(subChatId);
        if (isWaiting && !wasWaiting) this.#notifySoon(subChatId, 'waiting');
      }),
    ];
    return () => disposeAll(disposals);
  }

  #notifySoon(subChatId: string, reason: Reason): void {
    const scope = getChatIdentityScope();
    if (!scope) return;
    this.#notify(subChatId, reason, scope).catch((error: unknown) => {
      this.#deps.log.warn('Failed to notify of a task', { subChatId, error: errorMessage(error) });
    });
  }

  async #notify(subChatId: string, reason: Reason, scope: LocalIdentityScope): Promise<void> {
    const { isRunning, findTask, isEnabled, isViewed, show, t } = this.#deps;
    // By then the next queued message has started, or a rule has answered the question.
    await setImmediate();
    const isOver = reason === 'waiting' ? !this.#waiting.has(subChatId) : isRunning(subChatId);
    if (isOver || !isEnabled()) return;
    assertLocalIdentityScope(scope);
    const task = findTask(subChatId);
    if (!task) return;
    const { chatId, name } = task;
    if (isViewed(scope, { chatId, subChatId })) return;
    const title = name || t('sidebar.untitled');
    const body = t(`notification.${reason}`);
    show({ title, body, silent: false, chatId, subChatId }, { chatId, subChatId, scope });
  }
}
