import { isRecord } from '#shared/json.ts';
import { cutUncleanText, holdsTruncationMarker, OUTBOUND_TEXT_LIMIT } from './outbound-text.ts';

/** Stands in a frame for a value, or for a part of the frame, that could not be sent whole. */
export type TruncationEnvelope = { truncated: true; omittedBytes: number } & (
  | { reason: 'event-budget' }
  | { reason: 'preview-budget' | 'unserializable'; text: string }
);

export const DEPTH_LIMIT_TEXT = '⟨depth-limit⟩';
const unserializableText = '⟨unserializable⟩';

export const unserializable: TruncationEnvelope = {
  truncated: true,
  reason: 'unserializable',
  omittedBytes: 0,
  text: unserializableText,
};

export function isTruncationEnvelope(value: unknown): value is TruncationEnvelope {
  if (!isRecord(value) || value.truncated !== true) return false;
  const { reason, omittedBytes, text } = value;
  const hasCount = Number.isSafeInteger(omittedBytes) && Number(omittedBytes) >= 0;
  const keys = Object.keys(value).length;
  if (reason === 'event-budget') return hasCount && keys === 3;
  if (typeof text !== 'string' || keys !== 4) return false;
  if (reason === 'unserializable') return omittedBytes === 0 && text === unserializableText;
  return reason === 'preview-budget' && hasCount && holdsTruncationMarker(text);
}

const maxDepth = 12;
/** Only a small part of a long value can be sent, so the rest is not examined. */
const maxExaminedLength = 8 * OUTBOUND_TEXT_LIMIT;
const maxExaminedText = maxExaminedLength / 2;

interface Cleaning {
  clean: (text: string) => string;
  onRecord?: (record: Record<string, unknown>) => void;
}

/** Returns a copy with every text and every field name cleaned, and the number of bytes that were left out unread. */
export function cleanDeeply(
  value: unknown,
  { clean, onRecord }: Cleaning,
): { value: unknown; omittedBytes: number } {
  let left = maxExaminedLength;
  let omittedBytes = 0;
  const cleanText = (text: string): string => {
    const part = cutUncleanText(text, Math.min(maxExaminedText, Math.max(left, 64)));
    if (part !== text) omittedBytes += Buffer.byteLength(text) - Buffer.byteLength(part);
    left -= part.length;
    return clean(part);
  };
  /** Cleans a text together with its name, by which a password is recognised. */
  const cleanNamed = (name: string, text: string): string => {
    const label = `${name}: `;
    const cleaned = cleanText(label + text);
    return cleaned.startsWith(label) ? cleaned.slice(label.length) : cleanText(text);
  };
  const walk = (item: unknown, depth: number, name = ''): unknown => {
    left -= 8;
    if (typeof item === 'string') return name === '' ? cleanText(item) : cleanNamed(name, item);
    if (typeof item !== 'object' || item === null) return item;
    if (ArrayBuffer.isView(item)) return `⟨${item.byteLength} bytes⟩`;
    if ('toJSON' in item && typeof item.toJSON === 'function') return walk(item.toJSON(), depth);
    if (depth >= maxDepth) return DEPTH_LIMIT_TEXT;
    if (Array.isArray(item)) {
      const items: unknown[] = [];
      for (const element of item) {
        if (left <= 0) return [...items, { omittedItems: item.length - items.length }];
        // The value of a command's option follows its name.
        const previous: unknown = item[items.length - 1];
        const isOption = typeof previous === 'string' && /^--?[\w-]+$/.test(previous);
        items.push(walk(element, depth + 1, isOption ? previous : name));
      }
      return items;
    }
    const fields: [string, unknown][] = [];
    const names = Object.keys(item);
    for (const name of names) {
      if (left <= 0) {
        fields.push(['omittedFields', names.length - fields.length]);
        break;
      }
      const field = (item as Record<string, unknown>)[name];
      fields.push([cleanText(name), walk(field, depth + 1, name)]);
    }
    const record = Object.fromEntries(fields);
    onRecord?.(record);
    return record;
  };
  return { value: walk(value, 0), omittedBytes };
}
