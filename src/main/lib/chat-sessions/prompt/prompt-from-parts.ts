import { annotationAgentInputContext } from '#shared/messages/annotations/compile.ts';
import { wrapAgentContentText } from '#shared/messages/agent-content.ts';
import { buildImageAttachmentMention } from '#shared/messages/image-mentions.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import { escapeAttribute, neutralizeHostTags, taggedBlock } from './host-tags.ts';
import { transformTextMentions } from './text-mentions.ts';

/** The words of a user message as the model reads them. */
export function buildMainSessionPromptFromParts(
  prompt: string,
  parts: readonly UserMessagePart[] = [],
): string {
  const words = parts.filter((part) => !isRuntimeReminder(part)).map(forModel);
  const blocks = parts.flatMap((part) => renderBlock(part, parts) ?? []);
  const text = [getUserMessageText(words, 'markdown').trim(), ...blocks]
    .filter((block) => block !== '')
    .join('\n\n');
  return text || neutralizeHostTags(prompt);
}

/** Only in text that the composer put together are there tokens and blocks of ours. */
function forModel(part: UserMessagePart): UserMessagePart {
  if (part.type === 'link') return { ...part, text: neutralizeHostTags(part.text) };
  if (part.type !== 'text') return part;
  const text = part.literal ? neutralizeHostTags(part.text) : transformTextMentions(part.text);
  return { ...part, text };
}

function renderBlock(part: UserMessagePart, parts: readonly UserMessagePart[]): string | undefined {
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
      return (
        part.data.filePath && transformTextMentions(buildImageAttachmentMention(part.data.filePath))
      );
    case 'data-annotation':
      return wrapAgentContentText(annotationAgentInputContext(part, parts));
    case 'text':
    case 'link':
    case 'data-annotation-resource':
    case 'plugin-runtime-reference':
    case 'skill-creation-request':
      return undefined;
  }
}

function describeFile(file: string): string {
  return `<user-attached-file file="${escapeAttribute(file)}"/>`;
}

/** Told to the model when it was written, and not again. */
function isRuntimeReminder(part: UserMessagePart): boolean {
  return (
    part.type === 'text' &&
    !part.literal &&
    /^\s*<system-reminder>[^]*<\/system-reminder>\s*$/.test(part.text)
  );
}
