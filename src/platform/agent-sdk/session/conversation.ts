import type { SdkAssistantMessage, SdkUserMessage } from '#shared/model-api/sdk-messages.ts';
import type { ModelAnswer } from '../model/answer-builder.ts';
import type { ConversationMessage } from '../model/request.ts';

export type AnswerMessage = SdkAssistantMessage & { message: ModelAnswer };

/** Stores the messages between an agent and the model. */
export interface Conversation {
  /** The messages that are sent to the model. */
  readonly messages: readonly ConversationMessage[];
  append: (message: SdkUserMessage | AnswerMessage) => Promise<void>;
  /** Replaces all messages with the summary. */
  startOver: (summary: SdkUserMessage) => Promise<void>;
  /** Adds to the saved text of an answer that is still streaming. */
  keepPartial?: (uuid: string, text: string) => Promise<void>;
}

/** Keeps a sub-agent's conversation in memory, because it is not needed after the run. */
export class MemoryConversation implements Conversation {
  messages: ConversationMessage[] = [];

  async append({ message }: SdkUserMessage | AnswerMessage): Promise<void> {
    this.messages.push(message);
  }

  async startOver({ message }: SdkUserMessage): Promise<void> {
    this.messages = [message];
  }
}

export const interruptedCallText = 'The call was interrupted before it was finished.';
export const stoppedCallText = 'The user stopped this call before it was finished.';

/** Returns error results for the calls that have none, because servers reject a call without a result. */
export function interruptedResults(
  messages: readonly ConversationMessage[],
  text = interruptedCallText,
): SdkUserMessage['message'] | undefined {
  const start = messages.findLastIndex((message) => message.role === 'assistant');
  const answer = messages[start];
  if (!answer || typeof answer.content === 'string') return undefined;
  const finished = new Set<string>();
  for (const { content } of messages.slice(start + 1)) {
    if (typeof content === 'string') continue;
    for (const block of content) if (block.type === 'tool_result') finished.add(block.tool_use_id);
  }
  const open = answer.content.filter(
    (block) => block.type === 'tool_use' && !finished.has(block.id),
  );
  if (open.length === 0) return undefined;
  return {
    role: 'user',
    content: open.map((block) => ({
      type: 'tool_result',
      tool_use_id: String(block.id),
      content: text,
      is_error: true,
    })),
  };
}
