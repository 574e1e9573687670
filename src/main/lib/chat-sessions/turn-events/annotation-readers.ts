import * as z from 'zod';
import type { AnnotationLocation, TurnAnnotation } from '#shared/chat-session/agent-turn-events.ts';
import { isRecord } from '#shared/json.ts';
import {
  type Annotation,
  annotationResourceId,
  isCurrentAnnotation,
} from '#shared/messages/annotations/records.ts';
import type { MessagePart } from '#shared/messages/parts.ts';

type Fields = Record<string, unknown>;
/** Maps the id of an annotation resource to its stored path. */
type ResourcePaths = ReadonlyMap<string | undefined, string | undefined>;

const localTargetPrefix = 'nuvikwork/local-';
const evidenceRoles = new Set(['source', 'context', 'selection', 'screenshot', 'reference']);

/** Returns the annotations of a user message in the form that turn events carry. */
export function collectTurnAnnotations(parts: readonly MessagePart[]): TurnAnnotation[] {
  const paths: ResourcePaths = new Map(
    parts.flatMap((part) =>
      part.type === 'data-annotation-resource' ? [[part.data.id, part.data.resourcePath]] : [],
    ),
  );
  return parts.flatMap((part) => {
    if (part.type !== 'data-annotation' || !isCurrentAnnotation(part.data)) return [];
    const quote = resolveQuote(part.data);
    return {
      annotationId: part.data.annotationId,
      source: toSource(part.data, paths),
      quote,
      comment: nonBlank(part.data.comment),
      location: toLocation(resolveDraftTarget(part.data), quote),
      evidence: toEvidence(part.data, paths),
      data: projectedItemToAnnotationData(part.data),
    };
  });
}

/** Copies the annotation without its display data and its blank fields. Only resources count as references. */
function projectedItemToAnnotationData(item: Annotation): Annotation {
  const {
    annotationId,
    source,
    target,
    comment,
    capture,
    evidenceRefs = [],
  } = structuredClone(item);
  const isResource = (ref: string | undefined) => nonBlank(annotationResourceId(ref)) !== undefined;
  const evidence = evidenceRefs
    .filter(({ id, ref }) => nonBlank(id) && isResource(ref))
    .map(({ id, ref, role, description }) => {
      return { id, ref, role: nonBlank(role), description: nonBlank(description) };
    });
  return {
    schemaVersion: 1,
    annotationId,
    source: {
      type: source.type,
      ref: isResource(source.ref) ? source.ref : undefined,
      description: nonBlank(source.description),
      title: nonBlank(source.title),
    },
    target,
    comment: nonBlank(comment),
    capture,
    evidenceRefs: evidence.length > 0 ? evidence : undefined,
  };
}

function resolveQuote({ capture, target, uiAnchor }: Annotation): string | undefined {
  return (
    nonBlank(capture?.quote) ??
    nonBlank(target?.description) ??
    nonBlank(desktopAnnotationOf(target?.value).quote) ??
    nonBlank(desktopAnnotationOf(uiAnchor).quote)
  );
}

function resolveDraftTarget({ target, capture }: Annotation): Fields | undefined {
  const { location } = desktopAnnotationOf(target?.value);
  if (isRecord(location) && nonBlank(location.type)) return location;
  if (target?.type?.startsWith(localTargetPrefix) && isRecord(target.value)) {
    return { ...target.value, type: target.type };
  }
  const isLocal = nonBlank(capture?.target?.type)?.startsWith(localTargetPrefix);
  return isLocal ? capture?.target : undefined;
}

const imagePointSchema = z.object({
  type: z.literal('nuvikwork/local-image-point'),
  coordinateSpace: z.literal('normalized-image'),
  x: z.number().min(0).max(1),
  y: z.number().min(0).max(1),
});

const textSelectionSchema = z.object({
  type: z.literal('nuvikwork/local-file-text-selection'),
  offsetUnit: z.literal('utf16-code-unit').default('utf16-code-unit'),
  start: z.int().nonnegative(),
});

function toLocation(
  target: Fields | undefined,
  capturedText: string | undefined,
): AnnotationLocation | undefined {
  const point = imagePointSchema.safeParse(target).data;
  if (point) return point;
  const selection = textSelectionSchema.safeParse(target).data;
  if (!selection || !capturedText || target?.referenceSpace === 'source-text') return undefined;
  return { ...selection, textBasis: 'preview-selectable-text', capturedText };
}

const displaySourceSchema = z.object({ id: z.string().min(1), type: z.enum(['file', 'image']) });

function toSource(annotation: Annotation, paths: ResourcePaths): TurnAnnotation['source'] {
  const { source, uiAnchor, capture } = annotation;
  const displayed = desktopAnnotationOf(uiAnchor).source ?? capture?.source;
  return {
    type: source.type,
    ref: nonBlank(source.ref),
    description: nonBlank(source.description),
    title: nonBlank(source.title),
    displaySource: displaySourceSchema.safeParse(displayed).data,
    resourcePath: paths.get(annotationResourceId(source.ref)),
  };
}

function toEvidence(annotation: Annotation, paths: ResourcePaths): TurnAnnotation['evidence'] {
  const evidence = (annotation.evidenceRefs ?? []).flatMap(({ id, ref, role, description }) => {
    if (!nonBlank(id) || !nonBlank(ref) || !role || !evidenceRoles.has(role)) return [];
    const resourcePath = paths.get(annotationResourceId(ref));
    return { id, ref, role, description: nonBlank(description), resourcePath };
  });
  return evidence.length > 0 ? evidence : undefined;
}

function desktopAnnotationOf(value: unknown): Fields {
  return isRecord(value) && isRecord(value.desktopAnnotation) ? value.desktopAnnotation : {};
}

function nonBlank(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() !== '' ? value : undefined;
}
