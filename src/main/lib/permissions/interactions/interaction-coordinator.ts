import { randomUUID } from 'node:crypto';
import {
  isIdentityPaused,
  requireChatIdentityScope,
  runWithChatIdentityScope,
  waitForChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { notifyManagedConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { findChatIdOfSubChat } from '#main/lib/data/workspaces/chat-directories.ts';
import { t } from '#main/lib/desktop/language.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type {
  ApprovalDescription,
  AskedOf,
  InteractionFields,
  PendingInteraction,
} from '#shared/chat-session/interactions.ts';
import { showApproval } from '#shared/chat-session/show-approval.ts';
import type { ApprovalPolicy } from '#shared/chat-session/turn-policy.ts';
import { errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  createRuntimeInteractionDenial,
  type InteractionResolution,
  normalizeResolution,
  type SettledInteraction,
} from './interaction-settlement.ts';
import { type AutoSelectEvent, QuestionAutoSelect } from './question-auto-select.ts';
import { questionAutoSelectSetting } from './question-settings.ts';

/** Every surface shows the description as `showApproval` returns it. */
export type InteractionRequest = AskedOf<ApprovalDescription> &
  Omit<
    InteractionFields,
    | 'interactionKey'
    | 'interactionId'
    | 'registeredAt'
    | 'autoSelectDeadlineAt'
    | 'deadline'
    | 'answeredBy'
  > & {
    interactionId?: string;
    /** Says who answers and for how long. By default the window does, until the turn ends. */
    approvals?: ApprovalPolicy;
  };

type OnSettled = (resolution: SettledInteraction) => void;

interface InteractionsChanged {
  subChatId: string;
  pendingInteractions: PendingInteraction[];
}

interface Entry {
  interaction: PendingInteraction;
  identityScope: LocalIdentityScope;
  onSettled: OnSettled;
  /** Aborts when the interaction is settled. */
  settled: AbortController;
  deadlineTimer?: NodeJS.Timeout;
  autoSelect?: QuestionAutoSelect;
}

interface Deps {
  windows: {
    broadcastToAllWindows: (
      channel: 'chat:interactions-changed',
      payload: InteractionsChanged,
    ) => void;
  };
  /** Returns whether unanswered questions take the answers that the agent recommends. */
  isRecommendedAutoSelectEnabled: () => boolean;
  log: CategoryLogger;
}

const keyPrefix = 'runtime:';
const cancelled = {
  approved: false,
  settlementReason: 'cancelled',
  auditSource: 'cancelled',
} as const;
const undeliverable = { ...cancelled, settlementReason: 'undeliverable' } as const;
/** Nobody can check more. */
const maxDescriptionLength = 1024 * 1024;

/** Holds every approval and question that a running turn waits for, and settles each exactly once. */
export class DefaultRuntimeInteractionCoordinator {
  readonly #deps: Deps;
  /** Pending interactions by key, in registration order. */
  readonly #pending = new Map<string, Entry>();
  readonly #changed = new Emitter<InteractionsChanged>();

  /** Fires in the owner's identity scope, so that surfaces other than the windows can show and answer requests. */
  readonly onChanged = this.#changed.on;

  readonly #settled = new Emitter<{
    interaction: PendingInteraction;
    resolution: SettledInteraction;
  }>();
  /** Fires once for each interaction that was shown, with the way in which it ended. */
  readonly onSettled = this.#settled.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Adds a pending interaction and returns its key. */
  register(request: InteractionRequest, onSettled: OnSettled): string {
    const { approvals: { answeredBy = 'window', timeoutMs } = {}, ...asked } = request;
    // The key is ours, so that an answer never applies to a later call that reuses the engine's id.
    const key = `${keyPrefix}${randomUUID()}`;
    const registeredAt = Date.now();
    const refusal = answeredBy === 'none' ? undeliverable : refuseTooLong(request);
    if (refusal) {
      onSettled(refusal);
      return key;
    }
    const { interactionId = key } = asked;
    const details = { ...asked, interactionId, interactionKey: key, registeredAt };
    const entry: Entry = {
      interaction: details.surfaceDetails
        ? { ...details, surfaceDetails: showApproval(details.surfaceDetails, t) }
        : details,
      identityScope: requireChatIdentityScope(),
      onSettled,
      settled: new AbortController(),
    };
    if (answeredBy === 'source') entry.interaction.answeredBy = answeredBy;
    if (timeoutMs !== undefined) {
      entry.interaction.deadline = { expiresAt: registeredAt + timeoutMs };
      entry.deadlineTimer = setTimeout(() => {
        this.#settle(key, {
          approved: false,
          settlementReason: 'timed-out',
          auditSource: 'timeout',
        });
      }, timeoutMs);
    }
    this.#pending.set(key, entry);
    this.configureQuestionAutoSelect(key, asked.toolInput);
    this.#announce(entry);
    return key;
  }

  /** Registers an interaction and resolves with its settlement. `signal` cancels it. */
  ask(request: InteractionRequest, signal: AbortSignal): Promise<SettledInteraction> {
    if (signal.aborted) return Promise.resolve(cancelled);
    return new Promise((resolve) => {
      const key = this.register(request, resolve);
      const cancel = (): void => void this.#settle(key, cancelled);
      const settled = this.#pending.get(key)?.settled.signal;
      if (settled) signal.addEventListener('abort', cancel, { once: true, signal: settled });
    });
  }

  /** Returns copies of the current identity's pending interactions, of one conversation or all, oldest first. */
  snapshot(subChatId?: string): PendingInteraction[] {
    if (subChatId !== undefined) assertSubChatIdentityAccess(subChatId);
    const scope = requireChatIdentityScope();
    return this.#list(subChatId)
      .filter(({ identityScope }) => isSameIdentityScope(identityScope, scope))
      .map(({ interaction, autoSelect }) => ({
        ...interaction,
        ...(interaction.deadline && { deadline: { ...interaction.deadline } }),
        ...(autoSelect?.deadlineAt && { autoSelectDeadlineAt: autoSelect.deadlineAt }),
      }));
  }

  /** Settles the interaction with that key or id. Returns false if none is pending, or if it is not asked there. */
  respond({ interactionId, ...resolution }: InteractionResolution & { interactionId: string }) {
    const entry = this.#findOwn(interactionId);
    if (!entry) return false;
    const { kind, subChatId, toolName, registeredAt, interactionKey, isWindowOnly } =
      entry.interaction;
    const { approved, resolutionSource = 'user', decisionSurface = 'desktop' } = resolution;
    // The window and the user's paired phone can always answer, and an agent answers for tasks that it has started.
    const isTrusted = isWindowOnly
      ? decisionSurface === 'desktop'
      : ['desktop', 'phone', 'agent'].includes(decisionSurface) ||
        entry.interaction.answeredBy === 'source';
    if (!isTrusted) {
      const fields = { subChat: subChatId.slice(-8), kind, toolName, decisionSurface };
      this.#deps.log.warn('Refused an answer from outside the window', fields);
      return false;
    }
    this.#deps.log.info('Interaction answered', {
      subChat: subChatId.slice(-8),
      kind,
      toolName,
      approved,
      resolutionSource,
      decisionSurface,
      waitedMs: Date.now() - registeredAt,
    });
    return this.#settle(interactionKey, resolution);
  }

  /** Cancels the pending interactions of a conversation and kind (all by default). Returns their number. */
  cancelMatching(
    message: string | undefined,
    subChatId?: string,
    kind?: PendingInteraction['kind'],
  ): number {
    const matching = this.#list(subChatId, kind);
    const fields = { subChat: subChatId?.slice(-8), kind };
    const count = matching.length;
    if (count === 0) {
      this.#deps.log.debug('cancel runtime interactions skipped', fields);
      return 0;
    }
    const reasonAvailable = message !== undefined;
    this.#deps.log.warn('cancel runtime interactions', { ...fields, reasonAvailable, count });
    for (const { interaction } of matching) {
      this.#settle(interaction.interactionKey, { ...cancelled, message });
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

  /** Returns the key for a tool call id, which may be prefixed with the ids of parent calls. */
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

  /** Returns a signal that aborts when the interaction is settled, or undefined if none is pending. */
  getSignal(idOrKey: string): AbortSignal | undefined {
    return this.#findOwn(idOrKey)?.settled.signal;
  }

  /** Adds a command's explanation to its interaction, if that is still pending. */
  attachCommandIntent(
    key: string,
    commandIntent: string,
    commandIntentContext: { language: string },
  ): void {
    const entry = this.#findOwn(key);
    if (!entry) return;
    entry.interaction = { ...entry.interaction, commandIntent, commandIntentContext };
    this.#announce(entry);
  }

  /** Prepares a question's automatic answer. `emit` is told when its countdown starts late or is stopped. */
  configureQuestionAutoSelect(
    key: string,
    input: Record<string, unknown>,
    emit?: (event: AutoSelectEvent) => void,
  ): void {
    const entry = this.#pending.get(key);
    if (entry?.interaction.kind !== 'question') return;
    entry.autoSelect ??= new QuestionAutoSelect(key, (answer) => this.#settle(key, answer));
    entry.autoSelect.configure(input, emit);
    // Only the oldest question is on screen, so only its time runs.
    const [oldest] = this.#list(entry.interaction.subChatId, 'question');
    if (oldest === entry) this.activateQuestionAutoSelect(key, false);
  }

  /** Starts the countdown to a question's automatic answer, if the user's setting allows it. */
  activateQuestionAutoSelect(key: string, announce: boolean): void {
    const autoSelect = this.#pending.get(key)?.autoSelect;
    if (autoSelect && this.#deps.isRecommendedAutoSelectEnabled()) autoSelect.start(announce);
  }

  /** Applies the user's setting, which has just changed, to the questions that are waiting. */
  followAutoSelectSetting(): void {
    const scope = requireChatIdentityScope();
    const isEnabled = this.#deps.isRecommendedAutoSelectEnabled();
    for (const entry of this.#list(undefined, 'question')) {
      if (!isSameIdentityScope(entry.identityScope, scope)) continue;
      // Announcing a question starts the countdown of its conversation's oldest one.
      if (isEnabled || entry.autoSelect?.stop()) this.#announce(entry);
    }
  }

  /** Leaves a question to the user. Returns false if it is not pending. */
  disableQuestionAutoSelect(idOrKey: string): boolean {
    const entry = this.#findOwn(idOrKey);
    if (!entry?.autoSelect) return false;
    if (entry.autoSelect.disable()) this.#announce(entry);
    return true;
  }

  #settle(key: string, resolution: InteractionResolution): boolean {
    const entry = this.#pending.get(key);
    if (!entry) return false;
    this.#pending.delete(key);
    clearTimeout(entry.deadlineTimer);
    entry.autoSelect?.dispose();
    entry.settled.abort();
    this.#announce(entry);
    const normalized = normalizeResolution(resolution);
    entry.onSettled(normalized);
    this.#settled.emit({ interaction: entry.interaction, resolution: normalized });
    return true;
  }

  #findOwn(idOrKey: string): Entry | undefined {
    const entry = this.#pending.get(this.resolveInteractionKey(idOrKey));
    const scope = requireChatIdentityScope();
    return entry && isSameIdentityScope(entry.identityScope, scope) ? entry : undefined;
  }

  #list(subChatId?: string, kind?: PendingInteraction['kind']): Entry[] {
    return Array.from(this.#pending.values()).filter(
      ({ interaction }) =>
        (subChatId === undefined || interaction.subChatId === subChatId) &&
        (kind === undefined || interaction.kind === kind),
    );
  }

  /** Starts the countdown of the question that is now the oldest, and publishes the conversation's interactions. */
  #announce(entry: Entry): void {
    const { subChatId } = entry.interaction;
    const { identityScope } = entry;
    const reportFailure = (error: unknown): void => {
      // The owner has signed out, so there is no page left to tell.
      const fields = { subChat: subChatId.slice(-8), error: errorMessage(error) };
      this.#deps.log.info('Failed to publish pending interactions', fields);
    };
    try {
      runWithChatIdentityScope(identityScope, () => {
        const [oldest] = this.#list(subChatId, 'question');
        if (oldest) this.activateQuestionAutoSelect(oldest.interaction.interactionKey, true);
        const chatId = findChatIdOfSubChat(subChatId);
        if (chatId) notifyManagedConversationChanged(chatId, 'updated', subChatId);
        const change = { subChatId, pendingInteractions: this.snapshot(subChatId) };
        this.#deps.windows.broadcastToAllWindows('chat:interactions-changed', change);
        this.#changed.emit(change);
      });
    } catch (error) {
      if (!isIdentityPaused(identityScope)) return reportFailure(error);
      // The page is still open, and would go on showing an interaction that has ended in the meantime.
      waitForChatIdentityScope(identityScope).then(() => this.#announce(entry), reportFailure);
    }
  }
}

/** Returns the refusal of a request that is too long for anybody to check. */
function refuseTooLong({ surfaceDetails }: InteractionRequest): SettledInteraction | undefined {
  const { subject = '', details = [] } = surfaceDetails ?? {};
  const length = details.reduce((sum, { value }) => sum + value.length, subject.length);
  if (length <= maxDescriptionLength) return undefined;
  const settlementReason = 'policy-blocked';
  const message =
    'This is too long for the user to check, so it was not done. Do it in several smaller steps.';
  const denial = createRuntimeInteractionDenial({ settlementReason, message });
  return { approved: false, settlementReason, denial };
}

export const runtimeInteractionCoordinator = new DefaultRuntimeInteractionCoordinator({
  windows: {
    broadcastToAllWindows: (channel, payload) =>
      desktopApiIpc.broadcast(channel, { ...payload, identityScope: requireChatIdentityScope() }),
  },
  isRecommendedAutoSelectEnabled: () => getSetting(questionAutoSelectSetting),
  log: createCategoryLogger('Interactions'),
});
