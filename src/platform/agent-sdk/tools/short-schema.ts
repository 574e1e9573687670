import { isRecord } from '#shared/json.ts';

type Test = (value: unknown) => boolean;

const isText: Test = (value) => typeof value === 'string';
const isNumber: Test = (value) => typeof value === 'number';
const isFlag: Test = (value) => typeof value === 'boolean';
const isSchema: Test = (value) => isRecord(value) || isFlag(value);
const typeNames = ['array', 'boolean', 'integer', 'null', 'number', 'object', 'string'];
const isTypeName: Test = (value) => typeNames.includes(value as string);
const isListOf =
  (test: Test, minLength = 1): Test =>
  (value) =>
    Array.isArray(value) && value.length >= minLength && value.every(test);

const keywords: [Test, string[]][] = [
  [isText, ['$comment', '$id', '$ref', 'description', 'format', 'pattern', 'title']],
  [isNumber, ['exclusiveMaximum', 'minItems', 'minLength', 'multipleOf']],
  [isFlag, ['deprecated', 'readOnly', 'uniqueItems', 'writeOnly']],
  [(value) => isTypeName(value) || isListOf(isTypeName)(value), ['type']],
  [isListOf(isText, 0), ['required']],
  [Array.isArray, ['enum', 'examples']],
  [isSchema, ['additionalProperties', 'contains', 'else', 'if', 'items', 'not', 'then']],
  [isListOf(isSchema), ['allOf', 'anyOf', 'oneOf', 'prefixItems']],
  [isRecord, ['$defs', 'definitions', 'dependentSchemas', 'patternProperties', 'properties']],
];
const tests = new Map(keywords.flatMap(([test, names]) => names.map((name) => [name, test])));

/**
 * Removes what tells the model nothing, such as the version of the schema language, and what is written in another one.
 * Every request carries the schemas of all tools, and a model server rejects it for a single invalid keyword. Calls are
 * validated against the complete schemas.
 */
export function shortenSchema(schema: Record<string, unknown>): Record<string, unknown> {
  const members = Object.entries(schema).filter(
    ([key, value]) => !isNoise(key, value) && (tests.get(key)?.(value) ?? true),
  );
  return Object.fromEntries(members.map(([key, value]) => [key, shortenMember(key, value)]));
}

function shortenMember(key: string, value: unknown): unknown {
  if (key === 'enum' || key === 'const' || key === 'default') return value;
  if (Array.isArray(value))
    return value.map((part) => (isRecord(part) ? shortenSchema(part) : part));
  if (!isRecord(value)) return value;
  if (tests.get(key) !== isRecord) return shortenSchema(value);
  const named = Object.entries(value);
  return Object.fromEntries(
    named.map(([name, part]) => [name, isRecord(part) ? shortenSchema(part) : {}]),
  );
}

function isNoise(key: string, value: unknown): boolean {
  switch (key) {
    case '$schema':
    case 'propertyNames':
    // Whoever breaks these limits is told so.
    case 'exclusiveMinimum':
    case 'maxItems':
    case 'maximum':
    case 'maxLength':
    case 'minimum':
      return true;
    case 'additionalProperties':
      return value === false || (isRecord(value) && Object.keys(value).length === 0);
    case 'minLength':
    case 'minItems':
      return value === 1;
    default:
      return false;
  }
}
