import { getUserMessageText, isUserMessageInlinePart } from '#shared/messages/inline-parts.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { type ExportFormat, formatPartForExport } from './part-text.ts';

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
  return [{ type: 'text' as const, text: words }, ...rest]
    .map((part) => formatPartForExport(part, format))
    .join('');
}
