import { isRecord } from '#shared/json.ts';
import type { EngineTokenUsage } from './engine-session.ts';
import { fieldsOf } from './wire-values.ts';

const acpNames = {
  input_tokens: 'inputTokens',
  output_tokens: 'outputTokens',
  cache_read_input_tokens: 'cachedReadTokens',
  cache_creation_input_tokens: 'cachedWriteTokens',
} as const;

function isTokenCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

/** Reads the token counts of a transcript entry. Throws if they are malformed. */
export function decodeUsage(value: unknown): EngineTokenUsage | undefined {
  if (value === undefined || value === null) return undefined;
  if (!isRecord(value)) throw new Error('Invalid lifecycle transcript usage');
  const counts = Object.keys(acpNames)
    .filter((name) => value[name] !== undefined)
    .map((name) => [name, value[name]] as const);
  if (!counts.every(([, count]) => isTokenCount(count))) {
    throw new Error('Invalid lifecycle token count');
  }
  return counts.length > 0 ? Object.fromEntries(counts) : undefined;
}

/** Reads the token counts in the response to a prompt, and drops malformed ones. */
export function readPromptUsage(usage: unknown): EngineTokenUsage | undefined {
  const counts = Object.entries(acpNames)
    .map(([name, acpName]) => [name, fieldsOf(usage)[acpName]] as const)
    .filter(([, count]) => isTokenCount(count));
  return decodeUsage(Object.fromEntries(counts));
}
