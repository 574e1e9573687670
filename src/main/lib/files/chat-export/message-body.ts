import { getUserMessageText, isUserMessageInlinePart } from '#shared/messages/inline-parts.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { type ExportFormat, formatPartForExport } from './part-text.ts';

/** What a message says, as a part of a document that people read without the application. */
export function formatMessageBodyForExport(
  parts: readonly MessagePart[],
  format: ExportFormat,
): string {
  // Texts and links that the user wrote in one go are one text.
  const isComposed = parts.some((part) => 'editorBody' in part || part.type === 'link');
  const own = isComposed ? parts.filter(isUserMessageInlinePart) : [];
  const words = getUserMessageText(own, format === 'text' ? 'plain' : 'markdown');
  const rest = isComposed ? parts.filter((part) => !isUserMessageInlinePart(part)) : parts;
  return [{ type: 'text' as const, text: words }, ...rest]
    .map((part) => formatPartForExport(part, format))
    .join('');
}
