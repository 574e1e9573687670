import { isRecord } from '#shared/json.ts';

/**
 * Removes what tells the model nothing, such as the version of the schema language. Every request carries the schemas of
 * all tools, and calls are validated against the complete ones.
 */
export function shortenSchema(schema: Record<string, unknown>): Record<string, unknown> {
  const members = Object.entries(schema).filter(([key, value]) => !isNoise(key, value));
  return Object.fromEntries(members.map(([key, value]) => [key, shortenMember(key, value)]));
}

function shortenMember(key: string, value: unknown): unknown {
  if (key === 'enum' || key === 'const' || key === 'default') return value;
  if (Array.isArray(value))
    return value.map((part) => (isRecord(part) ? shortenSchema(part) : part));
  if (!isRecord(value)) return value;
  if (key !== 'properties' && key !== '$defs') return shortenSchema(value);
  const named = Object.entries(value);
  return Object.fromEntries(
    named.map(([name, part]) => [name, isRecord(part) ? shortenSchema(part) : part]),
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
