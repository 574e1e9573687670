import { isDeepStrictEqual } from 'node:util';
import { runWithChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { SteeringOutcome } from '#main/lib/agent-engines/main-session/steering-commands.ts';
import { identityTransaction } from '#main/lib/data/ownership.ts';
import { getTurnInputSteeringBlockReason } from '#main/lib/data/turn-inputs/steering-admission.ts';
import {
  markQueuedReason,
  markSteerAccepted,
  markSteerHandedOff,
  markSteerHandled,
  markSteerUnhandled,
  rejectSteer,
} from '#main/lib/data/turn-inputs/steering.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { type BoundLogger, conversationLogger } from '#shared/bound-logger.ts';
import type { FollowUpMode } from '#shared/chat-session/turn-queue.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { SdkUserMessage } from '#shared/model-api/sdk-messages.ts';
import type { Contributions } from '../contributions.ts';
import type { MentionHook } from '../environment/turn-prepare.ts';
import type { EngineSteering } from '../turns/turn-engine.ts';
import { approveMessage } from '#main/lib/permissions/hooks/approve-message.ts';
import type { ClientApprovals } from '#main/lib/permissions/hooks/client-approvals.ts';
import type { ProfileHooks } from '#main/lib/permissions/hooks/profile-hooks.ts';
import type { ManagedUploads } from '../prompt/managed-image.ts';
import { buildTurnMessage } from '../prompt/turn-message.ts';
import { resolveTurnSkillMentions } from '../skill-mentions/turn-skill-mentions.ts';
import { resolveSteerSkillMentionText } from './skill-mentions.ts';
import type { SteerPresentation } from './steer-presentation.ts';
import { storeUserMessage } from '../turns/store-user-message.ts';
import type { RunningTurns } from '../turns/running-turns.ts';
import type { TurnDispatcher } from '../turns/turn-dispatcher.ts';
import { requesterOf } from '../turns/turn-policies.ts';
import type { RunningTurn } from '../turns/running-turn.ts';

interface Deps {
  isEnabled: () => boolean;
  inputs: Pick<TurnInputRepository, 'getParams' | 'getSnapshot' | 'steerUnlessEdited'>;
  turns: Pick<RunningTurns, 'get' | 'waitForInputReady'>;
  dispatcher: Pick<TurnDispatcher, 'broadcastQueueState' | 'runSubChatSerial'>;
  mentionHooks: Pick<Contributions<MentionHook>, 'all'>;
  presentation: Pick<SteerPresentation, 'scheduleSteerPresentation'>;
  interactions: { snapshot(subChatId: string): readonly unknown[] };
  approvePrompt: ClientApprovals['approvePrompt'];
  checkPrompt: ProfileHooks['checkPrompt'];
  workspaces: ManagedUploads;
  log: CategoryLogger;
}

interface PreparedSteer {
  /** The input as the organisation approved it. */
  params: TurnInputParams;
  message: SdkUserMessage;
}

/** Lets queued messages join the running turn instead of waiting for a turn of their own. */
export class TurnSteering {
  readonly #deps: Deps;
  /** The messages that wait until the user has answered the turn's questions. */
  readonly #heldMessages = new WeakMap<RunningTurn, Set<string>>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the mode in effect, which is "queue" while steering is switched off. */
  resolveFollowUpMode(requested: FollowUpMode): FollowUpMode {
    return this.#deps.isEnabled() ? requested : 'queue';
  }

  /**
   * Offers the message to the running turn. Returns false if it keeps waiting. An accepted message returns to
   * the queue if the turn ends before the agent reads it.
   */
  async steer(subChatId: string, inputId: string): Promise<boolean> {
    const { inputs, turns, dispatcher } = this.#deps;
    const turn = turns.get(subChatId);
    const params = inputs.getParams(inputId, subChatId);
    if (!turn || !params) return false;
    if (!this.#isSteerable(turn, params)) {
      if (this.#deps.interactions.snapshot(subChatId).length > 0) this.#hold(turn, inputId);
      return false;
    }
    const { steering } = turn;
    if (!steering) {
      void this.#steerWhenReady(turn, inputId);
      return false;
    }
    // A forbidden mention fails again during the preparation, which keeps the message queued.
    const resolved = await resolveTurnSkillMentions(params, turn.policy).catch(() => params);
    const parts = resolved.userMessageParts ?? [];
    const skills = resolveSteerSkillMentionText(parts, {
      skillNames: steering.getSkillNames(),
      pluginFolderNames: steering.getPluginNames(),
    });
    if (!skills.accepted) {
      markQueuedReason(inputId, skills.code, skills.message);
      dispatcher.broadcastQueueState(subChatId);
      return false;
    }
    const prepared = await this.#prepareSteerMessage(turn, steering, params);
    // An edit that finished during the preparation has made `prepared` stale.
    if (!prepared || !isDeepStrictEqual(inputs.getParams(inputId), params)) return false;
    if (!inputs.steerUnlessEdited(inputId, turn.hostTurnId)) return false;
    const isAccepted = this.#handoffSteerMessage(turn, steering, prepared);
    dispatcher.broadcastQueueState(subChatId);
    return isAccepted;
  }

  /** Offers the messages that the user wrote while the turn waited for an answer or an approval, in their order. */
  async steerHeldMessages(subChatId: string): Promise<void> {
    const turn = this.#deps.turns.get(subChatId);
    if (!turn) return;
    const held = this.#heldMessages.get(turn) ?? [];
    this.#heldMessages.delete(turn);
    await Promise.all([...held].map((inputId) => this.#steerLater(turn, inputId)));
  }

  #hold(turn: RunningTurn, inputId: string): void {
    this.#heldMessages.set(turn, (this.#heldMessages.get(turn) ?? new Set()).add(inputId));
  }

  async #steerWhenReady(turn: RunningTurn, inputId: string): Promise<void> {
    const isReady = await this.#deps.turns.waitForInputReady(turn.subChatId, turn.ownerRunId);
    if (isReady) await this.#steerLater(turn, inputId);
  }

  async #steerLater(turn: RunningTurn, inputId: string): Promise<void> {
    const { subChatId } = turn;
    try {
      await this.#deps.dispatcher.runSubChatSerial(subChatId, () => this.steer(subChatId, inputId));
    } catch (error) {
      this.#logOf(turn).info('Failed to steer a queued message', { error: errorMessage(error) });
    }
  }

  async #prepareSteerMessage(
    turn: RunningTurn,
    steering: EngineSteering,
    input: TurnInputParams,
  ): Promise<PreparedSteer | undefined> {
    const { approvePrompt, checkPrompt, workspaces } = this.#deps;
    const { userMessageId, userSelectedDirectories = [], outputDirectory = [] } = input;
    try {
      const params = await approveMessage(userMessageId, input, approvePrompt);
      await steering.addDirectories(userSelectedDirectories.concat(outputDirectory));
      const context = { checkPrompt, workspaces, signal: turn.signal };
      const resolved = await resolveTurnSkillMentions(params, turn.policy);
      const explained = await this.#explainMentions(turn, resolved);
      return { params, message: await buildTurnMessage(explained, steering.session, context) };
    } catch (error) {
      // The message stays queued, and its own turn will show the user what is wrong.
      this.#logOf(turn).info('Failed to prepare a steering message', {
        error: errorMessage(error),
      });
      return undefined;
    }
  }

  /** Adds what the agent should know about the tools, skills and sources that the message mentions. */
  async #explainMentions(
    { subChatId, policy }: RunningTurn,
    params: TurnInputParams,
  ): Promise<TurnInputParams> {
    const { userMessageParts: parts = [], runtimeReminders = [] } = params;
    const hooks = this.#deps.mentionHooks.all;
    const added = await Promise.all(hooks.map((hook) => hook({ subChatId, policy, parts })));
    const reminders = added.flatMap(({ reminderText }) => reminderText ?? []);
    return { ...params, runtimeReminders: [...runtimeReminders, ...reminders] };
  }

  #handoffSteerMessage(
    turn: RunningTurn,
    steering: EngineSteering,
    { params, message }: PreparedSteer,
  ): boolean {
    if (steering.send(message, this.#createOutcome(turn, params))) return true;
    rejectSteer(
      params.userMessageId,
      'assistant_not_ready',
      'The turn no longer accepts messages.',
    );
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
      currentSource: turn.source,
      hasOtherRequester: requesterOf(input.source) !== turn.policy.requester,
      hasChannelBinding: turn.policy.boundToIm,
      runtimeReady: !turn.stopped && turn.mode === mode,
      hasPendingInteraction: interactions.snapshot(subChatId).length > 0,
    });
    return blockReason === undefined;
  }

  #createOutcome(turn: RunningTurn, params: TurnInputParams): SteeringOutcome {
    const { userMessageId: inputId } = params;
    return {
      onClaim: async () => {
        await waitForChatIdentityScope(turn.identityScope, turn.signal);
        // A stop that came first leaves the message in the queue.
        turn.signal.throwIfAborted();
        runWithChatIdentityScope(turn.identityScope, () => storeSteeredMessage(params));
        turn.inputIds.add(inputId);
        this.#settle(turn, () =>
          turn.browserTabs.appendDispatchedBrowserTabs(params.userMessageParts),
        );
      },
      onHandled: () => this.#settle(turn, () => markSteerHandled(inputId)),
      onUnhandled: (code, message) =>
        this.#settle(turn, () => {
          // Only one of these applies: the message is either in the history already or still in the queue.
          markSteerUnhandled(inputId, code, message);
          rejectSteer(inputId, code, message);
        }),
    };
  }

  #settle(turn: RunningTurn, work: () => void): void {
    const { dispatcher, presentation } = this.#deps;
    try {
      runWithChatIdentityScope(turn.identityScope, () => {
        work();
        dispatcher.broadcastQueueState(turn.subChatId);
        presentation.scheduleSteerPresentation(turn.subChatId);
      });
    } catch (error) {
      // Usually the user has signed out. Recovery settles the input when the queue is next read.
      this.#logOf(turn).warn('Failed to settle a steered message', { error: errorMessage(error) });
    }
  }

  #logOf({ subChatId, hostTurnId }: RunningTurn): BoundLogger {
    return conversationLogger(this.#deps.log, subChatId, hostTurnId);
  }
}

/** Moves the input from the queue into the conversation. Throws if the input is no longer offered to the turn. */
function storeSteeredMessage(params: TurnInputParams): void {
  identityTransaction(() => {
    const message = storeUserMessage(params);
    markSteerAccepted(message.id, message.sequence);
    markSteerHandedOff(message.id);
  });
}
