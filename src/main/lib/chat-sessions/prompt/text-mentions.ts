import { renderImageAttachmentMention } from '#shared/messages/image-mentions.ts';
import { findMentionTokens } from '#shared/messages/mention-tokens.ts';
import { taggedBlock } from './host-tags.ts';
import { protectSelectedTextMentions } from './selected-text.ts';

/** Expands the mentions of selections, pasted text and images. Throws if a file selection is malformed. */
export function transformTextMentions(text: string): string {
  const { prompt, restore } = protectSelectedTextMentions(text);
  return restore(expandAttachments(prompt));
}

function expandAttachments(text: string): string {
  let result = '';
  let position = 0;
  for (const { kind, body, start, end } of findMentionTokens(text)) {
    if (kind !== 'pasted' && kind !== 'image') continue;
    const content = kind === 'image' ? renderImageAttachmentMention(body) : renderPastedText(body);
    result += text.slice(position, start) + content;
    position = end;
  }
  return result + text.slice(position);
}

/** The body is "size:content|file name". The content may hold a "|", the name may not. */
function renderPastedText(body: string): string {
  const [, size, content, file] = /^([^:]*):(.*)\|([^|]*)$/s.exec(body) ?? [];
  if (size === undefined || content === undefined || file === undefined) return body;
  return taggedBlock('user-pasted-text', { file, size: `${size} bytes` }, content);
}
