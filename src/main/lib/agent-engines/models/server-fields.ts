import * as z from 'zod';
import { isRecord } from '#shared/json.ts';

export const filledText = z.string().min(1);
export const optionalText = filledText.optional().catch(undefined);
export const positiveInteger = z.int().positive();

/**
 * The fields of a record of the server, which spells names as `modelId` or `model_id`. The first form wins
 * where both are there, and null counts as absent.
 */
export function readFields(value: unknown): Record<string, unknown> | undefined {
  if (!isRecord(value)) return undefined;
  const fields: Record<string, unknown> = {};
  for (const [key, field] of Object.entries(value)) {
    const name = key.replaceAll(/_([a-z])/g, (_match, letter: string) => letter.toUpperCase());
    if (field !== null && (name === key || !(name in fields))) fields[name] = field;
  }
  return fields;
}

/** For what may be one record of several forms: its fields, or none. */
export function fieldsOf(value: unknown): Record<string, unknown> {
  return readFields(value) ?? {};
}

export function listOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}
