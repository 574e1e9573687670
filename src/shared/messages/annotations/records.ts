import * as z from 'zod/mini';
import type { JsonValue } from '#shared/json.ts';
import { isLocalPath } from '#shared/messages/local-paths.ts';

/** A reference to one of the message's resources is this prefix followed by the resource's id. */
export const ANNOTATION_RESOURCE_PREFIX = 'annotation-resource:';

/** The size limit for all annotations of a message together, excluding image data. */
export const MAX_ANNOTATION_BYTES = 7 * 1024 * 1024;

export type AnnotationInputErrorCode =
  | 'invalid_annotation'
  | 'invalid_annotation_reference'
  | 'invalid_annotation_resource'
  | 'invalid_annotation_json'
  | 'annotation_json_budget_exceeded'
  | 'duplicate_annotation_id'
  | 'duplicate_resource_id'
  | 'duplicate_evidence_id'
  | 'unreferenced_annotation_resource';

/** These schemas use error codes as their issue messages. */
const code = (value: AnnotationInputErrorCode): AnnotationInputErrorCode => value;
const invalid = code('invalid_annotation');
const badReference = code('invalid_annotation_reference');
const badResource = code('invalid_annotation_resource');
const badJson = code('invalid_annotation_json');

const optionalText = z.optional(z.string(invalid));
/** The type and size of free JSON are checked for the whole annotation at once. */
const freeJson = z.optional(z.custom<JsonValue>());
const freeRecord = z.record(z.string(), z.custom<JsonValue>(), badJson);

export function annotationResourceId(ref: string | undefined): string | undefined {
  return ref?.startsWith(ANNOTATION_RESOURCE_PREFIX)
    ? ref.slice(ANNOTATION_RESOURCE_PREFIX.length)
    : undefined;
}

const sourceSchema = z
  .strictObject(
    {
      type: z.optional(z.enum(['description', 'file', 'image', 'url', 'message'], invalid)),
      ref: z.optional(z.string(badReference)),
      description: optionalText,
      title: optionalText,
      value: freeJson,
    },
    invalid,
  )
  .check(
    z.superRefine((source, context) => {
      if (source.type === 'description') {
        if (source.ref !== undefined || !source.description) context.addIssue(invalid);
      } else if (!isSourceReference(source.type, source.ref)) {
        context.addIssue({ code: 'custom', message: badReference, path: ['ref'] });
      }
    }),
  );

function isSourceReference(type: string | undefined, ref: string | undefined): boolean {
  if (!ref) return false;
  const resourceId = annotationResourceId(ref);
  if (type === 'file' || type === 'image') return Boolean(resourceId);
  if (resourceId !== undefined) return type === undefined && resourceId !== '';
  if (type === 'url') return isWebAddress(ref);
  if (type === 'message') return /^message:./s.test(ref);
  return true;
}

function isWebAddress(text: string): boolean {
  if (/[\s\p{Cc}]/u.test(text) || !URL.canParse(text)) return false;
  const url = new URL(text);
  return /^https?:$/.test(url.protocol) && url.hostname !== '';
}

const evidenceSchema = z.strictObject(
  {
    id: z.string(badReference).check(z.minLength(1, badReference)),
    ref: z.string(badReference).check(z.refine((ref) => annotationResourceId(ref), badReference)),
    role: optionalText,
    description: optionalText,
    value: freeJson,
  },
  invalid,
);

export const captureSchema = z.strictObject(
  {
    version: z.literal(1, invalid),
    source: z
      .strictObject(
        {
          id: optionalText,
          name: optionalText,
          type: optionalText,
          ref: optionalText,
          description: optionalText,
          value: freeJson,
        },
        invalid,
      )
      .check(
        z.refine((source) => source.id || source.name || source.ref || source.description, invalid),
      ),
    quote: z.string(invalid).check(z.minLength(1, invalid)),
    section: z.optional(z.strictObject({ title: optionalText, type: optionalText }, invalid)),
    target: z.optional(freeRecord),
  },
  invalid,
);

const targetFields = { type: optionalText, description: optionalText, value: freeJson };

/** A note that the user pinned to a place in a file, an image, a web page or an earlier message. */
export const annotationSchema = z
  .strictObject(
    {
      schemaVersion: z.literal(1, invalid),
      annotationId: z.string(invalid).check(z.minLength(1, invalid)),
      source: sourceSchema,
      target: z.optional(z.looseObject(targetFields, invalid)),
      comment: optionalText,
      evidenceRefs: z.optional(z.array(evidenceSchema, invalid)),
      /** Display data for the page. The agent never sees it. */
      uiAnchor: z.optional(freeRecord),
      capture: z.optional(captureSchema),
    },
    invalid,
  )
  .check(
    z.superRefine((annotation, context) => {
      const known = Object.keys(targetFields);
      const hasOtherFields = Object.keys(annotation.target ?? {}).some(
        (key) => !known.includes(key),
      );
      if (hasOtherFields && !annotation.capture) {
        context.addIssue({ code: 'custom', message: invalid, path: ['target'] });
      }
      const ids = annotation.evidenceRefs?.map((evidence) => evidence.id) ?? [];
      const repeated = ids.findIndex((id, index) => ids.indexOf(id) < index);
      if (repeated >= 0) {
        const path = ['evidenceRefs', repeated, 'id'];
        context.addIssue({ code: 'custom', message: code('duplicate_evidence_id'), path });
      }
    }),
  );

const imageMappingSchema = z.looseObject({
  imageId: z.string().check(z.minLength(1)),
  attachmentId: z.string(),
  role: z.string(),
  label: z.optional(z.string()),
});

/** The legacy format, which uses the message's ordinary attachments as evidence. */
export const legacyAnnotationSchema = z.looseObject({
  schemaVersion: z.number(),
  annotationId: z.string().check(z.minLength(1)),
  resource: z.looseObject({ ref: z.string().check(z.minLength(1)), title: z.optional(z.string()) }),
  source: z.optional(z.undefined()),
  target: z.optional(
    z.looseObject({
      type: z.optional(z.string()),
      description: z.optional(z.string()),
      value: z.optional(z.looseObject({ imageMappings: z.optional(z.array(imageMappingSchema)) })),
    }),
  ),
  comment: z.optional(z.string()),
  evidenceRefs: z.optional(z.array(z.looseObject({ attachmentId: z.string(), role: z.string() }))),
  uiAnchor: z.optional(z.record(z.string(), z.unknown())),
});

const base64Alphabet = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/';

/** Returns whether the text is canonical base64. Padding is optional. */
export function isAnnotationBase64(text: string): boolean {
  if (!/^[A-Za-z0-9+/]+={0,2}$/.test(text)) return false;
  const data = text.replace(/(?<!=)=+$/, '');
  const rest = data.length % 4;
  if (data.length < 2 || rest === 1) return false;
  if (text !== data && text.length !== Math.ceil(data.length / 4) * 4) return false;
  const unusedBits = rest === 2 ? 0b1111 : rest === 3 ? 0b11 : 0;
  return (base64Alphabet.indexOf(data.at(-1) ?? '') & unusedBits) === 0;
}

/** A file or an image that annotations of the same message point to. */
export const annotationResourceSchema = z
  .strictObject(
    {
      id: z.string(badResource).check(z.minLength(1, badResource)),
      type: z.enum(['file', 'image'], badResource),
      ref: z.optional(
        z.string(badResource).check(
          z.minLength(1, badResource),
          z.refine((ref) => annotationResourceId(ref) === undefined, badReference),
          z.refine((ref) => !/^blob:/i.test(ref), badReference),
        ),
      ),
      filePath: z.optional(z.string(badResource).check(z.refine(isLocalPath, badResource))),
      base64Data: z.optional(
        z.string(badResource).check(z.refine(isAnnotationBase64, badResource)),
      ),
      filename: z.optional(z.string(badResource)),
      mediaType: z.optional(z.string(badResource)),
      resourcePath: z.optional(z.string(badResource)),
      size: z.optional(z.number(badResource).check(z.nonnegative(badResource))),
      source: z.optional(
        z.strictObject(
          { kind: z.literal('local-path', badResource), path: z.string(badResource) },
          badResource,
        ),
      ),
    },
    badResource,
  )
  .check(
    z.superRefine((resource, context) => {
      const carriers = [resource.ref, resource.filePath, resource.base64Data];
      if (carriers.filter((carrier) => carrier !== undefined).length !== 1) {
        context.addIssue(badResource);
      }
      const { source } = resource;
      if (source && (resource.type !== 'image' || source.path !== resource.filePath)) {
        context.addIssue({ code: 'custom', message: badResource, path: ['source'] });
      }
    }),
  );

/** What a stored resource needs in order to be shown. Its file may come from another system or an older version. */
export const displayAnnotationResourceSchema = z.object({
  ...annotationResourceSchema.shape,
  ref: z.optional(z.string()),
  filePath: z.optional(z.string()),
  base64Data: z.optional(z.string()),
});

export type Annotation = z.infer<typeof annotationSchema>;
export type LegacyAnnotation = z.infer<typeof legacyAnnotationSchema>;
export type AnnotationResource = z.infer<typeof annotationResourceSchema>;

export function isCurrentAnnotation(data: Annotation | LegacyAnnotation): data is Annotation {
  return data.source !== undefined;
}

export interface AnnotationPart {
  type: 'data-annotation';
  data: Annotation | LegacyAnnotation;
}

export interface AnnotationResourcePart {
  type: 'data-annotation-resource';
  data: AnnotationResource;
}
