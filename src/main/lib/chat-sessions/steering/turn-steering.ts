import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { MainSessionRuntimes } from '#main/lib/agent-engines/main-session/main-session-runtimes.ts';
import type { SteeringOutcome } from '#main/lib/agent-engines/main-session/steering-commands.ts';
import { appendMessage } from '#main/lib/data/messages/message-writes.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { identityTransaction } from '#main/lib/data/ownership.ts';
import {
  markSteerAccepted,
  markSteerHandedOff,
  markSteerHandled,
  markSteerUnhandled,
  rejectSteer,
  steerQueuedInput,
} from '#main/lib/data/turn-inputs/steering.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { readSessionRecord } from '../executor/session-record.ts';
import type { ProfileHooks } from '../hooks/profile-hooks.ts';
import type { InteractionCoordinator } from '../interactions/interaction-coordinator.ts';
import { buildTurnMessage } from '../prompt/turn-message.ts';
import type { ChatSessionService } from '../turns/chat-session-service.ts';
import type { RunningTurn } from '../turns/running-turn.ts';

interface Parts {
  isEnabled: () => boolean;
  inputs: Pick<TurnInputRepository, 'getParams'>;
  sessions: Pick<ChatSessionService, 'getRunningTurn' | 'broadcastQueueState'>;
  interactions: Pick<InteractionCoordinator, 'snapshot'>;
  runtimes: Pick<MainSessionRuntimes, 'steerMainSessionTurn' | 'addMainSessionDirectories'>;
  checkPrompt: ProfileHooks['checkPrompt'];
  log: CategoryLogger;
}

/** Lets messages that wait join the turn that is running, instead of beginning one of their own. */
export class TurnSteering {
  readonly #parts: Parts;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /**
   * Offers the message to the running turn. False when it keeps waiting. It does so too when the turn ends
   * before the agent could read it, and then gets its own.
   */
  async steer(subChatId: string, inputId: string): Promise<boolean> {
    const { inputs, sessions, runtimes, checkPrompt } = this.#parts;
    const turn = sessions.getRunningTurn(subChatId);
    const params = inputs.getParams(inputId, subChatId);
    if (!turn || !params || !this.#isSteerable(turn, params)) return false;
    await runtimes.addMainSessionDirectories(subChatId, params.userSelectedDirectories ?? []);
    const { sessionId, cwd } = readSessionRecord(subChatId);
    const session = { sessionId: sessionId ?? '', cwd: cwd ?? '' };
    const message = await buildTurnMessage(params, session, {
      checkPrompt,
      signal: turn.signal,
    }).catch((error: unknown) => {
      const facts = { subChat: subChatId.slice(-8), error: errorMessage(error) };
      this.#parts.log.info('A message waits for its own turn, which will say why', facts);
    });
    if (!message) return false;

    const { hostTurnId } = turn;
    if (!steerQueuedInput(inputId, hostTurnId)) return false;
    const outcome = this.#createOutcome(turn, params);
    const isTaken = runtimes.steerMainSessionTurn(subChatId, hostTurnId, message, outcome);
    if (!isTaken)
      rejectSteer(inputId, 'assistant_not_ready', 'The turn takes no messages any more.');
    sessions.broadcastQueueState(subChatId);
    return isTaken;
  }

  #isSteerable(turn: RunningTurn, { subChatId, mode }: TurnInputParams): boolean {
    const { isEnabled, interactions } = this.#parts;
    // Whoever answers a question of the agent wants to see what comes of that first.
    const isWaitingForUser = interactions.snapshot(subChatId).length > 0;
    return isEnabled() && !turn.stopped && turn.mode === mode && !isWaitingForUser;
  }

  #createOutcome(turn: RunningTurn, params: TurnInputParams): SteeringOutcome {
    const { userMessageId: inputId } = params;
    return {
      onDispatched: () =>
        this.#settle(turn, () => {
          const message = storeSteeredMessage(turn, params);
          turn.onSteerBoundary?.(message);
        }),
      onHandled: () => this.#settle(turn, () => markSteerHandled(inputId)),
      onUnhandled: (code, message) =>
        this.#settle(turn, () => {
          // One of the two: it stands in the conversation already, or still in the queue.
          markSteerUnhandled(inputId, code, message);
          rejectSteer(inputId, code, message);
        }),
    };
  }

  #settle({ identityScope, subChatId }: RunningTurn, work: () => void): void {
    try {
      runWithChatIdentityScope(identityScope, () => {
        work();
        this.#parts.sessions.broadcastQueueState(subChatId);
      });
    } catch (error) {
      // Somebody has signed out. What became of the message is settled when they open the conversation.
      const facts = { subChat: subChatId.slice(-8), error: errorMessage(error) };
      this.#parts.log.warn('A steered message is left as it is', facts);
    }
  }
}

/** Moves the input from the queue into the conversation. */
function storeSteeredMessage(turn: RunningTurn, params: TurnInputParams): StoredMessage {
  const { chatId, subChatId } = turn;
  const { userMessageId: id, prompt, userMessageParts, userMessageMetadata } = params;
  return identityTransaction(() => {
    const message = appendMessage({
      chatId,
      subChatId,
      message: {
        id,
        role: 'user',
        parts: userMessageParts ?? [{ type: 'text', text: prompt, literal: true }],
        metadata: userMessageMetadata,
      },
    });
    markSteerAccepted(id, message.sequence);
    markSteerHandedOff(id);
    return message;
  });
}
