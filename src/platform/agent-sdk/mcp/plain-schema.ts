import { isRecord } from '#shared/json.ts';
import { shortenSchema } from '../tools/short-schema.ts';

const acceptedName = /^[\w.-]{1,64}$/;

/**
 * Flattens a tool's input schema into one object without alternatives or unusual property names. Model servers
 * reject the whole request if one tool has any other shape. The MCP server still validates calls against the
 * real schema.
 */
export function toPlainSchema(schema: Record<string, unknown>): Record<string, unknown> {
  const { allOf, anyOf, oneOf, properties, required, ...rest } = shortenSchema(schema);
  const parts = [allOf, anyOf, oneOf].flat().filter(isRecord);
  const all = Object.assign({}, ...parts.map((part) => part.properties), properties) as object;
  const accepted = Object.entries(all).filter(([name]) => acceptedName.test(name));
  const known = Object.fromEntries(accepted);
  return {
    ...rest,
    type: 'object',
    properties: known,
    // Some servers also reject a required property that is not there.
    ...(Array.isArray(required) && {
      required: required.filter((name: string) => Object.hasOwn(known, name)),
    }),
  };
}
