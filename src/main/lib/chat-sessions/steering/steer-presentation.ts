import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import { getSteerPresentationVersion } from '#main/lib/data/turn-inputs/steering.ts';
import { conversationLogger } from '#shared/bound-logger.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import type { RunningTurns } from '../turns/running-turns.ts';

interface Deps {
  turns: Pick<RunningTurns, 'isCleaningUp'>;
  windows: Pick<ChatWindowBroadcast, 'broadcastToAllWindows'>;
  log: CategoryLogger;
}

/** Tells the pages when the delivery state of steered messages has changed. */
export class SteerPresentation {
  readonly #deps: Deps;
  readonly #publishedSteerVersions = new Map<string, number>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Broadcasts on the next microtask, so that several changes in one tick are sent once. */
  scheduleSteerPresentation(subChatId: string): void {
    const scope = requireChatIdentityScope();
    queueMicrotask(() => {
      if (this.#deps.turns.isCleaningUp) return;
      try {
        const key = `${scope.activationId}:${subChatId}`;
        runWithChatIdentityScope(scope, () => this.#publish(subChatId, key));
      } catch (error) {
        const log = conversationLogger(this.#deps.log, subChatId);
        log.warn('Steering presentation refresh failed', { error: errorMessage(error) });
      }
    });
  }

  #publish(subChatId: string, key: string): void {
    const version = getSteerPresentationVersion(subChatId);
    if (version === (this.#publishedSteerVersions.get(key) ?? 0)) return;
    const { messages } = readRecentMessages({ subChatId, limit: 80, contentOf: [] });
    const deliveries = messages.flatMap(({ id, metadata }) =>
      isRecord(metadata.delivery) ? { messageId: id, delivery: metadata.delivery } : [],
    );
    const page = { subChatId, version, deliveries };
    this.#deps.windows.broadcastToAllWindows('chat:steer-presentation', page);
    this.#publishedSteerVersions.set(key, version);
  }
}
