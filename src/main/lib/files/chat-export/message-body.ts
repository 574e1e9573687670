import { collectAnnotationDisplayEntries } from '#shared/messages/annotations/display.ts';
import { getUserMessageText, isUserMessageInlinePart } from '#shared/messages/inline-parts.ts';
import { labelOfToken, mapMentionTokens } from '#shared/messages/mention-tokens.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { type ExportFormat, formatPartForExport, paragraph } from './part-text.ts';

/** Formats a message's parts for an exported document. */
export function formatMessageBodyForExport(
  parts: readonly MessagePart[],
  format: ExportFormat,
): string {
  // Text and links from one composer input are exported as a single text.
  const isComposed = parts.some((part) => 'editorBody' in part || part.type === 'link');
  const own = isComposed ? parts.filter(isUserMessageInlinePart) : [];
  const words = getUserMessageText(own, format === 'text' ? 'plain' : 'markdown');
  const rest = isComposed ? parts.filter((part) => !isUserMessageInlinePart(part)) : parts;
  return [
    ...[{ type: 'text' as const, text: words }, ...rest]
      .filter(({ type }) => !forAgent.has(type))
      .map((part) => formatPartForExport(part, format)),
    ...collectAnnotationDisplayEntries(parts).map(({ label, text }) =>
      paragraph(`${label}\n\n${text}`, format),
    ),
  ].join('');
}

/** Hold what the text around them already says, in a form for the agent. */
const forAgent: ReadonlySet<MessagePart['type']> = new Set([
  'browser-tab-selection',
  'data-annotation',
  'data-annotation-resource',
  'plugin-runtime-reference',
  'skill-creation-request',
]);

/** These mentions hold texts and images of their own, which a label would leave out. */
const withContent: readonly string[] = ['pasted', 'image', 'quote', 'diff', 'file-selection'];

/** Returns a part of a user's message with its mentions as the user saw them. */
export function showMentions(part: MessagePart): MessagePart {
  if (part.type !== 'text' || part.literal) return part;
  const pieces = mapMentionTokens(part.text, String, (token, source) =>
    withContent.includes(token.kind) ? source : (part.label ?? labelOfToken(token)),
  );
  return { ...part, text: pieces.join('') };
}
