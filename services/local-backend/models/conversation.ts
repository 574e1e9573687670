import { stripSdkInjectedBlocks } from '#shared/messages/hidden-context.ts';
import type { ContentBlock, MessagesRequest, ModelMessage } from '#shared/model-api/messages.ts';

export interface ToolOutcome {
  input: Record<string, unknown>;
  text: string;
  isError: boolean;
}

/** Holds what the practice model reads from a request. */
export interface Conversation {
  /** The user's latest message. */
  question: string;
  /** True if the model has not answered anything yet. */
  isFirst: boolean;
  /** The results of the tools that were called since the question, in order. */
  outcomes: ToolOutcome[];
}

/** Matches a message that only asks for the rest of the answer before it. */
const continuation =
  /^(?:please )?(?:continue|go on|carry on)\b.{0,30}$|^请?(?:从中断的地方)?继续.{0,5}$/i;

export function readConversation({ messages }: MessagesRequest): Conversation {
  const questions = messages.flatMap((message, index) => {
    const text = message.role === 'user' ? questionOf(message) : '';
    return text ? [{ index, text }] : [];
  });
  const last = questions.at(-1);
  const continued = questions.findLast(({ text }) => !continuation.test(text));
  const asked = continued ?? last;
  if (!asked || !last) return { question: '', isFirst: true, outcomes: [] };
  const earlier = readOutcomes(messages.slice(asked.index + 1, last.index + 1));
  return {
    question: asked.text,
    isFirst: messages.slice(0, asked.index).every(({ role }) => role === 'user'),
    // What failed or was stopped before the user said "continue" is done again.
    outcomes: [
      ...earlier.filter(({ isError }) => !isError),
      ...readOutcomes(messages.slice(last.index + 1)),
    ],
  };
}

/**
 * Returns the last text of the message, without system reminders. Earlier texts are questions that got no
 * answer.
 */
function questionOf({ content }: ModelMessage): string {
  const texts = typeof content === 'string' ? [content] : content.map(textOf);
  return texts.map((text) => stripSdkInjectedBlocks(text).trim()).findLast(Boolean) ?? '';
}

function readOutcomes(messages: ModelMessage[]): ToolOutcome[] {
  const blocks = messages.flatMap(({ content }) => (typeof content === 'string' ? [] : content));
  return blocks
    .filter((block) => block.type === 'tool_result')
    .map((result) => {
      const call = blocks.find(
        (block) => block.type === 'tool_use' && block.id === result.tool_use_id,
      );
      const { content = '' } = result;
      return {
        input: call?.type === 'tool_use' ? call.input : {},
        text: typeof content === 'string' ? content : content.map(textOf).join('\n'),
        isError: result.is_error === true,
      };
    });
}

function textOf(block: ContentBlock): string {
  return block.type === 'text' ? block.text : '';
}
