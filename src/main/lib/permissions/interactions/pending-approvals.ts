import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { InteractionResponse, PendingInteraction } from '#shared/chat-session/interactions.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { approvalResolution, type SettledInteraction } from './interaction-settlement.ts';
import {
  type DefaultRuntimeInteractionCoordinator,
  type InteractionRequest,
  runtimeInteractionCoordinator,
} from './interaction-coordinator.ts';
import {
  type ToolConfirmationRegistry,
  toolConfirmationRegistry,
} from './tool-confirmation-registry.ts';

interface Deps {
  interactions: DefaultRuntimeInteractionCoordinator;
  confirmations: Pick<ToolConfirmationRegistry, 'has'>;
  log: CategoryLogger;
}

type BudgetChoice = Extract<InteractionResponse, { kind: 'budget' }>['choice'];

/** Offers the approval operations that engines and answering surfaces use on top of the coordinator. */
export class PendingApprovals {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Asks about a tool call of an engine. */
  registerPendingApproval(
    request: InteractionRequest,
    signal: AbortSignal,
  ): Promise<SettledInteraction> {
    return this.#deps.interactions.ask({ ...request, origin: 'harness-native' }, signal);
  }

  /** Applies a person's answer. Returns false if the interaction is no longer pending. */
  respond(response: InteractionResponse, decisionSurface = 'desktop'): boolean {
    if (response.kind === 'budget') {
      return this.resolvePendingBudgetApproval(
        response.toolUseId,
        response.choice,
        decisionSurface,
      );
    }
    const { toolUseId: interactionId } = response;
    const resolution = approvalResolution(response);
    return this.#deps.interactions.respond({ interactionId, decisionSurface, ...resolution });
  }

  /** Refuses every pending interaction of a conversation that the user is stopping. Returns their number. */
  rejectPendingApprovalsForUserStop(subChatId: string): number {
    const { interactions } = this.#deps;
    const refusal = {
      approved: false,
      message: 'User stopped the task before the interaction was completed.',
      interrupt: true,
    };
    return interactions
      .snapshot(subChatId)
      .filter(({ interactionKey: interactionId }) =>
        interactions.respond({ interactionId, ...refusal }),
      ).length;
  }

  /** Returns the oldest pending permission, skipping confirmation-gated tools. */
  getPendingPermissionForSubChat(subChatId: string): PendingInteraction | null {
    const { interactions, confirmations } = this.#deps;
    const isPermission = ({ kind, toolName }: PendingInteraction): boolean =>
      (kind === 'permission' || kind === 'repeated-tool') && !confirmations.has(toolName);
    return interactions.snapshot(subChatId).find(isPermission) ?? null;
  }

  getPendingAskUserQuestionForSubChat(subChatId: string): PendingInteraction | null {
    const open = this.#deps.interactions.snapshot(subChatId);
    return open.find(({ kind }) => kind === 'question') ?? null;
  }

  getPendingApprovalForDecision(toolUseId: string): PendingInteraction | undefined {
    const { interactions } = this.#deps;
    const key = interactions.resolveInteractionKey(toolUseId);
    return interactions.snapshot().find(({ interactionKey }) => interactionKey === key);
  }

  /** Returns a signal that aborts when the approval is settled, to cancel work such as explaining a command. */
  getPendingApprovalSignal(toolUseId: string): AbortSignal | undefined {
    return this.#deps.interactions.getSignal(toolUseId);
  }

  /** Answers a pending budget interaction. Returns false if there is none with that id. */
  resolvePendingBudgetApproval(
    toolUseId: string,
    choice: BudgetChoice,
    decisionSurface = 'desktop',
  ): boolean {
    const { interactions, log } = this.#deps;
    const open = interactions.snapshot().filter(({ kind }) => kind === 'budget');
    const budget = open.find(
      ({ interactionKey, interactionId }) =>
        interactionKey === toolUseId || interactionId === toolUseId,
    );
    const fields = { toolUseId, action: choice };
    if (!budget) {
      log.warn('resolvePendingBudgetApproval miss', { ...fields, pendingTotal: open.length });
      return false;
    }
    const { interactionKey: interactionId, subChatId, registeredAt } = budget;
    const approved = choice !== 'abort';
    if (!interactions.respond({ interactionId, approved, choice, decisionSurface })) return false;
    const waitedMs = Date.now() - registeredAt;
    log.info('resolvePendingBudgetApproval hit', {
      ...fields,
      subChatId: subChatId.slice(-8),
      waitedMs,
    });
    return true;
  }

  /** Cancels the pending budget interactions of one conversation, or of all. */
  clearPendingBudgetApprovals(message: string, subChatId?: string): void {
    const { interactions, log } = this.#deps;
    for (const { kind, interactionKey, registeredAt, ...entry } of interactions.snapshot(
      subChatId,
    )) {
      if (kind !== 'budget') continue;
      log.warn('clearPendingBudgetApprovals entry', {
        toolUseId: interactionKey,
        subChatId: entry.subChatId.slice(-8),
        message,
        waitedMs: Date.now() - registeredAt,
      });
    }
    const clearedCount = interactions.cancelKind('budget', message, subChatId);
    if (clearedCount === 0) return;
    const fields = { message, subChat: subChatId?.slice(-8), clearedCount };
    log.info('clearPendingBudgetApprovals done', fields);
  }
}

export const pendingApprovals = new PendingApprovals({
  interactions: runtimeInteractionCoordinator,
  confirmations: toolConfirmationRegistry,
  log: createCategoryLogger('Interactions'),
});
