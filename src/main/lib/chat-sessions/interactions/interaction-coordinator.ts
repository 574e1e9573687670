import { randomUUID } from 'node:crypto';
import { notifyConversationChanged } from '#main/lib/data/chats/conversation-changes.ts';
import { findChatIdOfSubChat } from '#main/lib/data/workspaces/chat-directories.ts';
import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { createCategoryLogger } from '#main/lib/observability/logger.ts';
import type { InteractionResponse, PendingInteraction } from '#shared/chat-session/interactions.ts';
import { errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { type ChatWindowBroadcast, chatWindowBroadcast } from '../fan-out/window-broadcast.ts';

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
}

interface Parts {
  windows: Pick<ChatWindowBroadcast, 'broadcastToAllWindows'>;
  log: CategoryLogger;
}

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
        this.#pending.delete(interactionKey);
        this.#announce(question.subChatId, identityScope);
        resolve(resolution);
      };
      if (signal.aborted) return resolve({ approved: false, settlementReason: 'cancelled' });
      signal.addEventListener('abort', cancel, { once: true });
      this.#pending.set(interactionKey, { interaction, identityScope, settle });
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
    const scope = requireChatIdentityScope();
    const waiting = this.#pending.get(response.toolUseId);
    if (!waiting || !isSameIdentityScope(waiting.identityScope, scope)) return false;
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
    log: createCategoryLogger('Interactions'),
  });
  return interactions;
}
