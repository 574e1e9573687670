import * as z from 'zod';

const rectangleSchema = z.strictObject({
  x: z.number().nonnegative(),
  y: z.number().nonnegative(),
  width: z.number().positive(),
  height: z.number().positive(),
});

/** Locates a piece of evidence on an image. */
const evidenceMappingSchema = z.strictObject({
  coordinateSpace: z.string().regex(/\S/),
  coverage: rectangleSchema,
  imageRect: rectangleSchema.optional(),
});

export function isEvidenceMapping(value: unknown): boolean {
  return evidenceMappingSchema.safeParse(value).success;
}
