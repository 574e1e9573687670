import * as z from 'zod/mini';
import { fileNameOf } from '#shared/files/file-name.ts';
import type { Annotation } from '#shared/messages/annotations/records.ts';
import { readAnswerSource } from './answer-source.ts';

export const maxQuoteLength = 4000;

const quote = z.string().check(z.minLength(1), z.maxLength(maxQuoteLength));
const fraction = z.number().check(z.minimum(0), z.maximum(1));

/** The place in a file that the user has marked. */
export const annotationTargetSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('text'),
    /** Says whether the quote was taken from the file's own text or from its rendering. */
    referenceSpace: z.enum(['source-text', 'rendered-text']),
    /** The quote's offset in the source text. */
    start: z.optional(z.int().check(z.nonnegative())),
    line: z.optional(z.int().check(z.positive())),
    page: z.optional(z.int().check(z.positive())),
    slide: z.optional(z.int().check(z.positive())),
    quote,
  }),
  z.object({
    kind: z.literal('cells'),
    sheet: z.string().check(z.maxLength(200)),
    /** In A1 notation. */
    range: z.string().check(z.maxLength(200)),
    quote,
  }),
  /** Measures from the top left corner, in fractions of the picture's size. */
  z.object({ kind: z.literal('point'), x: fraction, y: fraction }),
]);

export const previewSourceSchema = z.object({
  /** Is "local:" followed by the path for a file on this computer. */
  id: z.string().check(z.minLength(1)),
  name: z.optional(z.string()),
  path: z.optional(z.string()),
  fileType: z.optional(z.string()),
  previewImageDataUrl: z.optional(z.string()),
});

/** An annotation in the form that viewers and the composer edit. */
export const previewReferenceSchema = z.object({
  id: z.string().check(z.minLength(1)),
  source: previewSourceSchema,
  target: annotationTargetSchema,
  comment: z.string(),
});

/** A stored annotation of an unsent message. Every change raises its version. */
export const previewAnnotationRecordSchema = z.object({
  annotationId: z.string().check(z.minLength(1)),
  version: z.int().check(z.positive()),
  origin: z.enum(['local', 'external']),
  localPath: z.optional(z.string()),
  annotation: previewReferenceSchema,
});

export type AnnotationTarget = z.infer<typeof annotationTargetSchema>;
export type PreviewSource = z.infer<typeof previewSourceSchema>;
export type PreviewReference = z.infer<typeof previewReferenceSchema>;
export type PreviewAnnotationRecord = z.infer<typeof previewAnnotationRecordSchema>;

export function sourceOfFile(path: string, name = fileNameOf(path)): PreviewSource {
  return { id: `local:${path}`, name, path };
}

export function recordOf(annotation: PreviewReference, version = 1): PreviewAnnotationRecord {
  const { path } = annotation.source;
  const origin = path === undefined ? 'external' : 'local';
  return { annotationId: annotation.id, version, origin, localPath: path, annotation };
}

/** Returns the annotation that a message carries. It names the file itself, so that the agent edits no copy. */
export function toAnnotation({ id, source, target, comment }: PreviewReference): Annotation {
  const { name, path } = source;
  const quoted =
    target.kind === 'point'
      ? `The point ${toPercent(target.x)} from the left and ${toPercent(target.y)} from the top`
      : target.quote;
  const place = Object.entries(target).filter(
    ([key, value]) => key !== 'quote' && value !== undefined,
  );
  const marked = readAnswerSource(source) ? 'one of your earlier answers' : (path ?? source.id);
  return {
    schemaVersion: 1,
    annotationId: id,
    source: { type: 'description', description: `The user marked a place in ${marked}` },
    ...(comment && { comment }),
    capture: {
      version: 1,
      source: { id: source.id, ...(name && { name }), ...(path && { ref: path }) },
      quote: quoted,
      target: Object.fromEntries(place),
    },
  };
}

/** Reverses `toAnnotation`. Returns undefined for an annotation that was not made in a viewer. */
export function toReference(annotation: Partial<Annotation>): PreviewReference | undefined {
  const { annotationId: id, capture, comment = '' } = annotation;
  return previewReferenceSchema.safeParse({
    id,
    source: { id: capture?.source?.id, name: capture?.source?.name, path: capture?.source?.ref },
    target: { ...capture?.target, quote: capture?.quote },
    comment,
  }).data;
}

function toPercent(value: number): string {
  return `${Math.round(value * 100)}%`;
}
