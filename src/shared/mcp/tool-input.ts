import { isRecord, parseJson } from '../json.ts';

type Schema = Record<string, unknown>;

/**
 * Converts values that a model has sent as text, such as "2", "true" or "[1]", to the types of the tool's JSON schema.
 * Everything else stays as it is, for the tool to judge.
 */
export function convertToolInput<Input>(schema: unknown, input: Input): Input {
  const named = isRecord(schema) && isRecord(input) ? completeNames(schema, input) : input;
  return convert(listAlternatives(schema), named) as Input;
}

/**
 * Gives a required parameter what was sent under a part of its name, such as "path" or "filePath" for "file_path", and the
 * only parameter of a tool what was sent under any name. Other parameters that the tool does not know make no difference.
 */
function completeNames(schema: Schema, input: Schema): Schema {
  const { properties, required } = schema;
  if (!isRecord(properties) || !Array.isArray(required)) return input;
  const missing = required.map(String).filter((name) => !Object.hasOwn(input, name));
  const unknown = Object.keys(input).filter((name) => !Object.hasOwn(properties, name));
  const isOnly = Object.keys(properties).length === 1 && unknown.length === 1;
  const pairs = missing.flatMap((name) =>
    unknown.filter((given) => isOnly || isPart(given, name)).map((given) => ({ given, name })),
  );
  const isOf = (pair: { given: string; name: string }) => (other: typeof pair) =>
    pair.given === other.given || pair.name === other.name;
  const clear = pairs.filter((pair) => pairs.filter(isOf(pair)).length === 1);
  const names = new Map(clear.map(({ given, name }) => [given, name]));
  return Object.fromEntries(
    Object.entries(input).map(([name, value]) => [names.get(name) ?? name, value]),
  );
}

/** Maps words of other programs' parameters to ours. */
const synonyms = new Map([
  ['cmd', 'command'],
  ['regex', 'pattern'],
  ['str', 'string'],
]);

function isPart(given: string, name: string): boolean {
  const [words, all] = [given, name].map((each) =>
    each
      .replaceAll(/(?<=[a-z])(?=[A-Z])/g, '_')
      .toLowerCase()
      .split('_')
      .map((word) => synonyms.get(word) ?? word),
  );
  return words!.every((word) => all!.includes(word));
}

/** With one of these, a schema can allow more fields than it names. */
const openingKeywords = [
  '$ref',
  'additionalProperties',
  'dependentSchemas',
  'if',
  'patternProperties',
  'unevaluatedProperties',
];

/**
 * Drops the fields that the schema does not name, so that nobody takes them for something that the tool does. A schema that
 * forbids them keeps them, because the tool can then tell the model what is wrong.
 */
export function withoutUnknownFields<Input>(schema: unknown, input: Input): Input {
  return dropUnknown(listAlternatives(schema), input) as Input;
}

function dropUnknown(alternatives: readonly Schema[], value: unknown): unknown {
  if (Array.isArray(value)) {
    const items = alternatives.flatMap((schema) => listAlternatives(schema.items));
    return value.map((item) => dropUnknown(items, item));
  }
  if (!isRecord(value)) return value;
  const properties = alternatives.flatMap((schema) =>
    isRecord(schema.properties) ? [schema.properties] : [],
  );
  const isOpen =
    properties.every((named) => Object.keys(named).length === 0) ||
    alternatives.some((schema) =>
      openingKeywords.some((keyword) => Object.hasOwn(schema, keyword)),
    );
  const fields = Object.entries(value).flatMap(([name, field]) => {
    const schemas = properties.flatMap((named) =>
      Object.hasOwn(named, name) ? [named[name]] : [],
    );
    if (schemas.length === 0) return isOpen ? [[name, field] as const] : [];
    return [[name, dropUnknown(schemas.flatMap(listAlternatives), field)] as const];
  });
  return Object.fromEntries(fields);
}

function convert(alternatives: readonly Schema[], given: unknown): unknown {
  const value = typeof given === 'string' ? readText(alternatives, given) : given;
  if (Array.isArray(value)) {
    const items = alternatives.flatMap((schema) => listAlternatives(schema.items));
    return value.map((item) => convert(items, item));
  }
  if (!isRecord(value)) return value;
  const convertField = ([name, field]: [string, unknown]): [string, unknown] => {
    const schemas = alternatives.flatMap(({ properties, additionalProperties }) =>
      listAlternatives(
        isRecord(properties) && Object.hasOwn(properties, name)
          ? properties[name]
          : additionalProperties,
      ),
    );
    return [name, convert(schemas, field)];
  };
  return Object.fromEntries(Object.entries(value).map(convertField));
}

function readText(alternatives: readonly Schema[], text: string): unknown {
  const types = alternatives.flatMap(({ type }) => type);
  if (types.includes('string')) return text;
  const value = parseJson(/^(?:true|false)$/i.test(text) ? text.toLowerCase() : text);
  return typesOf(value).some((type) => types.includes(type)) ? value : text;
}

function typesOf(value: unknown): string[] {
  if (Array.isArray(value)) return ['array'];
  if (isRecord(value)) return ['object'];
  if (typeof value === 'boolean') return ['boolean'];
  if (typeof value !== 'number') return [];
  if (!Number.isInteger(value)) return ['number'];
  // A longer number, such as an id, would lose digits.
  return Number.isSafeInteger(value) ? ['integer', 'number'] : [];
}

function listAlternatives(schema: unknown): Schema[] {
  if (!isRecord(schema)) return [];
  const { anyOf, oneOf, allOf } = schema;
  return [schema, ...[anyOf, oneOf, allOf].flat().flatMap(listAlternatives)];
}
