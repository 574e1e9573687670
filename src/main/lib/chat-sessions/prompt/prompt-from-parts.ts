import { annotationPromptContext } from '#shared/messages/annotations/compile.ts';
import { normalizeUserMessageAnnotationParts } from '#shared/messages/annotations/normalize.ts';
import { buildImageAttachmentMention } from '#shared/messages/image-mentions.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import type { Media } from '#shared/messages/media-parts.ts';
import { numberImages } from '#shared/messages/message-media.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import { escapeAttribute, neutralizeHostTags, taggedBlock } from './host-tags.ts';
import { transformTextMentions } from './text-mentions.ts';
import { inlineImagePlaceholder } from './user-message.ts';

/** Returns the text that the model reads for a user message. Inline images become placeholders. */
export function buildMainSessionPromptFromParts(
  prompt: string,
  allParts: readonly UserMessagePart[] = [],
): string {
  if (isWidgetResponse(prompt, allParts)) return prompt;
  const parts = normalizeUserMessageAnnotationParts(allParts);
  let imageCount = 0;
  const words = parts
    .filter((part) => !isRuntimeReminder(part))
    .map((part): UserMessagePart => {
      if (part.type === 'image_url')
        return { type: 'text', text: inlineImagePlaceholder(imageCount++) };
      if (part.type !== 'data-annotation') return forModel(part);
      // The annotation keeps its place, because the text around it may refer to it.
      return { type: 'text', text: annotationPromptContext(part, parts) };
    });
  const blocks = numberImages(parts).flatMap(
    // Inline images shift the positions, so a transcript could not match the tags to its images.
    ([part, { imageIndex }]) => renderBlock(part, imageCount > 0 ? undefined : imageIndex) ?? [],
  );
  const text = [getUserMessageText(words, 'markdown').trim(), ...blocks]
    .filter((block) => block !== '')
    .join('\n\n');
  return text || neutralizeHostTags(prompt);
}

/** Expands mentions in text that the composer built, and escapes text that the user typed. */
function forModel(part: UserMessagePart): UserMessagePart {
  if (part.type === 'link') return { ...part, text: neutralizeHostTags(part.text) };
  if (part.type !== 'text') return part;
  const text = part.literal ? neutralizeHostTags(part.text) : transformTextMentions(part.text);
  return { ...part, text };
}

function renderBlock(part: UserMessagePart, imageIndex: number | undefined): string | undefined {
  switch (part.type) {
    case 'pasted-text-content': {
      const content = part.text ?? part.content ?? '';
      return content.trim() ? taggedBlock('user-pasted-text', {}, content) : undefined;
    }
    case 'file-content':
      return taggedBlock('user-attached-file', { file: part.filePath }, part.content);
    case 'data-file':
      return part.data.filePath && describeFile(part.data.filePath);
    case 'data-image':
      return describeImage(part.data, imageIndex);
    case 'data-annotation':
    case 'text':
    case 'link':
    case 'image_url':
    case 'data-annotation-resource':
    case 'plugin-runtime-reference':
    case 'skill-creation-request':
    case 'browser-tab-selection':
      return undefined;
  }
}

function describeImage(
  { filePath, source }: Media,
  ordinal: number | undefined,
): string | undefined {
  const local = source && ordinal !== undefined ? { source, ordinal } : undefined;
  return filePath && transformTextMentions(buildImageAttachmentMention(filePath, local));
}

function describeFile(file: string): string {
  return `<user-attached-file file="${escapeAttribute(file)}"/>`;
}

/** A widget's response is structured data, so it must reach the model unchanged. */
function isWidgetResponse(prompt: string, [part, ...rest]: readonly UserMessagePart[]): boolean {
  const isWholeMessage = rest.length === 0 && part?.type === 'text' && part.text === prompt;
  return isWholeMessage && !part.literal && isWidgetResponseText(prompt);
}

function isWidgetResponseText(text: string): boolean {
  return /^\s*<widget-response\b[^]*<\/widget-response>\s*$/.test(text);
}

/** A stored reminder applied only to the turn that it was written for. */
function isRuntimeReminder(part: UserMessagePart): boolean {
  return part.type === 'text' && !part.literal && isRuntimeReminderText(part.text);
}

function isRuntimeReminderText(text: string): boolean {
  return /^\s*<system-reminder>[^]*<\/system-reminder>\s*$/.test(text);
}
