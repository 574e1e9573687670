import { isRecord } from '#shared/json.ts';

const takenName = /^[\w.-]{1,64}$/;

/**
 * What model servers take as the input of a tool: one object without alternatives, with plain names. They refuse the
 * whole request for one tool that is different. Whether a call fits its real schema is for the tool's server to say.
 */
export function toPlainSchema(schema: Record<string, unknown>): Record<string, unknown> {
  const { allOf, anyOf, oneOf, properties, ...rest } = schema;
  const parts = [allOf, anyOf, oneOf].flat().filter(isRecord);
  const all = Object.assign({}, ...parts.map((part) => part.properties), properties) as object;
  const taken = Object.entries(all).filter(([name]) => takenName.test(name));
  return { ...rest, type: 'object', properties: Object.fromEntries(taken) };
}
