import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { awarenessDisabled } from '#main/lib/data/chats/core/chat-fields.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isAwarenessEffectivelyEnabled } from '#main/lib/memory/awareness-settings.ts';
import type { ReflectionScheduler } from '#main/lib/memory/reflection/reflection-scheduler.ts';
import {
  buildHostAwarenessReminder,
  noteHostCompaction,
  prepareHostAwarenessRuntime,
} from '#main/lib/memory/reminders/host-awareness.ts';
import type { AwarenessSinkCoordinator } from '#main/lib/memory/review-sink/awareness-sink-coordinator.ts';
import { type AsyncDispose, type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { conversationLogger } from '#shared/bound-logger.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { errorMessage } from '#shared/errors.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type { TurnInputSource } from '#shared/turn-inputs.ts';
import type { TurnPrepareHook } from '../environment/turn-prepare.ts';
import { neutralizeHostTags } from '../prompt/host-tags.ts';
import { noteSessionReader, separateFromMemory } from './guest-sessions.ts';
import type { TurnExtensions } from '../turns/turn-extensions.ts';
import type { RunningTurn } from '../turns/running-turn.ts';

interface Deps {
  reflections: Pick<ReflectionScheduler, 'pause'>;
  reviews: Pick<AwarenessSinkCoordinator, 'noteTurnCompleted'>;
}

/** Applications act for others than the user, so their agents learn nothing about the user. */
const foreignSources: ReadonlySet<TurnInputSource> = new Set(['mcp', 'nkapp', 'nkapp-view']);

const log = createCategoryLogger('TurnAwareness');

/** Gives turns the agent's memory, and reviews them when they have ended. */
export function registerTurnAwareness(
  extensions: TurnExtensions,
  { reflections, reviews }: Deps,
): Dispose {
  /** The conversations whose engine restores the memory itself after a compaction. */
  const withCompactHook = new Set<string>();
  const remember: TurnPrepareHook = (context) => {
    const { subChatId, session } = context;
    if (session.harness === 'dovri-cli') withCompactHook.add(subChatId);
    else withCompactHook.delete(subChatId);
    return addAwarenessReminder(context);
  };
  const registrations = [
    extensions.policies.register((policy, turn) =>
      mayRemember(policy, turn) ? { ...policy, hasMemory: true } : policy,
    ),
    extensions.prepareHooks.register(remember),
    extensions.consumers.register({
      onEvent({ subChatId }, event) {
        if (isCompaction(event) && !withCompactHook.has(subChatId)) noteHostCompaction(subChatId);
      },
    }),
    extensions.scopes.register(separateFromMemory),
    extensions.scopes.register((turn): AsyncDispose => {
      // A user never waits for a reflection, which can be repeated later.
      const resumeReflections = reflections.pause();
      return async () => {
        resumeReflections();
        if (turn.finalStatus === 'completed' && turn.policy.hasMemory) reviewTurn(turn, reviews);
      };
    }),
  ];
  return () => disposeAll(registrations);
}

/** Starts the reviews of the turn, which nobody waits for. */
function reviewTurn(turn: RunningTurn, reviews: Deps['reviews']): void {
  const { chatId, subChatId, source, inputIds, assistantMessageId: sourceTurnId } = turn;
  const completed = { chatId, subChatId, source, inputIds: [...inputIds], sourceTurnId };
  runWithChatIdentityScope(turn.identityScope, () => {
    void reviews.noteTurnCompleted(completed);
  });
}

function mayRemember(
  policy: TurnPolicy,
  { chatId, source }: Pick<RunningTurn, 'chatId' | 'source'>,
): boolean {
  // A registered agent has its own persona, and an application may not learn what the agent knows of the user.
  if (policy.exclusiveSubAgents || policy.systemPromptTemplateOverride) return false;
  if (policy.application) return false;
  if (foreignSources.has(source) || !isAwarenessEffectivelyEnabled()) return false;
  return !awarenessDisabled.read(getChatRow(chatId));
}

/** Adds what the agent should know. If the memory cannot be read, the turn runs without it. */
const addAwarenessReminder: TurnPrepareHook = async (context) => {
  const { subChatId, messageId: id, isRepeated, session, policy, followDelivery } = context;
  const { sessionId, launchKind: startup = null } = session;
  try {
    const enabled = policy.hasMemory === true;
    noteSessionReader(subChatId, sessionId, policy);
    prepareHostAwarenessRuntime({ subChatId, sessionId, enabled, startup });
    if (!enabled) return {};
    const reminder = await buildHostAwarenessReminder(subChatId, { id, isRepeated });
    followDelivery({
      onSubmitted: () => void reminder?.confirm(),
      onSessionReplaced: () => noteHostCompaction(subChatId),
    });
    return reminder ? { reminderText: neutralizeHostTags(reminder.text) } : {};
  } catch (error) {
    if (error instanceof LocalIdentityError) throw error;
    const reason = { error: errorMessage(error) };
    conversationLogger(log, subChatId).error('Failed to read the memory for a turn', reason);
    return {};
  }
};

/** Tests whether the agent has just replaced its history by a summary, which lacks the reminders. */
export function isCompaction(event: SessionEvent): boolean {
  if (event.type === 'context-compaction-updated') return event.status === 'completed';
  return event.type === 'context-compact-result' && event.status === 'success';
}
