import { isRecord } from '#shared/json.ts';
import { resolveHostMcpPermissionInvocation } from '#shared/mcp/permission-invocation.ts';
import type { ToolPart } from '#shared/messages/assistant-parts.ts';
import { inlinePartsToText } from '#shared/messages/inline-parts.ts';
import type { MessagePart } from '#shared/messages/parts.ts';

export type ExportFormat = 'markdown' | 'text';

/** Replaces binary data in exported JSON. */
export const OMITTED_VALUE = '[data omitted]';
const longestDataUrl = 256;

/** Formats one message part for an exported document. */
export function formatPartForExport(part: MessagePart, format: ExportFormat): string {
  if (part.type === 'text') {
    return paragraph(part.text || (extractTextFromValue(part) ?? ''), format);
  }
  const known = formatAttachmentPart(part, format) ?? formatSystemPart(part, format);
  if (known !== undefined) return known;
  if (part.type.startsWith('tool-')) return formatGenericToolPart(part as ToolPart, format);
  const text = extractTextFromValue(part);
  return text === undefined ? formatJsonSection(part.type, part, format) : paragraph(text, format);
}

/** Formats an attachment. Returns undefined for any other part. */
export function formatAttachmentPart(part: MessagePart, format: ExportFormat): string | undefined {
  const attachment = (kind: string, name = 'file', suffix = ''): string =>
    note(`${kind} \`${name}\`${suffix}`, `${kind.toLowerCase()} ${name}${suffix}`, format);
  if (part.type === 'data-image') {
    const { filePath, filename, url, mediaType } = part.data;
    const type = mediaType ? ` (${mediaType})` : '';
    return attachment('Attachment: image', filePath || filename || url || 'image', type);
  }
  if (part.type === 'data-file') {
    return attachment('Attachment: file', part.data.filePath ?? part.data.filename);
  }
  if (part.type === 'file-content') return attachment('Attached file content:', part.filePath);
  if (part.type === 'artifact') {
    if (part.metadata?.isRemoved) return '';
    return attachment('File', part.fileName ?? part.path ?? part.url);
  }
  if (part.type === 'artifact-link') {
    const { title, targetUrl: href } = part.eventData;
    const text = typeof title === 'string' ? title : href;
    const link = inlinePartsToText([{ type: 'link', text, href }], 'markdown');
    return note(`File ${link}`, `file ${text}: ${href}`, format);
  }
  if (part.type !== 'pasted-text-content') return undefined;
  const title = format === 'text' ? '[pasted text]' : '**Pasted text:**';
  const content = part.content ?? part.text ?? part.preview ?? '';
  return paragraph(title, format) + paragraph(content, format);
}

/** Formats a system notice. Returns undefined for any other part. */
export function formatSystemPart(part: MessagePart, format: ExportFormat): string | undefined {
  if (part.type === 'system-Compact') {
    return note('Conversation compacted.', 'conversation compacted', format);
  }
  const failure = readFailure(part);
  if (failure !== undefined) return note(`Error: ${failure}`, `error: ${failure}`, format);
  if (part.type !== 'permission-result') return undefined;
  const label = part.toolName === 'AutoReview' ? 'Auto review' : 'Permission';
  const verdict = part.approved ? 'approved' : 'denied';
  const command = part.command ? `: ${part.command}` : '';
  const words = `${verdict}${command}`;
  return note(`${label} ${words}`, `${label.toLowerCase()} ${words}`, format);
}

function readFailure(part: MessagePart): string | undefined {
  if (part.type === 'api-error') return part.errorMessage;
  return part.type === 'error' || part.type === 'auth-error' ? part.errorText : undefined;
}

/** Returns the tool that a part has called, or undefined if it holds only words of the agent. */
export function findCalledTool({ toolName, input }: ToolPart): string | undefined {
  if (toolName === 'Thinking' || toolName === 'TaskText') return undefined;
  return resolveHostMcpPermissionInvocation(toolName, input).toolName;
}

export function formatGenericToolPart(part: ToolPart, format: ExportFormat): string {
  const { toolName, output, errorText } = part;
  const tool = findCalledTool(part);
  if (tool === undefined) {
    return formatSection(toolName, extractTextFromValue(part.input) ?? '', format);
  }
  const { toolInput } = resolveHostMcpPermissionInvocation(toolName, part.input);
  const result = sanitizeExportValue(output);
  const texts = [
    describeValue(sanitizeExportValue(toolInput)),
    extractTextFromValue(result) ?? describeValue(result),
    errorText,
  ];
  return formatSection(`Tool: ${tool}`, texts.filter(Boolean).join('\n\n'), format);
}

/** Writes each field of a value on a line of its own. */
function describeValue(value: unknown): string {
  if (Array.isArray(value)) return value.map(describeValue).filter(Boolean).join('\n');
  if (!isRecord(value)) return extractTextFromValue(value) ?? '';
  return Object.entries(value)
    .map(([name, field]) => [name, describeValue(field).replaceAll('\n', '\n  ')])
    .flatMap(([name, text]) => (text ? `${name}: ${text}` : []))
    .join('\n');
}

export function formatJsonSection(title: string, value: unknown, format: ExportFormat): string {
  return formatSection(title, JSON.stringify(sanitizeExportValue(value), null, 2), format, 'json');
}

function formatSection(title: string, text: string, format: ExportFormat, language = ''): string {
  if (format === 'text') return `[${title}]\n${text}\n`;
  // The fence must be longer than any fence in the content, which would otherwise close it.
  const inner = text.match(/`{3,}/g) ?? [];
  const fence = '`'.repeat(Math.max(2, ...inner.map((marks) => marks.length)) + 1);
  return `**${title}**\n\n${fence}${language}\n${text}\n${fence}\n\n`;
}

/** Returns the readable text in a value, if any. */
export function extractTextFromValue(value: unknown): string | undefined {
  if (typeof value === 'string') return value;
  if (typeof value === 'number' || typeof value === 'boolean') return String(value);
  if (Array.isArray(value)) {
    return value.map(extractTextFromValue).filter(Boolean).join('\n') || undefined;
  }
  if (!isRecord(value)) return undefined;
  const text = [value.text, value.message, value.error].find((field) => typeof field === 'string');
  if (typeof text === 'string' && (text !== '' || !Array.isArray(value.content))) return text;
  return Array.isArray(value.content) ? extractTextFromValue(value.content) : undefined;
}

/** Returns a copy of the value with binary data replaced by `OMITTED_VALUE`. */
export function sanitizeExportValue(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sanitizeExportValue);
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => {
      const isData =
        typeof item === 'string' && item.startsWith('data:') && item.length > longestDataUrl;
      return [key, key === 'base64Data' || isData ? OMITTED_VALUE : sanitizeExportValue(item)];
    }),
  );
}

export function paragraph(text: string, format: ExportFormat): string {
  return text && text + (format === 'text' ? '\n' : '\n\n');
}

function note(markdown: string, text: string, format: ExportFormat): string {
  return paragraph(format === 'text' ? `[${text}]` : `> ${markdown}`, format);
}
