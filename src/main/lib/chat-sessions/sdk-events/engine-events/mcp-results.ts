import { isRecord } from '#shared/json.ts';

export function isContentList(value: unknown): value is Record<string, unknown>[] {
  return (
    Array.isArray(value) && value.every((item) => isRecord(item) && typeof item.type === 'string')
  );
}

/** Returns the text of a result whose screenshot the host has already saved. Returns undefined for any other. */
export function projectHostSavedScreenshotText(value: unknown): string | undefined {
  const { content, _meta: meta } = isRecord(value) ? value : { content: value, _meta: undefined };
  if (!Array.isArray(content)) return undefined;
  const items = content.filter(isRecord);
  const isSaved =
    (isRecord(meta) && typeof meta['nuvikwork/hostScreenshotPath'] === 'string') ||
    items.some((item) => item.type === 'image' && typeof item._savedImagePath === 'string');
  if (!isSaved) return undefined;
  return items.flatMap(({ type, text }) => (type === 'text' ? [text] : [])).join('\n');
}

/** Returns the MCP fields of a tool's result, or undefined if it has none. */
export function normalizeSdkToolUseResult(value: unknown): Record<string, unknown> | undefined {
  if (!isRecord(value)) return undefined;
  const { content, structuredContent, _meta: meta, isError } = value;
  if (!isRecord(structuredContent) && !isRecord(meta) && !isContentList(content)) return undefined;
  const asBlocks = typeof content === 'string' ? [{ type: 'text', text: content }] : [];
  return {
    content: isContentList(content) ? content : asBlocks,
    ...(isRecord(structuredContent) && { structuredContent }),
    ...(isRecord(meta) && { _meta: meta }),
    ...(typeof isError === 'boolean' && { isError }),
  };
}
