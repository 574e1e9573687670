import * as z from 'zod';

const filled = z.string().min(1);

const annotationAttachmentSchema = z.object({
  type: z.literal('annotation'),
  key: filled,
  quote: filled,
  comment: z.string(),
  source: z.object({ id: filled, name: filled, type: filled, ref: filled }),
  target: z.looseObject({ type: filled }),
  section: z.object({ title: filled.optional(), type: filled.optional() }).optional(),
  _meta: z.record(z.string(), z.json()).optional(),
  images: z
    .array(
      z.object({
        id: filled,
        role: filled,
        image: z.object({ type: z.literal('image'), mimeType: filled, data: filled }),
      }),
    )
    .refine((images) => new Set(images.map(({ id }) => id)).size === images.length)
    .optional(),
});

export type AnnotationAttachment = z.infer<typeof annotationAttachmentSchema>;

/** Parses an annotation that the cloud returned. Returns undefined if it is invalid. */
export function parseAnnotationAttachment(value: unknown): AnnotationAttachment | undefined {
  const { data } = annotationAttachmentSchema.safeParse(value);
  return data && structuredClone(data);
}
