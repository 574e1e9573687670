import * as z from 'zod';
import { maxBrandMemoryLength } from './records.ts';

const expectedRevision = z.int().min(0);

/** What the page asks for. Both are refused if the text has changed since the page read it. */
export const brandMemoryUpdateSchema = z.discriminatedUnion('operation', [
  z.object({
    operation: z.literal('save'),
    body: z.string().max(maxBrandMemoryLength),
    expectedRevision,
  }),
  z.object({ operation: z.literal('refresh'), expectedRevision }),
]);
export type BrandMemoryUpdate = z.infer<typeof brandMemoryUpdateSchema>;
