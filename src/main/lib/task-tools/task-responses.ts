import * as z from 'zod';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import { isToolAllowedByPolicy } from '#main/lib/permissions/guarded-turn.ts';
import type { SettledInteraction } from '#main/lib/permissions/interactions/interaction-settlement.ts';
import { getTurnMode } from '#main/lib/permissions/turn-mode.ts';
import type {
  InteractionQuestion,
  InteractionResponse,
  PendingInteraction,
} from '#shared/chat-session/interactions.ts';
import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';
import { createToolDenial, normalizeToolDenialMessage } from '#shared/chat-session/tool-denial.ts';
import { isRecord } from '#shared/json.ts';

export const respondActions = ['approve', 'deny', 'answer', 'continue', 'bypass', 'abort'] as const;

export interface TaskReply {
  action: (typeof respondActions)[number];
  message?: string;
  answers?: unknown;
}

/** What the responding agent may do itself. */
interface Authority extends Pick<RunningTurn, 'mode' | 'policy'> {
  permissionMode: PermissionMode;
}

const approvalKinds = ['permission', 'repeated-tool', 'confirmation'] as const;

const kindsOfActions: Record<TaskReply['action'], readonly PendingInteraction['kind'][]> = {
  approve: approvalKinds,
  bypass: approvalKinds,
  deny: [...approvalKinds, 'question'],
  answer: ['question'],
  continue: ['budget'],
  abort: ['budget'],
};

const nonBlank = z.string().regex(/\S/);
const answerSchema = z.union([
  nonBlank.transform((text) => [text]),
  z
    .object({ selectedOptions: z.array(nonBlank).min(1) })
    .transform((value) => value.selectedOptions),
]);

/** Returns the response to the oldest request that the action fits. Throws if the agent may not give it. */
export function toInteractionResponse(
  { action, message, answers }: TaskReply,
  pending: readonly PendingInteraction[],
  authority: Authority,
): InteractionResponse {
  const request = pending.find(({ kind }) => kindsOfActions[action].includes(kind));
  if (!request) throw new Error(`The task waits for nothing that "${action}" applies to`);
  const toolUseId = request.interactionKey;
  if (action === 'deny') return { kind: 'approval', toolUseId, approved: false, message };
  if (action === 'abort') return { kind: 'budget', toolUseId, choice: action };
  if (action === 'answer') {
    const updatedInput = { answers: toKeyedAnswers(answers, request.questions ?? []) };
    return { kind: 'approval', toolUseId, approved: true, updatedInput };
  }
  if (!mayGrant(request, authority)) {
    throw new Error('Only the user can allow this. Ask them to open the task and decide there');
  }
  if (action === 'continue') return { kind: 'budget', toolUseId, choice: action };
  return {
    kind: 'approval',
    toolUseId,
    approved: true,
    scope: action === 'bypass' ? 'task' : 'once',
  };
}

/** Settles a task's request as refused by the task that has started it, and not by the user. */
export function createParentTaskDeniedResolution(message?: string): SettledInteraction {
  const fallback =
    'The parent task declined this child request. Revise the approach or ask the parent task for guidance.';
  const text = normalizeToolDenialMessage(message, fallback);
  const denial = createToolDenial('policy-blocked', text, { reasonCode: 'subtask.parent-denied' });
  return { approved: false, denial, message: denial.message, settlementReason: 'resolved' };
}

/** Returns whether the agent could make the same call itself without anybody being asked. */
function mayGrant(
  request: PendingInteraction,
  { permissionMode, mode, policy }: Authority,
): boolean {
  const { kind, toolName, isDemanded } = request;
  if (getTurnMode(policy, permissionMode) !== 'full_access' || mode === 'plan') return false;
  if (kind === 'confirmation' || !isToolAllowedByPolicy(policy, [toolName])) return false;
  return !isDemanded;
}

function toKeyedAnswers(
  response: unknown,
  questions: InteractionQuestion[],
): Record<string, string> {
  const byText = questionAnswers(response, questions);
  if (!byText) throw new Error('Invalid answers: name each question by its text or its header');
  return Object.fromEntries(
    questions
      .filter(({ question }) => Object.hasOwn(byText, question))
      .map(({ question, responseKey }) => [responseKey, byText[question]!]),
  );
}

/** Maps question texts to answers. Returns undefined if there is none, or if any is invalid or ambiguous. */
export function questionAnswers(
  response: unknown,
  questions: readonly InteractionQuestion[],
): Record<string, string> | undefined {
  if (!isRecord(response)) return undefined;
  const given: [InteractionQuestion[], unknown][] = Array.isArray(response.questions)
    ? response.questions.map((value, index) => [questions.slice(index, index + 1), value])
    : Object.entries(response).map(([key, value]) => [
        questions.filter(({ question, header }) => key === question || key === header),
        value,
      ]);
  const answers = new Map<string, string>();
  for (const [[asked, ...others], value] of given) {
    const { data: choices } = answerSchema.safeParse(value);
    if (!asked || others.length > 0 || !choices || answers.has(asked.question)) return undefined;
    if (choices.length > 1 && !asked.multiSelect) return undefined;
    answers.set(asked.question, choices.join(', '));
  }
  return answers.size > 0 ? Object.fromEntries(answers) : undefined;
}
