import * as z from 'zod';
import { parseJson } from '#shared/json.ts';

const maxLength = 16 * 1024 * 1024;
const blocksSchema = z
  .array(z.object({ type: z.enum(['text', 'image', 'audio', 'resource', 'resource_link']) }))
  .min(1);
const envelopeSchema = z.union([blocksSchema, z.object({ content: blocksSchema })]);

/** Decodes a tool result that has arrived as JSON text. Returns any other value as it is. */
export function decodeResultEnvelope(value: unknown): unknown {
  if (typeof value !== 'string' || value.length > maxLength) return value;
  const parsed = parseJson(value);
  return envelopeSchema.safeParse(parsed).success ? parsed : value;
}
