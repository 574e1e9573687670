import { validate } from '@cfworker/json-schema';
import applicator from 'ajv/dist/refs/json-schema-2020-12/meta/applicator.json' with { type: 'json' };
import content from 'ajv/dist/refs/json-schema-2020-12/meta/content.json' with { type: 'json' };
import core from 'ajv/dist/refs/json-schema-2020-12/meta/core.json' with { type: 'json' };
import format from 'ajv/dist/refs/json-schema-2020-12/meta/format-annotation.json' with { type: 'json' };
import metadata from 'ajv/dist/refs/json-schema-2020-12/meta/meta-data.json' with { type: 'json' };
import unevaluated from 'ajv/dist/refs/json-schema-2020-12/meta/unevaluated.json' with { type: 'json' };
import validation from 'ajv/dist/refs/json-schema-2020-12/meta/validation.json' with { type: 'json' };
import schema from 'ajv/dist/refs/json-schema-2020-12/schema.json' with { type: 'json' };
import { isRecord, type JsonValue } from '#shared/json.ts';
import { validateJson, type ValidationResult } from './json-data.ts';
import { type LocalSchema, localSchema } from './local-schema.ts';

/** A JSON Schema document with an object root. */
export type ObjectSchema = { [keyword: string]: JsonValue };

let metaSchema: LocalSchema | undefined;

/** Returns the Draft 2020-12 meta-schema with its vocabularies in one document. */
function getMetaSchema(): LocalSchema {
  const vocabularies = { applicator, content, core, format, metadata, unevaluated, validation };
  metaSchema ??= localSchema({ ...schema, $defs: vocabularies });
  return metaSchema;
}

export function matchesSchema(value: unknown, { schema: root, resources }: LocalSchema): boolean {
  return validate(value, root, '2020-12', resources).valid;
}

/** Checks the input or output schema of a tool. Every reference must resolve inside the schema itself. */
export function validateToolSchema(value: unknown): ValidationResult<ObjectSchema> {
  return validateRootSchema(value, 'Tool schema');
}

export function validateObjectSchema(value: unknown): ValidationResult<ObjectSchema> {
  return validateRootSchema(value, 'Object schema');
}

function validateRootSchema(value: unknown, subject: string): ValidationResult<ObjectSchema> {
  if (isRecord(value) && value.type === 'object') return validateJsonSchema(value);
  const json = validateJson(value);
  if (!json.valid) return json;
  return {
    valid: false,
    path: '',
    message: `${subject} must have an object root and type "object".`,
  };
}

/** Checks the schema of any JSON value. Every reference must resolve inside the schema itself. */
export function validateJsonSchema(value: unknown): ValidationResult<ObjectSchema> {
  const json = validateJson(value);
  if (!json.valid) return json;
  try {
    if (isRecord(json.value)) {
      localSchema(json.value);
      if (matchesSchema(json.value, getMetaSchema())) {
        return { valid: true, value: json.value as ObjectSchema };
      }
    }
  } catch {
    // The reference or the pattern that failed is not reported: one message covers every fault.
  }
  return { valid: false, path: '', message: 'Invalid Draft 2020-12 schema.' };
}
