import * as z from 'zod';
import { isEvidenceMapping } from '#shared/messages/annotations/evidence-mapping.ts';
import { canonicalBase64ByteLength } from './base64.ts';

// Limits count UTF-16 units. Free text may be empty, identifiers may not.
const text = (limit: number): z.ZodString => z.string().max(limit);
const identifier = (limit: number): z.ZodString => z.string().max(limit).regex(/\S/);
const metadata = z.record(z.string(), z.unknown());

const imageSchema = z.strictObject({
  id: identifier(128),
  image: z.strictObject({
    type: z.literal('image'),
    mimeType: z.enum(['image/png', 'image/jpeg']),
    data: z.string().refine((data) => canonicalBase64ByteLength(data) !== undefined),
  }),
  role: identifier(256).optional(),
  label: text(1024).optional(),
  /** A place on the image if it names a coordinate space. Otherwise the application alone understands it. */
  mapping: metadata
    .refine((mapping) => !('coordinateSpace' in mapping) || isEvidenceMapping(mapping))
    .optional(),
});

const imagesSchema = z
  .array(imageSchema)
  .refine((images) => new Set(images.map(({ id }) => id)).size === images.length)
  .optional();

const targetSchema = metadata.refine(({ type, description }) => {
  if (type !== undefined) return identifier(256).safeParse(type).success;
  return text(16_384).optional().safeParse(description).success;
});

const annotationSchema = z.strictObject({
  type: z.literal('annotation'),
  key: identifier(128),
  quote: text(16_384),
  comment: text(16_384).optional(),
  source: z.strictObject({
    id: identifier(256),
    name: text(1024).optional(),
    type: identifier(256).optional(),
    ref: text(4096).optional(),
    description: text(16_384).optional(),
    value: z.unknown().optional(),
  }),
  section: z
    .strictObject({ title: text(1024).optional(), type: identifier(256).optional() })
    .optional(),
  target: targetSchema.optional(),
  images: imagesSchema,
  _meta: metadata.optional(),
});

const managedAnnotationSchema = annotationSchema.extend({
  annotationId: identifier(256),
  version: z.int().min(1),
  number: z.int().min(1),
});

/** An annotation that an application document attaches to the composer. */
export type AppAnnotation = z.infer<typeof annotationSchema>;
/** An annotation that the host keeps, with the number that the user sees. */
export type ManagedAppAnnotation = z.infer<typeof managedAnnotationSchema>;

export function validateAnnotation(value: unknown, isManaged: true): value is ManagedAppAnnotation;
export function validateAnnotation(value: unknown, isManaged: boolean): value is AppAnnotation;
export function validateAnnotation(value: unknown, isManaged: boolean): boolean {
  return (isManaged ? managedAnnotationSchema : annotationSchema).safeParse(value).success;
}
