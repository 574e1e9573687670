import { isRecord } from '#shared/json.ts';
import { getUserMessageText, isUserMessageInlinePart } from '#shared/messages/inline-parts.ts';
import type { ToolPart } from '#shared/messages/assistant-parts.ts';
import type { MessagePart } from '#shared/messages/parts.ts';

export type ExportFormat = 'markdown' | 'text';

const omittedValue = '[data omitted]';
const longestDataUrl = 256;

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

function formatPartForExport(part: MessagePart, format: ExportFormat): string {
  const paragraph = (text: string): string => text && text + (format === 'text' ? '\n' : '\n\n');
  const note = (markdown: string, text: string): string =>
    paragraph(format === 'text' ? `[${text}]` : `> ${markdown}`);
  const attachment = (kind: string, name: string, suffix = ''): string =>
    note(`${kind} \`${name}\`${suffix}`, `${kind.toLowerCase()} ${name}${suffix}`);
  if (part.type === 'data-image') {
    const { filePath, filename, url, mediaType } = part.data;
    const type = mediaType ? ` (${mediaType})` : '';
    return attachment('Attachment: image', filePath || filename || url || 'image', type);
  }
  if (part.type === 'data-file') {
    return attachment('Attachment: file', part.data.filePath ?? part.data.filename ?? 'file');
  }
  if (part.type === 'artifact') {
    return attachment('File', part.fileName ?? part.path ?? part.url ?? 'file');
  }
  if (part.type === 'file-content') return attachment('Attached file content:', part.filePath);
  if (part.type === 'pasted-text-content') {
    const title = format === 'text' ? '[pasted text]' : '**Pasted text:**';
    return paragraph(title) + paragraph(part.content ?? part.text ?? part.preview ?? '');
  }
  if (part.type === 'permission-result') {
    const label = part.toolName === 'AutoReview' ? 'Auto review' : 'Permission';
    const verdict = part.approved ? 'approved' : 'denied';
    const command = part.command ? `: ${part.command}` : '';
    return note(`${label} ${verdict}${command}`, `${label.toLowerCase()} ${verdict}${command}`);
  }
  if (part.type === 'system-Compact') {
    return note('Conversation compacted.', 'conversation compacted');
  }
  if (part.type.startsWith('tool-')) return formatToolPart(part as ToolPart, format);
  const text = extractTextFromValue(part);
  return text === undefined ? formatJsonSection(part.type, part, format) : paragraph(text);
}

function formatToolPart(part: ToolPart, format: ExportFormat): string {
  const { toolName, input, output, errorText } = part;
  return formatJsonSection(`Tool: ${toolName}`, { input, output, errorText }, format);
}

function formatJsonSection(title: string, value: unknown, format: ExportFormat): string {
  const json = JSON.stringify(sanitizeExportValue(value), null, 2);
  if (format === 'text') return `[${title}]\n${json}\n`;
  // Longer than any fence inside, so that none of them ends this one.
  const inner = json.match(/`{3,}/g) ?? [];
  const fence = '`'.repeat(Math.max(2, ...inner.map((marks) => marks.length)) + 1);
  return `**${title}**\n\n${fence}json\n${json}\n${fence}\n\n`;
}

/** The readable text of a value of any kind. */
function extractTextFromValue(value: unknown): string | undefined {
  if (typeof value === 'string') return value;
  if (typeof value === 'number' || typeof value === 'boolean') return String(value);
  if (Array.isArray(value)) {
    return value.map(extractTextFromValue).filter(Boolean).join('\n') || undefined;
  }
  if (!isRecord(value)) return undefined;
  const text = [value.text, value.message, value.error].find((field) => typeof field === 'string');
  if (typeof text === 'string') return text;
  return Array.isArray(value.content) ? extractTextFromValue(value.content) : undefined;
}

/** The same value without images and other data that nobody can read in a document. */
export function sanitizeExportValue(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sanitizeExportValue);
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => {
      const isData =
        typeof item === 'string' && item.startsWith('data:') && item.length > longestDataUrl;
      return [key, key === 'base64Data' || isData ? omittedValue : sanitizeExportValue(item)];
    }),
  );
}
