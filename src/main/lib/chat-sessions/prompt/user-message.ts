import type { PromptMessage } from '#platform/agent-sdk/options.ts';
import type { ContentImage } from '#shared/messages/media-parts.ts';
import type { ContentBlock } from '#shared/model-api/messages.ts';

interface UserMessageInput {
  /** The engine's session. */
  sessionId: string;
  /** The message's id in the transcript. */
  uuid?: string;
  /** The id of the host's turn. */
  requestSetId?: string;
  prompt: string;
  /** Attached images, already checked. They come before the prompt. */
  images?: readonly ContentBlock[];
  /** Images that take the place of their placeholders in the prompt. */
  contentImages?: readonly Pick<ContentImage, 'image_url'>[];
  /** Text that the host adds for this turn only. */
  literalContext?: string;
  customContext?: Record<string, unknown>;
  delivery?: Pick<PromptMessage, 'steering'>;
}

interface BlockMessage extends PromptMessage {
  message: { role: 'user'; content: ContentBlock[] };
}

const placeholder = /\uE000nk-agent-image:(\d+)\uE001/g;

/** Returns the marker for the content image with this index. */
export function inlineImagePlaceholder(index: number): string {
  return `\uE000nk-agent-image:${index}\uE001`;
}

/** Builds the message that starts a turn of the main session. */
export function buildMainSessionUserMessage(input: UserMessageInput): BlockMessage {
  const { sessionId, uuid, requestSetId, images = [], literalContext, customContext } = input;
  const blocks = buildContentBlocks(input.prompt, input.contentImages ?? []);
  if (literalContext) {
    blocks.push({
      type: 'text',
      text: blocks.length > 0 ? `\n\n${literalContext}` : literalContext,
    });
  }
  return {
    type: 'user',
    session_id: sessionId,
    message: { role: 'user', content: [...images, ...blocks] },
    parent_tool_use_id: null,
    ...(uuid !== undefined && { uuid }),
    ...(requestSetId !== undefined && { request_set_id: requestSetId }),
    ...(customContext && { custom_context: customContext }),
    ...input.delivery,
  };
}

/** Splits the prompt at its image placeholders. Throws if an image has no placeholder. */
function buildContentBlocks(
  prompt: string,
  contentImages: readonly Pick<ContentImage, 'image_url'>[],
): ContentBlock[] {
  if (contentImages.length === 0) return prompt.trim() ? [{ type: 'text', text: prompt }] : [];
  const blocks: ContentBlock[] = [];
  const used = new Set<number>();
  let position = 0;
  const addTextUpTo = (end: number): void => {
    if (end > position) blocks.push({ type: 'text', text: prompt.slice(position, end) });
  };
  for (const match of prompt.matchAll(placeholder)) {
    const index = Number(match[1]);
    const image = contentImages[index];
    if (!image) continue;
    addTextUpTo(match.index);
    blocks.push({ type: 'image', source: { type: 'url', url: image.image_url.url } });
    used.add(index);
    position = match.index + match[0].length;
  }
  if (used.size !== contentImages.length) {
    throw new Error('Content image is missing from the prepared prompt');
  }
  addTextUpTo(prompt.length);
  return blocks;
}
