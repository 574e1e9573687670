import type { SdkAssistantMessage, SdkUserMessage } from '#shared/model-api/sdk-messages.ts';
import type { ModelAnswer } from '../model/answer-builder.ts';
import type { ConversationMessage } from '../model/request.ts';

export type AnswerMessage = SdkAssistantMessage & { message: ModelAnswer };

/** What an agent and the model have said to each other. */
export interface Conversation {
  /** What the model is shown. */
  readonly messages: readonly ConversationMessage[];
  append: (message: SdkUserMessage | AnswerMessage) => Promise<void>;
  /** The model forgets everything but this summary. */
  startOver: (summary: SdkUserMessage) => Promise<void>;
  /** Keeps the text so far of an answer that is still being written. */
  keepPartial?: (uuid: string, text: string) => Promise<void>;
}

/** The conversation of a sub-agent ends with its work. */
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

/** Closes the calls that have no result, which the model would not accept, and says so. */
export function interruptedResults(
  messages: readonly ConversationMessage[],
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
      content: interruptedCallText,
      is_error: true,
    })),
  };
}
