import * as z from 'zod';

const nonBlank = z.string().regex(/\S/);
const fraction = z.number().min(0).max(1);

const fileTypes = ['text', 'markdown', 'html', 'image', 'pdf', 'docx', 'xlsx', 'pptx'] as const;

const sourceSchema = z.object({
  id: z.string().min(1),
  name: z.string(),
  path: z.string().optional(),
  fileType: z.unknown().transform(readAnnotationFileType).optional(),
  contentRevision: nonBlank.optional(),
  resourceId: nonBlank.optional(),
  previewImageDataUrl: z
    .string()
    .regex(/^data:image\/(?:png|jpeg);base64,[A-Za-z0-9+/]+={0,2}$/)
    .optional(),
});

const targetSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('text'),
    quote: nonBlank,
    start: z.int().nonnegative(),
    referenceSpace: z.literal('source-text').optional(),
  }),
  z.object({ kind: z.literal('image'), x: fraction, y: fraction }),
]);

/** Returns the file that an annotation names, or null if it is malformed. An unknown file type is dropped. */
export function parseAnnotationSource(value: unknown): z.infer<typeof sourceSchema> | null {
  return sourceSchema.safeParse(value).data ?? null;
}

/** Returns the passage or point that an annotation marks, or null if it is malformed. */
export function parseAnnotationTarget(value: unknown): z.infer<typeof targetSchema> | null {
  return targetSchema.safeParse(value).data ?? null;
}

function readAnnotationFileType(value: unknown) {
  return fileTypes.find((type) => type === value);
}
