import type { StandardSchemaV1 } from '@modelcontextprotocol/client';
import { copyJson, validateJson, type ValidationResult } from '#shared/embedded-apps/json-data.ts';
import { type LocalSchema, localSchema } from '#shared/embedded-apps/local-schema.ts';
import {
  matchesSchema,
  validateObjectSchema,
  validateToolSchema,
} from '#shared/embedded-apps/tool-schemas.ts';
import type { JsonValue } from '#shared/json.ts';

export interface SchemaValidator {
  validate: (value: unknown) => ValidationResult<JsonValue>;
}

const kinds = {
  object: { check: validateObjectSchema, subject: 'Object schema', name: 'object schema' },
  tool: { check: validateToolSchema, subject: 'Tool schema', name: 'tool schema' },
};

function createValidator(schema: unknown, kind: keyof typeof kinds): SchemaValidator {
  const { check, subject, name } = kinds[kind];
  const checked = check(schema);
  if (!checked.valid) throw new TypeError(`${subject} is invalid.`);
  let prepared: LocalSchema;
  try {
    prepared = localSchema(checked.value);
  } catch (cause) {
    const error = new Error(`${subject} validator could not be prepared.`, { cause });
    error.name = 'SchemaPreparationError';
    throw error;
  }
  return {
    validate(value) {
      const json = validateJson(value);
      if (!json.valid) return json;
      try {
        if (matchesSchema(json.value, prepared)) return json;
        return { valid: false, path: '', message: `Value does not match the ${name}.` };
      } catch {
        return { valid: false, path: '', message: 'Value could not be validated.' };
      }
    },
  };
}

/** Returns a validator for objects that a JSON Schema describes. Rejects if the schema is invalid. */
export async function createObjectSchemaValidator(schema: unknown): Promise<SchemaValidator> {
  return createValidator(schema, 'object');
}

/** Returns a validator for the input or the output of a tool. Rejects if the schema is invalid. */
export async function createToolSchemaValidator(schema: unknown): Promise<SchemaValidator> {
  return createValidator(schema, 'tool');
}

type SchemaAdapter = StandardSchemaV1<unknown, unknown> & {
  readonly '~standard': {
    readonly jsonSchema: { readonly input: () => JsonValue; readonly output: () => JsonValue };
  };
};

/** Wraps a JSON Schema in the interface that validation libraries share. It is compiled at its first use. */
export function toStandardSchema(
  schema: unknown,
  load: (schema: unknown) => Promise<SchemaValidator> = createObjectSchemaValidator,
): SchemaAdapter {
  const json = validateJson(schema);
  if (!json.valid) throw new TypeError('Expected a JSON Schema');
  let validator: Promise<SchemaValidator> | undefined;
  const copy = (): JsonValue => copyJson(json.value);
  return {
    '~standard': {
      version: 1,
      vendor: 'nuvikwork',
      async validate(value) {
        validator ??= load(json.value);
        const result = (await validator).validate(value);
        if (result.valid) return { value: result.value };
        return { issues: [{ message: result.message ?? 'Invalid value' }] };
      },
      jsonSchema: { input: copy, output: copy },
    },
  };
}
