import { messagePartsToAgentResponseInput } from '#main/lib/chat-sessions/agent-input/response-input.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import { readTurnInput } from '#main/lib/data/turn-inputs/turn-input-rows.ts';
import { readContent, VISIBLE_QUEUE_STATES } from '#main/lib/data/turn-inputs/turn-input.ts';
import type { ReplayableEventType } from '#shared/apps/agents/response-events.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import {
  type AgentInputItem,
  type AgentOutputItem,
  type AgentResponse,
  isTerminalStatus,
} from '../../response-model.ts';
import type { TaskTurn } from './turn-rows.ts';

/** Returns a turn as the response that its application reads. */
export function projectTurn(turn: TaskTurn, latestSequenceNumber: number): AgentResponse {
  const { id, sessionId, status, createdAt, lifecycle } = turn;
  const { userMessageIds, unsubmittedInput, forkCheckpoint: _, ...details } = lifecycle;
  return {
    id,
    sessionId,
    agent: { source: 'host' },
    status,
    createdAt: new Date(createdAt).toISOString(),
    ...details,
    input: unsubmittedInput
      ? [...(readSentInput(turn) ?? unsubmittedInput)]
      : readInputs(turn, userMessageIds),
    output: readOutputs(turn),
    latestSequenceNumber,
  };
}

/** Returns the payload of an event, of which only a reference to the conversation is stored. */
export function readEventPayload(
  turn: TaskTurn,
  type: ReplayableEventType,
  {
    reference,
    project,
  }: {
    readonly reference: Readonly<Record<string, unknown>>;
    readonly project: () => AgentResponse;
  },
): Readonly<Record<string, unknown>> {
  const readers: Partial<Record<ReplayableEventType, () => Record<string, unknown>>> = {
    'response.created': () => ({ response: project() }),
    'response.input_submitted': () => ({
      ...reference,
      input: readInputs(turn, [String(reference.messageId)]),
    }),
    'response.output_text.done': () => ({ text: readText(readOutputs(turn)) }),
    'response.output_item.done': () => ({ output: readOutputs(turn) }),
  };
  return readers[type]?.() ?? reference;
}

/**
 * Returns what a message says now, because the user can edit it while it waits. Returns undefined if the conversation does
 * not hold it.
 */
export function readSentInput({
  subChatId,
  inputId,
}: Pick<TaskTurn, 'subChatId' | 'inputId'>): readonly AgentInputItem[] | undefined {
  const row = inputId === null ? undefined : readTurnInput(inputId);
  if (!row) return undefined;
  const isWaiting = VISIBLE_QUEUE_STATES.includes(row.state);
  const parts = isWaiting
    ? readContent(row).params.userMessageParts
    : getMessageById(subChatId, row.id)?.parts;
  return parts && toInputs(parts);
}

function toInputs(parts: readonly MessagePart[]): AgentInputItem[] {
  return messagePartsToAgentResponseInput(
    parts as Parameters<typeof messagePartsToAgentResponseInput>[0],
  );
}

function readInputs({ subChatId }: TaskTurn, messageIds: readonly string[]): AgentInputItem[] {
  return messageIds.flatMap((id) => toInputs(getMessageById(subChatId, id)?.parts ?? []));
}

/** Returns what the agent has written and done so far, as the conversation holds it. */
function readOutputs({ subChatId, assistantMessageIds, status }: TaskTurn): AgentOutputItem[] {
  const state = !isTerminalStatus(status)
    ? 'in_progress'
    : status === 'completed'
      ? status
      : 'incomplete';
  return assistantMessageIds.flatMap((id): AgentOutputItem[] => {
    const parts = getMessageById(subChatId, id)?.parts ?? [];
    const content = parts.flatMap((part) =>
      part.type === 'text' && part.text !== ''
        ? [{ type: 'output_text' as const, text: part.text, annotations: [] }]
        : [],
    );
    const message: AgentOutputItem[] =
      content.length > 0
        ? [{ id, type: 'message', role: 'assistant', status: state, content }]
        : [];
    return [...message, ...parts.flatMap(toToolCall)];
  });
}

type ToolPart = Extract<MessagePart, { toolName: string; toolCallId: string }>;

/** The calls of sub-agents are left out. */
function toToolCall(part: MessagePart): AgentOutputItem[] {
  if (!part.type.startsWith('tool-')) return [];
  const { toolCallId, toolName, state, parentToolUseId } = part as ToolPart;
  if (parentToolUseId !== undefined) return [];
  const statuses: Record<string, 'completed' | 'failed'> = {
    'output-available': 'completed',
    'output-error': 'failed',
  };
  const status = statuses[state] ?? 'in_progress';
  return [{ id: toolCallId, type: 'tool_call', name: toolName, status }];
}

function readText(output: readonly AgentOutputItem[]): string {
  return output
    .flatMap((item) => (item.type === 'message' ? item.content : []))
    .flatMap((part) => (part.type === 'output_text' ? [part.text] : []))
    .join('\n');
}
