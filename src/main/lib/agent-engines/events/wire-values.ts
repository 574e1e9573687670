import * as z from 'zod';
import { isRecord } from '#shared/json.ts';

/** The key under which our own extensions of the protocol stand in `_meta`. */
export const HOST_METADATA_KEY = 'nuvikwork';

export const filledText = z.string().min(1);

/** Makes a field optional and drops an invalid value, so that it does not spoil its record. */
export function lenient<Schema extends z.ZodType>(schema: Schema) {
  return schema.optional().catch(undefined);
}

export function fieldsOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}

/** Returns the value if it is a text that is not empty. */
export function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

/** Returns the `_meta` of a wire record, if it has one. */
export function metadataOf(value: unknown): Record<string, unknown> | undefined {
  const metadata = fieldsOf(value)['_meta'];
  return isRecord(metadata) ? metadata : undefined;
}

export function hostMetadataOf(metadata: unknown): Record<string, unknown> {
  return fieldsOf(fieldsOf(metadata)[HOST_METADATA_KEY]);
}

/** Reads each item of a list and drops those that cannot be read. Any other value gives an empty list. */
export function readEach<Item>(list: unknown, read: (item: unknown) => Item | undefined): Item[] {
  if (!Array.isArray(list)) return [];
  return list.map((item) => read(item)).filter((item) => item !== undefined);
}

/** Returns a copy without the keys whose value is undefined. */
export function withoutUndefined<Fields extends object>(fields: Fields): Fields {
  return Object.fromEntries(
    Object.entries(fields).filter(([, value]) => value !== undefined),
  ) as Fields;
}
