export interface InputPreview {
  json: string;
  omitted: number;
  reasons: readonly 'input_preview_truncated'[];
}

/**
 * Returns the newest messages that fit the budget, as JSON. If even the newest is too long, returns its
 * beginning.
 */
export function tailPreview(items: readonly unknown[], budgetBytes: number): InputPreview {
  if (items.length === 0) return { json: '[]', omitted: 0, reasons: [] };
  const kept: string[] = [];
  let bytes = 2;
  for (const item of items.toReversed()) {
    const json = toJson(item);
    bytes += Buffer.byteLength(json) + 1;
    if (bytes > budgetBytes) break;
    kept.unshift(json);
  }
  const omitted = items.length - kept.length;
  if (kept.length > 0) {
    const reasons = omitted > 0 ? (['input_preview_truncated'] as const) : [];
    return { json: `[${kept.join(',')}]`, omitted, reasons };
  }
  const newest = toJson(items.at(-1));
  const marker = {
    type: 'truncated',
    reason: 'message_exceeds_preview_budget',
    bytes: Buffer.byteLength(newest),
    preview: firstBytes(newest, Math.max(256, budgetBytes - 256)),
  };
  return { json: JSON.stringify([marker]), omitted, reasons: ['input_preview_truncated'] };
}

function toJson(value: unknown): string {
  return (JSON.stringify(value) as string | undefined) ?? 'null';
}

function firstBytes(text: string, count: number): string {
  const buffer = Buffer.from(text);
  let end = Math.min(count, buffer.length);
  // Do not cut a UTF-8 character in half.
  while (end < buffer.length && (buffer[end]! & 0xc0) === 0x80) end -= 1;
  return buffer.toString('utf8', 0, end);
}
