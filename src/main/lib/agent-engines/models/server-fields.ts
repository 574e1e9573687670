import * as z from 'zod';
import { isRecord } from '#shared/json.ts';

export const filledText = z.string().min(1);
export const optionalText = filledText.optional().catch(undefined);
export const positiveInteger = z.int().positive();

/** Returns a server record with camel-case keys. `modelId` wins over `model_id`, and null counts as absent. */
export function readFields(value: unknown): Record<string, unknown> | undefined {
  if (!isRecord(value)) return undefined;
  const fields: Record<string, unknown> = {};
  for (const [key, field] of Object.entries(value)) {
    const name = key.replaceAll(/_([a-z])/g, (_match, letter: string) => letter.toUpperCase());
    if (field !== null && (name === key || !(name in fields))) fields[name] = field;
  }
  return fields;
}

/** Works like `readFields`, but returns an empty record for any other value. */
export function fieldsOf(value: unknown): Record<string, unknown> {
  return readFields(value) ?? {};
}

/** Returns a field's values under its camel-case and its snake-case name, either of which may be unreadable. */
export function valuesOf(value: unknown, name: string): readonly unknown[] {
  const record = isRecord(value) ? value : {};
  return [record[name], record[name.replaceAll(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)]];
}

export function listOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}
