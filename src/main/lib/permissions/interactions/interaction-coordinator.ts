import { randomUUID } from 'node:crypto';
import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { notifyConversationChanged } from '#main/lib/data/chats/conversation-changes.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { questionAutoSelectSetting } from '#main/lib/data/settings/setting-keys.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { findChatIdOfSubChat } from '#main/lib/data/workspaces/chat-directories.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { PendingInteraction } from '#shared/chat-session/interactions.ts';
import { errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  type ChatWindowBroadcast,
  chatWindowBroadcast,
} from '#main/lib/chat-sessions/fan-out/window-broadcast.ts';
import {
  type InteractionResolution,
  normalizeResolution,
  type SettledInteraction,
} from './interaction-settlement.ts';
import { readRecommendedAnswers } from './questions.ts';

export type InteractionRequest = Omit<
  PendingInteraction,
  'interactionKey' | 'interactionId' | 'registeredAt' | 'autoSelectDeadlineAt'
> &
  Partial<Pick<PendingInteraction, 'interactionId'>>;

interface Waiting {
  interaction: PendingInteraction;
  identityScope: LocalIdentityScope;
  onSettled: (resolution: SettledInteraction) => void;
  /** Aborted when it is settled. */
  end: AbortController;
  /** What a question may be answered with when the user does not. */
  autoSelectAnswers: Record<string, string> | undefined;
  /** Takes them when it fires. */
  autoSelectTimer?: NodeJS.Timeout;
}

interface Deps {
  windows: Pick<ChatWindowBroadcast, 'broadcastToAllWindows'>;
  /** Whether the agent may go on with the answers that it recommends when nobody gives any. */
  isRecommendedAutoSelectEnabled: () => boolean;
  log: CategoryLogger;
}

const keyPrefix = 'runtime:';
const autoSelectTimeout = 60_000;

/**
 * Everything for which running turns wait for a person. It outlives every window, ends with its turn, and
 * is settled once.
 */
export class DefaultRuntimeInteractionCoordinator {
  readonly #deps: Deps;
  /** By key, the oldest first. */
  readonly #pending = new Map<string, Waiting>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Answers the key, under which it is settled once. */
  register(
    request: InteractionRequest,
    onSettled: (resolution: SettledInteraction) => void,
  ): string {
    const identityScope = requireChatIdentityScope();
    // Of our own making: an answer to one call must never count for another that has taken its id.
    const interactionKey = `${keyPrefix}${randomUUID()}`;
    const interaction: PendingInteraction = {
      interactionId: interactionKey,
      ...request,
      interactionKey,
      registeredAt: Date.now(),
    };
    this.#pending.set(interactionKey, {
      interaction,
      identityScope,
      onSettled,
      end: new AbortController(),
      autoSelectAnswers: request.questions && readRecommendedAnswers(request.questions),
    });
    this.#announce(request.subChatId, identityScope);
    return interactionKey;
  }

  /** Settles when somebody has answered, or when the signal fires. */
  ask(request: InteractionRequest, signal: AbortSignal): Promise<SettledInteraction> {
    return new Promise((resolve) => {
      const cancelled = { approved: false, settlementReason: 'cancelled' as const };
      if (signal.aborted) return resolve(cancelled);
      const cancel = (): void => void this.#settle(key, cancelled);
      const key = this.register(request, (resolution) => {
        signal.removeEventListener('abort', cancel);
        resolve(resolution);
      });
      signal.addEventListener('abort', cancel, { once: true });
    });
  }

  /** What is open for the user, in one conversation or in all, the oldest first. */
  snapshot(subChatId?: string): PendingInteraction[] {
    if (subChatId !== undefined) assertSubChatIdentityAccess(subChatId);
    const scope = requireChatIdentityScope();
    return this.#list(subChatId)
      .filter(({ identityScope }) => isSameIdentityScope(identityScope, scope))
      .map(({ interaction }) => ({ ...interaction }));
  }

  /** By key or id. False when nothing waits for that answer any more. */
  respond({ interactionId, ...resolution }: InteractionResolution & { interactionId: string }) {
    const waiting = this.#findOwn(interactionId);
    if (!waiting) return false;
    const { kind, subChatId, toolName, registeredAt, interactionKey } = waiting.interaction;
    const { approved, resolutionSource = 'user' } = resolution;
    const waitedMs = Date.now() - registeredAt;
    const facts = { subChat: subChatId.slice(-8), kind, toolName, approved, waitedMs };
    this.#deps.log.info('An interaction was answered', { ...facts, resolutionSource });
    return this.#settle(interactionKey, resolution);
  }

  /** Refuses what waits, in one conversation or in all. Answers how much it was. */
  cancelMatching(
    message: string | undefined,
    subChatId?: string,
    kind?: PendingInteraction['kind'],
  ): number {
    const matching = this.#list(subChatId).filter(
      ({ interaction }) => kind === undefined || interaction.kind === kind,
    );
    const facts = { subChat: subChatId?.slice(-8), kind };
    if (matching.length === 0) {
      this.#deps.log.debug('cancel runtime interactions skipped', facts);
      return 0;
    }
    const reasonAvailable = message !== undefined;
    const count = matching.length;
    this.#deps.log.warn('cancel runtime interactions', { ...facts, reasonAvailable, count });
    for (const { interaction } of matching) {
      const refusal = { approved: false, message, settlementReason: 'cancelled' as const };
      this.#settle(interaction.interactionKey, refusal);
    }
    return count;
  }

  cancelKind(
    kind: PendingInteraction['kind'],
    message: string | undefined,
    subChatId?: string,
  ): number {
    return this.cancelMatching(message, subChatId, kind);
  }

  /** For those who know only the id of a tool call, maybe behind the ids of the agents that led to it. */
  resolveInteractionKey(idOrKey: string): string {
    if (this.#pending.has(idOrKey) || idOrKey.startsWith(keyPrefix)) return idOrKey;
    const findKeys = (id: string): string[] =>
      this.#list()
        .filter(({ interaction }) => interaction.interactionId === id)
        .map(({ interaction }) => interaction.interactionKey);
    const keys = findKeys(idOrKey);
    if (keys.length > 0) return keys.length === 1 ? keys[0]! : idOrKey;
    const [key, ...others] = findKeys(idOrKey.slice(idOrKey.lastIndexOf(':') + 1));
    return key === undefined || others.length > 0 ? idOrKey : key;
  }

  /** Ends the wait of whoever prepares something for the answer. Undefined when nothing waits there. */
  getSignal(idOrKey: string): AbortSignal | undefined {
    return this.#findOwn(idOrKey)?.end.signal;
  }

  /** Leaves the question to the user, who is about to answer it. False when it is not open. */
  disableQuestionAutoSelect(idOrKey: string): boolean {
    const waiting = this.#findOwn(idOrKey);
    if (waiting?.interaction.kind !== 'question') return false;
    waiting.autoSelectAnswers = undefined;
    if (!waiting.autoSelectTimer) return true;
    clearTimeout(waiting.autoSelectTimer);
    delete waiting.interaction.autoSelectDeadlineAt;
    this.#announce(waiting.interaction.subChatId, waiting.identityScope);
    return true;
  }

  /** Time runs only for the question that people see, the oldest. */
  #activateQuestionAutoSelect(subChatId: string): void {
    const waiting = this.#list(subChatId).find(
      ({ interaction }) => interaction.kind === 'question',
    );
    const answers = waiting?.autoSelectAnswers;
    if (!waiting || !answers || waiting.autoSelectTimer) return;
    if (!this.#deps.isRecommendedAutoSelectEnabled()) return;
    const { interaction } = waiting;
    interaction.autoSelectDeadlineAt = Date.now() + autoSelectTimeout;
    waiting.autoSelectTimer = setTimeout(() => {
      const updatedInput = { ...interaction.toolInput, answers };
      const resolution = { approved: true, resolutionSource: 'system' as const, updatedInput };
      this.#settle(interaction.interactionKey, resolution);
    }, autoSelectTimeout);
  }

  #settle(key: string, resolution: InteractionResolution): boolean {
    const waiting = this.#pending.get(key);
    if (!waiting) return false;
    const { interaction, identityScope, onSettled, end, autoSelectTimer } = waiting;
    clearTimeout(autoSelectTimer);
    this.#pending.delete(key);
    end.abort();
    this.#announce(interaction.subChatId, identityScope);
    onSettled(normalizeResolution(resolution));
    return true;
  }

  #findOwn(idOrKey: string): Waiting | undefined {
    const waiting = this.#pending.get(this.resolveInteractionKey(idOrKey));
    const scope = requireChatIdentityScope();
    return waiting && isSameIdentityScope(waiting.identityScope, scope) ? waiting : undefined;
  }

  #list(subChatId?: string): Waiting[] {
    const all = Array.from(this.#pending.values());
    if (subChatId === undefined) return all;
    return all.filter(({ interaction }) => interaction.subChatId === subChatId);
  }

  /** Something has come or gone: another question may be the oldest now, and windows show something else. */
  #announce(subChatId: string, identityScope: LocalIdentityScope): void {
    try {
      runWithChatIdentityScope(identityScope, () => {
        this.#activateQuestionAutoSelect(subChatId);
        const chatId = findChatIdOfSubChat(subChatId);
        if (chatId) notifyConversationChanged({ chatId, subChatId, type: 'updated' });
        this.#deps.windows.broadcastToAllWindows('chat:interactions-changed', {
          subChatId,
          pendingInteractions: this.snapshot(subChatId),
        });
      });
    } catch (error) {
      // Whoever was asked has signed out, and their pages are gone.
      const facts = { subChat: subChatId.slice(-8), error: errorMessage(error) };
      this.#deps.log.info('Nobody was told of a change of approvals', facts);
    }
  }
}

export const runtimeInteractionCoordinator = new DefaultRuntimeInteractionCoordinator({
  windows: chatWindowBroadcast,
  isRecommendedAutoSelectEnabled: () => getSetting(questionAutoSelectSetting) === true,
  log: createCategoryLogger('Interactions'),
});
