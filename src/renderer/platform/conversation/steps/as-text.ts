import { isRecord } from '#shared/json.ts';

/** Returns a tool's input or output as text: its text field if it has one, otherwise JSON. */
export function asText(value: unknown): string {
  if (typeof value === 'string') return value;
  if (value === undefined || value === null) return '';
  if (Array.isArray(value)) return value.map(asText).filter(Boolean).join('\n');
  if (!isRecord(value)) return JSON.stringify(value);
  for (const field of ['text', 'stdout', 'content', 'result']) {
    if (value[field] !== undefined) return asText(value[field]);
  }
  return JSON.stringify(value, null, 2);
}
