import {
  getMessageById,
  getMessageSequenceEntries,
} from '#main/lib/data/messages/message-lookups.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import type { AgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import { cutText } from '#shared/cut-text.ts';
import { isSteeredMessage, type TaskStatus } from '#shared/messages/message.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import type { AgentOutputItem } from '../response-model.ts';
import type { PreviewRunEvent, ReliableRunEvent, RunEventType } from './agent-run.ts';

const maxErrorLength = 2000;

/** Reports what happens in one run. */
export interface RunReporter {
  /** Returns the id of the event. */
  readonly append: <Type extends RunEventType>(
    type: Type,
    payload: ReliableRunEvent<Type>['payload'],
  ) => string;
  readonly preview: (type: PreviewRunEvent['type'], payload: PreviewRunEvent['payload']) => void;
}

/** Collects what the agent writes and does in a run. The calls of its sub-agents are left out. */
export class RunOutput {
  readonly #reporter: RunReporter;
  #items: AgentOutputItem[] = [];
  #isReported = true;
  #textCount = 0;
  /** The item ids of the texts that are being written, by segment id. */
  readonly #openTexts = new Map<string, string>();

  constructor(reporter: RunReporter) {
    this.#reporter = reporter;
  }

  follow(event: AgentTurnEvent): void {
    const { append, preview } = this.#reporter;
    switch (event.type) {
      case 'assistant.delta':
        preview('output_text.delta', {
          itemId: this.#openText(event.segmentId),
          delta: event.text,
        });
        break;
      case 'assistant.segment-finalized': {
        const itemId = this.#openText(event.segmentId);
        this.#openTexts.delete(event.segmentId);
        const { text } = event.segment;
        this.#items.push(toMessageItem(itemId, text));
        append('run.output_text.done', { itemId, text });
        this.#isReported = false;
        this.report();
        break;
      }
      case 'tool.started': {
        const { id, name, parentToolUseId } = event.call;
        if (parentToolUseId !== null) break;
        const item = { id, type: 'tool_call', name, status: 'in_progress' } as const;
        this.#items.push(item);
        this.#isReported = false;
        append('run.tool_call.started', { item });
        break;
      }
      case 'tool.completed':
        if (this.#endCall(event.callId, 'completed')) {
          append('run.tool_call.completed', { toolCallId: event.callId });
        }
        break;
      case 'tool.failed':
      case 'tool.cancelled':
        if (this.#endCall(event.callId, 'failed')) {
          const reason = event.type === 'tool.failed' ? event.error : 'The tool call was cancelled';
          const message = cutText(reason, maxErrorLength);
          const error = { code: 'INTERNAL_ERROR', message } as const;
          append('run.tool_call.failed', { toolCallId: event.callId, error });
        }
        break;
      case 'turn.started':
      case 'turn.completed':
      case 'turn.failed':
      case 'turn.cancelled':
      case 'user.message':
      case 'tool.updated':
      case 'plan.updated':
      case 'form.available':
        break;
    }
  }

  /** Replaces the output with what was stored, for a run that was not followed from its start. */
  replace(items: readonly AgentOutputItem[]): void {
    this.#items = [...items];
    this.#isReported = items.length === 0;
  }

  /** Reports the whole output unless nothing has changed. */
  report(): void {
    if (this.#isReported) return;
    this.#isReported = true;
    this.#reporter.append('run.output_item.done', { output: this.#items });
  }

  #openText(segmentId: string): string {
    const itemId = this.#openTexts.get(segmentId) ?? `text-${(this.#textCount += 1)}`;
    this.#openTexts.set(segmentId, itemId);
    return itemId;
  }

  #endCall(id: string, status: 'completed' | 'failed'): boolean {
    const index = this.#items.findIndex((item) => item.type === 'tool_call' && item.id === id);
    const item = this.#items[index];
    if (item?.type !== 'tool_call') return false;
    this.#items[index] = { ...item, status };
    this.#isReported = false;
    return true;
  }
}

/** Returns what the conversation holds of the answer to a message, and how that ended. */
export function readStoredAnswer(
  subChatId: string,
  messageId: string,
): { output: AgentOutputItem[]; status: TaskStatus | undefined; error: string | undefined } {
  const answers = listAnswers(subChatId, messageId);
  const parts = answers.flatMap((answer) => answer.parts);
  const [error] = parts.flatMap((part) => {
    if (part.type === 'api-error') return [part.errorMessage];
    return part.type === 'error' ? [part.errorText] : [];
  });
  let textCount = 0;
  const output = parts.flatMap((part): AgentOutputItem[] => {
    if (part.type === 'text') return [toMessageItem(`text-${(textCount += 1)}`, part.text)];
    return isOwnToolCall(part) ? [toToolItem(part)] : [];
  });
  const status = answers.at(-1)?.metadata.taskStatus;
  return { output, status, error: error && cutText(error, maxErrorLength) };
}

/** A turn has several answers if messages have joined it. */
function listAnswers(subChatId: string, messageId: string): StoredMessage[] {
  const question = getMessageById(subChatId, messageId);
  const answers: StoredMessage[] = [];
  if (!question) return answers;
  for (const { id, sequence } of getMessageSequenceEntries(subChatId)) {
    if (sequence <= question.sequence) continue;
    const message = getMessageById(subChatId, id);
    if (message?.role === 'user' && !isSteeredMessage(message.metadata)) break;
    if (message?.role === 'assistant') answers.push(message);
  }
  return answers;
}

type ToolPart = Extract<MessagePart, { toolName: string; toolCallId: string }>;

function isOwnToolCall(part: MessagePart): part is ToolPart {
  return part.type.startsWith('tool-') && (part as ToolPart).parentToolUseId === undefined;
}

function toToolItem({ toolCallId, toolName, state }: ToolPart): AgentOutputItem {
  const status = state === 'output-available' ? 'completed' : 'failed';
  return { id: toolCallId, type: 'tool_call', name: toolName, status };
}

type OutputContent = Extract<AgentOutputItem, { type: 'message' }>['content'];

function toMessageItem(id: string, text: string): AgentOutputItem {
  const content: OutputContent = [{ type: 'output_text', text, annotations: [] }];
  return { id, type: 'message', role: 'assistant', status: 'completed', content };
}
