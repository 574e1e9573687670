import type { InteractionQuestion, PendingInteraction } from '#shared/chat-session/interactions.ts';
import { isRecord } from '#shared/json.ts';
import type { TaskStatus } from '#shared/messages/message.ts';
import type { McpTaskManager } from './task-manager.ts';

type TaskList = ReturnType<McpTaskManager['listAllTasks']>;
type TaskDetail = Awaited<ReturnType<McpTaskManager['getTaskDetail']>>;
type Pending = Pick<PendingInteraction, 'interactionKey' | 'kind' | 'questions' | 'toolName'>;

export const taskStatuses = ['running', 'completed', 'cancelled', 'failed', 'interrupted'] as const;
const executeOperations = [
  { operation: 'stop', description: 'Stop the task if it is still running.' },
  {
    operation: 'send_message',
    requiredParams: ['message'],
    description: 'Send a follow-up message to the task.',
  },
  {
    operation: 'respond',
    requiredParams: ['response'],
    optionalParams: ['message', 'answers'],
    description: 'Approve/deny a permission request or answer an AskUser request.',
  },
];

export function formatTaskListResult(
  { tasks, total }: TaskList,
  { sourceChatId, limit, offset }: { sourceChatId?: string; limit: number; offset: number },
) {
  return {
    scope: sourceChatId === undefined ? 'all' : 'source',
    sourceChatId,
    limit,
    offset,
    total,
    summary: summarizeTasks(tasks),
    tasks: tasks.map(({ chatId, ...task }) => ({
      key: `nuvikwork.tasks.${chatId}`,
      chatId,
      ...task,
      supportedActions: ['query', 'execute'],
      executeOperations: executeOperations.map(({ operation }) => operation),
    })),
  };
}

/** Counts the listed tasks by status. A task without a turn has none. */
export function summarizeTasks(tasks: readonly { status: TaskStatus | null }[]) {
  const count = (wanted: TaskStatus): number =>
    tasks.filter(({ status }) => status === wanted).length;
  return {
    total: tasks.length,
    ...Object.fromEntries(taskStatuses.map((status) => [status, count(status)])),
  };
}

export function formatTaskDetailResult(detail: TaskDetail) {
  const { chatId, name, createdAt, status, failure, totalMessages, sessionMemory } = detail;
  return {
    chatId,
    title: name,
    createdAt,
    status,
    failure,
    totalMessageCount: totalMessages,
    hasSessionMemorySummary: Boolean(sessionMemory),
    pendingRequest: extractRuntimePendingRequest(detail.pending),
    messages: detail.messages,
    executeOperations,
  };
}

/** Describes the first request that an agent can answer. Only the user can answer a confirmation. */
export function extractRuntimePendingRequest(pending: readonly Pending[]) {
  const request = pending.find(({ kind }) => kind !== 'confirmation');
  if (!request) return null;
  const { interactionKey: toolCallId, toolName, kind, questions = [] } = request;
  const respond = (response: string) => ({
    action: 'execute',
    params: { operation: 'respond', response },
  });
  if (kind === 'question') {
    return {
      type: 'ask_user_question',
      toolName,
      toolCallId,
      questions,
      response: respond('answer'),
      requiredParams: ['answers'],
      answerFormat: { questions: [{ selectedOptions: [] }] },
    };
  }
  return kind === 'budget'
    ? { type: 'tool_budget', toolName, toolCallId, response: respond('continue') }
    : { type: 'permission', toolName, toolCallId, response: respond('approve') };
}

/**
 * Maps the headers of questions to answers, which agents give by position or by header. Returns undefined if there is
 * no usable one.
 */
export function normalizeAnswers(
  answers: Record<string, unknown>,
  questions: readonly Pick<InteractionQuestion, 'header'>[],
): Record<string, string> | undefined {
  const { questions: positional } = answers;
  const given: [string, unknown][] = Array.isArray(positional)
    ? questions.map(({ header }, index) => [header, positional[index]])
    : Object.entries(answers);
  const usable = given.flatMap(([header, value]) => {
    const text = typeof value === 'string' ? value : joinOptions(value);
    return header && text ? [[header, text] as const] : [];
  });
  return usable.length > 0 ? Object.fromEntries(usable) : undefined;
}

function joinOptions(value: unknown): string | undefined {
  const options = isRecord(value) ? value.selectedOptions : undefined;
  return Array.isArray(options) && options.length > 0 ? options.join(', ') : undefined;
}
