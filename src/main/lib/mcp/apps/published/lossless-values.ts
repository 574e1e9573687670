import { isInteger, isLosslessNumber, isSafeNumber } from 'lossless-json';
import { isRecord } from '#shared/json.ts';

/** Marked when a value held a number that a JavaScript number cannot represent. */
export interface NumberFlags {
  isUnsafe: boolean;
}

/**
 * Turns what `lossless-json` has parsed into plain values. With `flags`, an integer that is too large becomes its
 * decimal text. Throws for any other number that would lose digits.
 */
export function reviveLosslessJsonValue(node: unknown, flags?: NumberFlags): unknown {
  if (isLosslessNumber(node)) return reviveNumber(node.value, flags);
  if (Array.isArray(node)) return node.map((item) => reviveLosslessJsonValue(item, flags));
  if (!isRecord(node)) return node;
  return Object.fromEntries(
    Object.entries(node).map(([name, value]) => [name, reviveLosslessJsonValue(value, flags)]),
  );
}

function reviveNumber(text: string, flags: NumberFlags | undefined): number | string {
  const value = Number(text);
  if (isSafeNumber(text) && Number.isFinite(value)) return value;
  if (!flags || !isInteger(text)) throw new Error('Unsafe MCP Apps numeric value');
  flags.isUnsafe = true;
  return String(BigInt(text));
}
