import type { LocalModelRuntime } from '#main/lib/agent-engines/local-inference/sessions/local-model-runtime.ts';
import type { LocalModelSessions } from '#main/lib/agent-engines/local-inference/sessions/local-model-sessions.ts';
import { isLocalInferenceModeKey } from '#main/lib/agent-engines/models/local-model.ts';
import type { SessionModelRouteService } from '#main/lib/agent-engines/session-routes/session-model-route-service.ts';
import { onConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { t } from '#main/lib/desktop/language.ts';
import { untilAborted } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { TurnScope } from '../turns/turn-extensions.ts';

interface Deps {
  sessions: Pick<LocalModelSessions, 'claimLocalModelSession' | 'trackLocalModelSessionExecution'>;
  runtime: Pick<LocalModelRuntime, 'waitForLocalModelSessionRuntime'>;
  routes: Pick<SessionModelRouteService, 'getSelectedModelKey' | 'resolveSessionRoute'>;
  /** Registers the product, if it is offered here. A turn may start before it is. */
  loadProduct: () => Promise<unknown>;
}

/** Gives the model on this device to the turns of the conversation that runs on it, once the server can answer. */
export function createLocalModelScope({ sessions, runtime, routes, loadProduct }: Deps): TurnScope {
  return async (turn) => {
    const { subChatId, signal } = turn;
    if (!sessions.claimLocalModelSession(subChatId)) {
      if (!isLocalInferenceModeKey(routes.getSelectedModelKey(subChatId))) return () => {};
      // The user has chosen the model since the last turn. That puts its route in force.
      await untilAborted(loadProduct(), signal);
      await untilAborted(routes.resolveSessionRoute(subChatId), signal);
      if (!sessions.claimLocalModelSession(subChatId)) return () => {};
    }
    const release = sessions.trackLocalModelSessionExecution(subChatId, () =>
      turn.stop({ taskStatus: 'interrupted', error: t('localModel.failure.ended') }),
    );
    try {
      await untilAborted(loadProduct(), signal);
      await runtime.waitForLocalModelSessionRuntime(subChatId, signal);
      return release;
    } catch (error) {
      release();
      throw error;
    }
  };
}

interface ReleaseDeps extends Pick<Deps, 'loadProduct'> {
  sessions: Pick<LocalModelSessions, 'isHeldByChat' | 'settleLocalModelChatSessions'>;
}

/** Frees the model after chats were archived or deleted. Returns the conversations that still hold it. */
export async function releaseLocalModelOf(
  chatIds: readonly string[],
  { sessions, loadProduct }: ReleaseDeps,
): Promise<string[]> {
  const holders = chatIds.filter((chatId) => sessions.isHeldByChat(chatId));
  if (holders.length === 0) return [];
  // The session may be older than this run of the application.
  await loadProduct();
  const pending = holders.map((chatId) => sessions.settleLocalModelChatSessions(chatId));
  return (await Promise.all(pending)).flat();
}

/** Frees the model when the task that holds it is archived or moved to the trash. */
export function releaseOnRemoval(deps: ReleaseDeps, log: CategoryLogger): Dispose {
  return onConversationChanged(({ chatId, type }) => {
    if (type !== 'archived' && type !== 'deleted') return;
    // The change may be part of a transaction that has not ended yet.
    void Promise.resolve()
      .then(() => releaseLocalModelOf([chatId], deps))
      .catch((error: unknown) => {
        log.warn('Failed to free the local model', { chatId, error: errorMessage(error) });
      });
  });
}
