import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { InteractionResponse, PendingInteraction } from '#shared/chat-session/interactions.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { SettledInteraction } from './interaction-settlement.ts';
import { readQuestions } from './questions.ts';
import {
  type DefaultRuntimeInteractionCoordinator,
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

/** A tool call that waits for a yes, or the questions that an agent asks by such a call. */
export interface ApprovalRequest extends Pick<
  PendingInteraction,
  'subChatId' | 'toolName' | 'toolInput' | 'semanticKind' | 'surfaceDetails'
> {
  toolUseId: string;
  kind?: 'permission' | 'repeated-tool';
}

type BudgetChoice = Extract<InteractionResponse, { kind: 'budget' }>['choice'];

/** What running turns and those who answer them do with `runtimeInteractionCoordinator`. */
export class PendingApprovals {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  registerPendingApproval(
    { toolUseId: interactionId, kind = 'permission', ...call }: ApprovalRequest,
    signal: AbortSignal,
  ): Promise<SettledInteraction> {
    const { interactions } = this.#deps;
    if (call.toolName !== 'AskUserQuestion') {
      return interactions.ask({ ...call, interactionId, kind }, signal);
    }
    const questions = readQuestions(interactionId, call.toolInput);
    return interactions.ask({ ...call, interactionId, kind: 'question', questions }, signal);
  }

  /** What a person answers in a window. False when it is no longer open. */
  respond(response: InteractionResponse): boolean {
    if (response.kind === 'budget') {
      return this.resolvePendingBudgetApproval(response.toolUseId, response.choice);
    }
    const { kind: _, toolUseId: interactionId, ...resolution } = response;
    return this.#deps.interactions.respond({ interactionId, ...resolution });
  }

  /** Before the turn itself is stopped. Answers how much waited. */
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

  /** The oldest. A tool that asks for itself is not among them. */
  getPendingPermissionForSubChat(subChatId: string): PendingInteraction | null {
    const { interactions, confirmations } = this.#deps;
    const isOne = ({ kind, toolName }: PendingInteraction): boolean =>
      (kind === 'permission' || kind === 'repeated-tool') && !confirmations.has(toolName);
    return interactions.snapshot(subChatId).find(isOne) ?? null;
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

  /** Ends what somebody prepares for the answer, such as an explanation. */
  getPendingApprovalSignal(toolUseId: string): AbortSignal | undefined {
    return this.#deps.interactions.getSignal(toolUseId);
  }

  /** Whether the agent goes on after it has done much without asking. */
  resolvePendingBudgetApproval(toolUseId: string, choice: BudgetChoice): boolean {
    const { interactions, log } = this.#deps;
    const open = interactions.snapshot().filter(({ kind }) => kind === 'budget');
    const budget = open.find(
      ({ interactionKey, interactionId }) =>
        interactionKey === toolUseId || interactionId === toolUseId,
    );
    const facts = { toolUseId, action: choice };
    if (!budget) {
      log.warn('resolvePendingBudgetApproval miss', { ...facts, pendingTotal: open.length });
      return false;
    }
    const { interactionKey: interactionId, subChatId, registeredAt } = budget;
    const approved = choice !== 'abort';
    if (!interactions.respond({ interactionId, approved, choice })) return false;
    const waitedMs = Date.now() - registeredAt;
    log.info('resolvePendingBudgetApproval hit', {
      ...facts,
      subChatId: subChatId.slice(-8),
      waitedMs,
    });
    return true;
  }

  /** When nobody can answer any more, in one conversation or in all. */
  clearPendingBudgetApprovals(message: string, subChatId?: string): void {
    const { interactions, log } = this.#deps;
    const clearedCount = interactions.cancelKind('budget', message, subChatId);
    if (clearedCount === 0) return;
    const facts = { message, subChat: subChatId?.slice(-8), clearedCount };
    log.info('clearPendingBudgetApprovals done', facts);
  }
}

export const pendingApprovals = new PendingApprovals({
  interactions: runtimeInteractionCoordinator,
  confirmations: toolConfirmationRegistry,
  log: createCategoryLogger('Interactions'),
});
