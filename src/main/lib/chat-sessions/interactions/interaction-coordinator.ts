import { randomUUID } from 'node:crypto';
import { notifyConversationChanged } from '#main/lib/data/chats/conversation-changes.ts';
import { findChatIdOfSubChat } from '#main/lib/data/workspaces/chat-directories.ts';
import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { questionAutoSelectSetting } from '#main/lib/data/settings/setting-keys.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { createCategoryLogger } from '#main/lib/observability/logger.ts';
import type { InteractionResponse, PendingInteraction } from '#shared/chat-session/interactions.ts';
import { errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { type ChatWindowBroadcast, chatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import { readRecommendedAnswers } from './questions.ts';

export type InteractionRequest = Omit<
  PendingInteraction,
  'interactionKey' | 'interactionId' | 'registeredAt'
> &
  Partial<Pick<PendingInteraction, 'interactionId'>>;

export interface InteractionResolution {
  approved: boolean;
  /** "cancelled": nobody has answered, and nobody can any more. */
  settlementReason: 'resolved' | 'cancelled';
  scope?: 'once' | 'task';
  message?: string;
  updatedInput?: Record<string, unknown>;
}

interface Waiting {
  interaction: PendingInteraction;
  identityScope: LocalIdentityScope;
  settle: (resolution: InteractionResolution) => void;
  /** Of a question that may be answered without the user. */
  recommendedAnswers?: Record<string, string>;
  /** Takes them when it fires. */
  autoSelectTimer?: NodeJS.Timeout;
}

interface Parts {
  windows: Pick<ChatWindowBroadcast, 'broadcastToAllWindows'>;
  /** Whether the agent may go on with the answers that it recommends when nobody gives any. */
  isRecommendedAutoSelectEnabled: () => boolean;
  log: CategoryLogger;
}

const autoSelectTimeout = 60_000;

/**
 * Everything for which running turns wait for a person. It outlives every window, ends with its turn, and
 * is settled once.
 */
export class InteractionCoordinator {
  readonly #parts: Parts;
  /** By key, the oldest first. */
  readonly #pending = new Map<string, Waiting>();

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /** Settles when somebody has answered, or when the signal fires. */
  ask(question: InteractionRequest, signal: AbortSignal): Promise<InteractionResolution> {
    const identityScope = requireChatIdentityScope();
    const interactionKey = randomUUID();
    const interaction: PendingInteraction = {
      interactionId: interactionKey,
      ...question,
      interactionKey,
      registeredAt: Date.now(),
    };
    return new Promise((resolve) => {
      const cancel = (): void => settle({ approved: false, settlementReason: 'cancelled' });
      const settle = (resolution: InteractionResolution): void => {
        signal.removeEventListener('abort', cancel);
        clearTimeout(this.#pending.get(interactionKey)?.autoSelectTimer);
        this.#pending.delete(interactionKey);
        this.#activateQuestionAutoSelect(question.subChatId);
        this.#announce(question.subChatId, identityScope);
        resolve(resolution);
      };
      if (signal.aborted) return resolve({ approved: false, settlementReason: 'cancelled' });
      signal.addEventListener('abort', cancel, { once: true });
      const recommendedAnswers = this.#parts.isRecommendedAutoSelectEnabled()
        ? readRecommendedAnswers(question.questions ?? [])
        : undefined;
      const waiting = { interaction, identityScope, settle, recommendedAnswers };
      this.#pending.set(interactionKey, waiting);
      this.#activateQuestionAutoSelect(question.subChatId);
      this.#announce(question.subChatId, identityScope);
    });
  }

  /** What is open in a conversation, the oldest first. */
  snapshot(subChatId: string): PendingInteraction[] {
    assertSubChatIdentityAccess(subChatId);
    return this.#list(subChatId);
  }

  /** False when nothing waits for that answer any more. */
  respond(response: InteractionResponse): boolean {
    const waiting = this.#findOwn(response.toolUseId);
    if (!waiting) return false;
    const { kind, subChatId, toolName, registeredAt } = waiting.interaction;
    const resolution =
      response.kind === 'budget' ? { approved: response.choice !== 'abort' } : response;
    const { approved } = resolution;
    const waitedMs = Date.now() - registeredAt;
    const facts = { subChat: subChatId.slice(-8), kind, toolName, approved, waitedMs };
    this.#parts.log.info('The user has answered', facts);
    waiting.settle({ ...resolution, settlementReason: 'resolved' });
    return true;
  }

  /** Leaves the question to the user, who is about to answer it. */
  disableQuestionAutoSelect(interactionKey: string): void {
    const waiting = this.#findOwn(interactionKey);
    if (!waiting?.autoSelectTimer) return;
    clearTimeout(waiting.autoSelectTimer);
    delete waiting.recommendedAnswers;
    delete waiting.interaction.autoSelectDeadlineAt;
    this.#announce(waiting.interaction.subChatId, waiting.identityScope);
  }

  /** Time runs only for the question that people see, the oldest. */
  #activateQuestionAutoSelect(subChatId: string): void {
    const waiting = Array.from(this.#pending.values()).find(
      ({ interaction }) => interaction.subChatId === subChatId && interaction.kind === 'question',
    );
    const answers = waiting?.recommendedAnswers;
    if (!waiting || !answers || waiting.autoSelectTimer) return;
    const { interaction, settle } = waiting;
    interaction.autoSelectDeadlineAt = Date.now() + autoSelectTimeout;
    waiting.autoSelectTimer = setTimeout(() => {
      const updatedInput = { ...interaction.toolInput, answers };
      settle({ approved: true, settlementReason: 'resolved', updatedInput });
    }, autoSelectTimeout);
  }

  #findOwn(interactionKey: string): Waiting | undefined {
    const waiting = this.#pending.get(interactionKey);
    const scope = requireChatIdentityScope();
    return waiting && isSameIdentityScope(waiting.identityScope, scope) ? waiting : undefined;
  }

  #list(subChatId: string): PendingInteraction[] {
    return [...this.#pending.values()]
      .map(({ interaction }) => interaction)
      .filter((interaction) => interaction.subChatId === subChatId);
  }

  #announce(subChatId: string, identityScope: LocalIdentityScope): void {
    const pendingInteractions = this.#list(subChatId);
    try {
      runWithChatIdentityScope(identityScope, () => {
        const chatId = findChatIdOfSubChat(subChatId);
        if (chatId) notifyConversationChanged({ chatId, subChatId, type: 'updated' });
        this.#parts.windows.broadcastToAllWindows('chat:interactions-changed', {
          subChatId,
          pendingInteractions,
        });
      });
    } catch (error) {
      // Whoever was asked has signed out, and their pages are gone.
      const facts = { subChat: subChatId.slice(-8), error: errorMessage(error) };
      this.#parts.log.info('Nobody was told of a change of approvals', facts);
    }
  }
}

let interactions: InteractionCoordinator | undefined;

export function getInteractionCoordinator(): InteractionCoordinator {
  interactions ??= new InteractionCoordinator({
    windows: chatWindowBroadcast,
    isRecommendedAutoSelectEnabled: () => getSetting(questionAutoSelectSetting) === true,
    log: createCategoryLogger('Interactions'),
  });
  return interactions;
}
