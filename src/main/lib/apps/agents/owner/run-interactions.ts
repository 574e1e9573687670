import type { PendingApprovals } from '#main/lib/permissions/interactions/pending-approvals.ts';
import type { InteractionQuestion, PendingInteraction } from '#shared/chat-session/interactions.ts';
import { canonicalJson } from '#shared/json.ts';
import {
  type AgentInteractionAnswer,
  type AgentQuestion,
  describeAnswer,
  isAnswerTo,
} from '../responses/answers.ts';
import type { Acknowledgement, AnswerDisposition } from './agent-run.ts';
import type { RunReporter } from './run-output.ts';

const maxAnswerLength = 4000;

interface AskedInteraction {
  readonly id: string;
  readonly pending: PendingInteraction;
  /** Set for a question, which the application may answer. The user answers everything else. */
  readonly asked?: { readonly question: AgentQuestion; readonly index: number };
}

export interface InteractionAnswer {
  readonly interactionId: string;
  /** Identifies a repeated answer. */
  readonly clientResponseId: string;
  readonly response: AgentInteractionAnswer;
}

interface Deps {
  readonly append: RunReporter['append'];
  readonly respond: PendingApprovals['respond'];
}

/** Reports what a run waits for, one question at a time, and passes on the answers of the application. */
export class RunInteractions {
  readonly #deps: Deps;
  #open: AskedInteraction | undefined;
  /** The answers to the earlier questions of the same call, by their response keys. */
  #answers: Record<string, string> = {};
  #resolvedBy = '';
  readonly #accepted = new Map<string, { request: string; barrierSourceEventId: string }>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Reports what has changed in the conversation's pending interactions. */
  update(pending: readonly PendingInteraction[]): void {
    const key = this.#open?.pending.interactionKey;
    if (this.#open && !pending.some(({ interactionKey }) => interactionKey === key))
      this.#resolve();
    const next = pending.find(({ kind, questions }) => kind !== 'question' || questions?.length);
    if (!this.#open && next) this.#ask(next, 0);
  }

  answer(answer: InteractionAnswer): Acknowledgement<AnswerDisposition> {
    const { interactionId, clientResponseId, response } = answer;
    const request = canonicalJson([interactionId, response]);
    const known = this.#accepted.get(clientResponseId);
    if (known) {
      if (known.request !== request) return { disposition: 'conflict' };
      const { barrierSourceEventId } = known;
      return { disposition: 'already_accepted', barrierSourceEventId };
    }
    const { pending, asked } = this.#open?.id === interactionId ? this.#open : {};
    if (!pending || !asked) return { disposition: 'not_respondable' };
    if (pending.deadline && pending.deadline.expiresAt <= Date.now()) {
      return { disposition: 'expired' };
    }
    if (!isAnswerTo(asked.question, response)) return { disposition: 'type_mismatch' };
    const { responseKey } = pending.questions![asked.index]!;
    this.#answers[responseKey] = describeAnswer(asked.question, response);
    if (asked.index + 1 < pending.questions!.length) {
      this.#resolve();
      this.#ask(pending, asked.index + 1);
    } else {
      const updatedInput = { ...pending.toolInput, answers: this.#answers };
      const toolUseId = pending.interactionKey;
      const approval = { kind: 'approval', toolUseId, approved: true, updatedInput } as const;
      // The user may have answered first.
      if (!this.#deps.respond(approval, 'agent')) return { disposition: 'conflict' };
      if (this.#open?.id === interactionId) this.#resolve();
    }
    const barrierSourceEventId = this.#resolvedBy;
    this.#accepted.set(clientResponseId, { request, barrierSourceEventId });
    return { disposition: 'accepted', barrierSourceEventId };
  }

  #ask(pending: PendingInteraction, index: number): void {
    const { interactionKey, registeredAt, deadline, questions } = pending;
    if (index === 0) this.#answers = {};
    const id = pending.kind === 'question' ? `${interactionKey}:${index}` : interactionKey;
    const question = questions?.[index] && toAgentQuestion(id, questions[index]);
    this.#open = { id, pending, ...(question && { asked: { question, index } }) };
    const interaction = {
      id,
      createdAt: new Date(registeredAt).toISOString(),
      ...(deadline && { expiresAt: new Date(deadline.expiresAt).toISOString() }),
      ...(question
        ? { type: 'user_question', respondableBy: 'uvt', question }
        : describeRequest(id, pending)),
    };
    this.#deps.append('run.interaction.required', { interaction });
  }

  #resolve(): void {
    const interactionId = this.#open!.id;
    this.#open = undefined;
    this.#resolvedBy = this.#deps.append('run.interaction.resolved', { interactionId });
  }
}

/** Returns the question as the application gets it. The ids of its options start with `prefix`. */
export function toAgentQuestion(
  prefix: string,
  { question, header, options, multiSelect }: InteractionQuestion,
): AgentQuestion & { readonly prompt: string } {
  const prompt = question || header || '?';
  if (options.length === 0) {
    return { type: 'text', prompt, required: true, maxLength: maxAnswerLength };
  }
  const choices = options.map(({ label, description }, index) => ({
    id: `${prefix}:option:${index}`,
    label,
    ...(description && { description }),
  }));
  if (!multiSelect) return { type: 'single_select', prompt, options: choices };
  return {
    type: 'multi_select',
    prompt,
    options: choices,
    minItems: 0,
    maxItems: choices.length,
  };
}

function describeRequest(id: string, pending: PendingInteraction): Record<string, unknown> {
  const { kind, toolName, surfaceDetails, budget } = pending;
  if (kind === 'budget') {
    const count = budget?.limit ?? 0;
    const recentTools = budget?.recentTools.filter(Boolean) ?? [];
    const summary = { id, toolCallCount: count, threshold: count, recentTools };
    return { type: 'tool_budget', respondableBy: 'host', budget: summary };
  }
  const description = surfaceDetails?.title;
  const permission = { id, toolName: toolName || kind, ...(description && { description }) };
  return { type: 'permission', respondableBy: 'host', permission };
}
