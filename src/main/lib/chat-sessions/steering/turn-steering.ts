import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { MainSessionRuntimes } from '#main/lib/agent-engines/main-session/main-session-runtimes.ts';
import type { SteeringOutcome } from '#main/lib/agent-engines/main-session/steering-commands.ts';
import { appendMessage } from '#main/lib/data/messages/message-writes.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { identityTransaction } from '#main/lib/data/ownership.ts';
import { getTurnInputSteeringBlockReason } from '#main/lib/data/turn-inputs/steering-admission.ts';
import {
  markQueuedReason,
  markSteerAccepted,
  markSteerHandedOff,
  markSteerHandled,
  markSteerUnhandled,
  rejectSteer,
  steerQueuedInput,
} from '#main/lib/data/turn-inputs/steering.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { toUserMessage } from '#main/lib/data/turn-inputs/user-message.ts';
import type { PromptMessage } from '#platform/agent-sdk/options.ts';
import type { FollowUpMode } from '#shared/chat-session/turn-queue.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { readSessionRecord } from '../executor/session-record.ts';
import { approveMessage } from '#main/lib/permissions/hooks/approve-message.ts';
import type { ClientApprovals } from '#main/lib/permissions/hooks/client-approvals.ts';
import type { ProfileHooks } from '#main/lib/permissions/hooks/profile-hooks.ts';
import type { DefaultRuntimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import type { ManagedUploads } from '../prompt/managed-image.ts';
import { buildTurnMessage } from '../prompt/turn-message.ts';
import { resolveSteerSkillMentionText } from './skill-mentions.ts';
import type { ChatSessionService } from '../turns/chat-session-service.ts';
import type { RunningTurn } from '../turns/running-turn.ts';

interface Deps {
  isEnabled: () => boolean;
  inputs: Pick<TurnInputRepository, 'getParams' | 'getSnapshot'>;
  sessions: Pick<ChatSessionService, 'getRunningTurn' | 'broadcastQueueState' | 'runSubChatSerial'>;
  interactions: Pick<DefaultRuntimeInteractionCoordinator, 'snapshot'>;
  runtimes: Pick<
    MainSessionRuntimes,
    'steerMainSessionTurn' | 'addMainSessionDirectories' | 'getMainSessionSkillNames'
  >;
  approvePrompt: ClientApprovals['approvePrompt'];
  checkPrompt: ProfileHooks['checkPrompt'];
  workspaces: ManagedUploads;
  log: CategoryLogger;
}

interface PreparedSteer {
  /** As they may be sent. */
  params: TurnInputParams;
  message: PromptMessage;
}

/** Lets messages that wait join the turn that is running, instead of beginning one of their own. */
export class TurnSteering {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** What happens to the messages of a conversation that wants it so. */
  resolveFollowUpMode(wanted: FollowUpMode): FollowUpMode {
    return this.#deps.isEnabled() ? wanted : 'queue';
  }

  /**
   * Offers the message to the running turn. False when it keeps waiting. It does so too when the turn ends
   * before the agent could read it, and then gets its own.
   */
  async steer(subChatId: string, inputId: string): Promise<boolean> {
    const { inputs, sessions, runtimes } = this.#deps;
    const turn = sessions.getRunningTurn(subChatId);
    const params = inputs.getParams(inputId, subChatId);
    if (!turn || !params || !this.#isSteerable(turn, params)) return false;
    if (!turn.steerReady) {
      void this.#steerWhenReady(turn, inputId);
      return false;
    }
    const loadedSkillNames = runtimes.getMainSessionSkillNames(subChatId);
    const skills = resolveSteerSkillMentionText(params.userMessageParts ?? [], loadedSkillNames);
    if (!skills.accepted) {
      markQueuedReason(inputId, skills.code, skills.message);
      sessions.broadcastQueueState(subChatId);
      return false;
    }
    const prepared = await this.#prepareSteerMessage(turn, params);
    if (!prepared || !steerQueuedInput(inputId, turn.hostTurnId)) return false;
    const isTaken = this.#handoffSteerMessage(turn, prepared);
    sessions.broadcastQueueState(subChatId);
    return isTaken;
  }

  /** For messages that come before the agent of the turn has begun to listen. */
  async #steerWhenReady(turn: RunningTurn, inputId: string): Promise<void> {
    const { sessions, log } = this.#deps;
    const { subChatId } = turn;
    try {
      await turn.whenSteerReady;
      await sessions.runSubChatSerial(subChatId, () => this.steer(subChatId, inputId));
    } catch (error) {
      const facts = { subChat: subChatId.slice(-8), error: errorMessage(error) };
      log.info('A message does not join the turn after all', facts);
    }
  }

  async #prepareSteerMessage(
    turn: RunningTurn,
    input: TurnInputParams,
  ): Promise<PreparedSteer | undefined> {
    const { runtimes, approvePrompt, checkPrompt, workspaces, log } = this.#deps;
    const { subChatId, userMessageId, userSelectedDirectories = [] } = input;
    try {
      const params = await approveMessage(userMessageId, input, approvePrompt);
      await runtimes.addMainSessionDirectories(subChatId, userSelectedDirectories);
      const { sessionId, cwd } = readSessionRecord(subChatId);
      const session = { sessionId: sessionId ?? '', cwd: cwd ?? '' };
      const means = { checkPrompt, workspaces, signal: turn.signal };
      return { params, message: await buildTurnMessage(params, session, means) };
    } catch (error) {
      const facts = { subChat: subChatId.slice(-8), error: errorMessage(error) };
      log.info('A message waits for its own turn, which will say why', facts);
      return undefined;
    }
  }

  #handoffSteerMessage(turn: RunningTurn, { params, message }: PreparedSteer): boolean {
    const { subChatId, userMessageId } = params;
    const outcome = this.#createOutcome(turn, params);
    const { runtimes } = this.#deps;
    if (runtimes.steerMainSessionTurn(subChatId, turn.hostTurnId, message, outcome)) return true;
    rejectSteer(userMessageId, 'assistant_not_ready', 'The turn takes no messages any more.');
    return false;
  }

  #isSteerable(turn: RunningTurn, { subChatId, userMessageId, mode }: TurnInputParams): boolean {
    const { isEnabled, inputs, interactions } = this.#deps;
    const { items } = inputs.getSnapshot(subChatId);
    const input = items.find(({ id }) => id === userMessageId);
    if (!input || input.editing) return false;
    const blockReason = getTurnInputSteeringBlockReason({
      ...input,
      featureEnabled: isEnabled(),
      intent: 'steer',
      runtimeReady: !turn.stopped && turn.mode === mode,
      hasPendingInteraction: interactions.snapshot(subChatId).length > 0,
    });
    return blockReason === undefined;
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
        this.#deps.sessions.broadcastQueueState(subChatId);
      });
    } catch (error) {
      // Somebody has signed out. What became of the message is settled when they open the conversation.
      const facts = { subChat: subChatId.slice(-8), error: errorMessage(error) };
      this.#deps.log.warn('A steered message is left as it is', facts);
    }
  }
}

/** Moves the input from the queue into the conversation. */
function storeSteeredMessage(turn: RunningTurn, params: TurnInputParams): StoredMessage {
  const { chatId, subChatId } = turn;
  return identityTransaction(() => {
    const message = appendMessage({ chatId, subChatId, message: toUserMessage(params) });
    markSteerAccepted(message.id, message.sequence);
    markSteerHandedOff(message.id);
    return message;
  });
}
