import type { PromptMessage } from '#platform/agent-sdk/options.ts';
import type { ContentBlock } from '#shared/model-api/messages.ts';

interface UserMessageInput {
  /** The engine's session. */
  sessionId: string;
  /** The message's own id, by which the transcript knows it. */
  uuid?: string;
  /** The host's turn. */
  requestSetId?: string;
  prompt: string;
  images?: readonly ContentBlock[];
  /** What the host adds for this turn only. */
  literalContext?: string;
}

/** The message that starts a turn of the main session: images first, then the words. */
export function buildMainSessionUserMessage(input: UserMessageInput): PromptMessage {
  const { sessionId, uuid, requestSetId, prompt, images = [], literalContext } = input;
  const texts = [prompt, literalContext ?? ''].filter((text) => text.trim() !== '');
  const words = texts.map((text, index): ContentBlock => ({
    type: 'text',
    text: index > 0 ? `\n\n${text}` : text,
  }));
  return {
    type: 'user',
    session_id: sessionId,
    message: { role: 'user', content: [...images, ...words] },
    parent_tool_use_id: null,
    ...(uuid !== undefined && { uuid }),
    ...(requestSetId !== undefined && { request_set_id: requestSetId }),
  };
}
