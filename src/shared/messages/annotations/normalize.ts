import { utf8Length } from '#shared/messages/json-limits.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { parseAnnotation, parseCurrentAnnotation } from './compile.ts';
import { UserMessageAnnotationError } from './error.ts';
import { assertAnnotationPartIdentities, hasRepeats } from './legacy-references.ts';
import {
  type Annotation,
  type AnnotationPart,
  annotationResourceId,
  isCurrentAnnotation,
  MAX_ANNOTATION_BYTES,
} from './records.ts';
import { annotationResources } from './resources.ts';

type Resources = ReturnType<typeof annotationResources>;

/** Returns the parts with each annotation parsed. Throws if ids repeat or a legacy annotation lacks its attachment. */
export function normalizeUserMessageAnnotationParts<Part extends MessagePart>(
  parts: readonly Part[],
): readonly Part[] {
  const annotations = annotationsOf(parts);
  if (annotations.length === 0) return parts;
  const normalized = parts.map((part) =>
    part.type === 'data-annotation' ? { ...part, data: parseEitherFormat(part) } : part,
  );
  if (!annotations.every(isCurrentAnnotation)) assertAnnotationPartIdentities(normalized);
  if (hasRepeats(annotations.map(({ annotationId }) => annotationId))) {
    throw new UserMessageAnnotationError('annotation_identity');
  }
  return normalized;
}

/** Checks a composed message before the page submits it. Throws `UserMessageAnnotationError`. */
export function normalizeAnnotationPartsForSubmission<Part extends MessagePart>(
  parts: readonly Part[],
): readonly Part[] {
  const resources = annotationResources(parts);
  const normalized = normalizeUserMessageAnnotationParts(parts);
  const annotations = annotationsOf(normalized);
  const described = [...resources.values()].map((resource) => ({
    ...resource,
    base64Data: undefined,
  }));
  if (utf8Length(JSON.stringify([...annotations, ...described])) > MAX_ANNOTATION_BYTES) {
    throw new UserMessageAnnotationError('annotation_size');
  }
  const used = annotations
    .filter(isCurrentAnnotation)
    .flatMap((annotation) => listUsedResourceIds(annotation, resources));
  if (new Set(used).size < resources.size) throw new UserMessageAnnotationError('unused_resource');
  return normalized;
}

function annotationsOf(parts: readonly MessagePart[]): AnnotationPart['data'][] {
  return parts.flatMap((part) => (part.type === 'data-annotation' ? [part.data] : []));
}

function parseEitherFormat(part: AnnotationPart): AnnotationPart['data'] {
  if (!isCurrentAnnotation(part.data)) return parseAnnotation(part);
  // The schema refuses these two faults as well, but its failure would not say which one it was.
  const { source, evidenceRefs } = part.data;
  if (Array.isArray(evidenceRefs) && hasRepeats(evidenceRefs.map((evidence) => evidence?.id))) {
    throw new UserMessageAnnotationError('evidence_identity');
  }
  const needsResource = source?.type === 'file' || source?.type === 'image';
  if (needsResource && !annotationResourceId(String(source.ref))) {
    throw new UserMessageAnnotationError('resource_media_reference');
  }
  return parseCurrentAnnotation(part);
}

function listUsedResourceIds(
  { source, evidenceRefs = [] }: Annotation,
  resources: Resources,
): string[] {
  const ids = [source, ...evidenceRefs].flatMap(({ ref }) => annotationResourceId(ref) ?? []);
  if (!ids.every((id) => resources.has(id)))
    throw new UserMessageAnnotationError('media_reference');
  const annotated = resources.get(annotationResourceId(source.ref) ?? '');
  if (annotated && source.type !== undefined && source.type !== annotated.type) {
    throw new UserMessageAnnotationError('resource_type');
  }
  return ids;
}
