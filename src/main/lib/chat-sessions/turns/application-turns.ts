import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { conversationLogger, shortId } from '#shared/bound-logger.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { TurnExecutionOptions } from './execution-options.ts';
import type { SubmittedTurnInput } from './accept-turn-input.ts';
import type { ChatSessionService } from './chat-session-service.ts';
import type { RunningTurns } from './running-turns.ts';
import type { TurnDispatcher } from './turn-dispatcher.ts';
import type { VolatileAgentTurns } from './volatile-agent-turns.ts';

interface Deps {
  sessions: Pick<ChatSessionService, 'acceptTurnInput'>;
  turns: Pick<RunningTurns, 'isFree' | 'isCleaningUp'>;
  dispatcher: Pick<TurnDispatcher, 'runSubChatSerial' | 'hasRunnableInput' | 'executeNow'>;
  volatileAgentTurns: VolatileAgentTurns;
  log: CategoryLogger;
}

/** Starts the turns that applications own. Those that have to wait are kept in memory only. */
export class ApplicationTurns {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  submitOrQueueVolatile(
    input: SubmittedTurnInput,
    { source, ...options }: TurnExecutionOptions & { source?: string } = {},
  ): { queued: boolean; queueItemId?: string } {
    const { sessions, turns, dispatcher, volatileAgentTurns, log } = this.#deps;
    businessAdmission.assertTaskExecutionAvailable();
    if (turns.isCleaningUp) throw new Error('Chat session runtime is shutting down');
    const params = sessions.acceptTurnInput(input, source);
    const { subChatId } = params;
    const mustWait =
      dispatcher.hasRunnableInput(subChatId) || volatileAgentTurns.hasPending(subChatId);
    if (!mustWait && dispatcher.executeNow(params, options)) return { queued: false };
    const { id } = volatileAgentTurns.enqueue(params, options);
    conversationLogger(log, subChatId).info('UVT Agent turn queued in memory', {
      item: shortId(id),
    });
    return { queued: true, queueItemId: id };
  }

  /** Starts a waiting turn ahead of the others. Returns false if it is gone or the conversation is busy. */
  sendAppQueuedNow(subChatId: string, itemId: string): Promise<boolean> {
    const { turns, dispatcher, volatileAgentTurns } = this.#deps;
    return dispatcher.runSubChatSerial(subChatId, () => {
      businessAdmission.assertTaskExecutionAvailable();
      const item = turns.isFree(subChatId) && volatileAgentTurns.take(subChatId, itemId);
      return Boolean(item && dispatcher.executeNow(item.params, item.options));
    });
  }
}
