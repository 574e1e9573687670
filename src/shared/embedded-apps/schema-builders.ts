import { isRecord } from '#shared/json.ts';

export interface FieldError {
  path: string;
  message: string;
}

/** A JSON Schema fragment together with the check that it describes. */
export interface SchemaPart {
  readonly schema: Record<string, unknown>;
  /** Returns the first error in the value, if any. `path` is the value's JSON pointer. */
  check(value: unknown, path: string): FieldError | undefined;
}

export function arrayOf(item: SchemaPart, minItems = 0, isUnique = false): SchemaPart {
  return {
    schema: {
      type: 'array',
      items: item.schema,
      minItems,
      ...(isUnique && { uniqueItems: true }),
    },
    check(value, path) {
      if (!Array.isArray(value) || value.length < minItems) {
        return { path, message: 'Expected an array of sufficient length' };
      }
      for (const [index, entry] of value.entries()) {
        const error = item.check(entry, `${path}/${index}`);
        if (error) return error;
      }
      const texts = new Set(isUnique ? value.map((entry) => JSON.stringify(entry)) : []);
      if (isUnique && texts.size < value.length)
        return { path, message: 'Expected unique entries' };
      return undefined;
    },
  };
}

export function objectOf(
  properties: Readonly<Record<string, SchemaPart>> = {},
  required: readonly string[] = [],
  extraFields: boolean | SchemaPart = true,
): SchemaPart {
  return {
    schema: {
      type: 'object',
      properties: Object.fromEntries(
        Object.entries(properties).map(([name, part]) => [name, part.schema]),
      ),
      required: [...required],
      additionalProperties: typeof extraFields === 'boolean' ? extraFields : extraFields.schema,
    },
    check(value, path) {
      if (!isRecord(value)) return { path, message: 'Expected an object' };
      const missing = required.find((name) => !Object.hasOwn(value, name));
      if (missing !== undefined) {
        return { path: `${path}/${escapePointer(missing)}`, message: 'Required field is missing' };
      }
      for (const [name, member] of Object.entries(value)) {
        const memberPath = `${path}/${escapePointer(name)}`;
        const part = Object.hasOwn(properties, name) ? properties[name] : extraFields;
        if (part === false) return { path: memberPath, message: 'Unexpected field' };
        const error = typeof part === 'object' ? part.check(member, memberPath) : undefined;
        if (error) return error;
      }
      return undefined;
    },
  };
}

export function escapePointer(segment: string): string {
  return segment.replaceAll('~', '~0').replaceAll('/', '~1');
}
