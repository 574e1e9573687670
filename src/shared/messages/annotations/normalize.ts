import type { MessagePart } from '#shared/messages/parts.ts';
import { parseAnnotation, parseCurrentAnnotation } from './compile.ts';
import { UserMessageAnnotationError } from './error.ts';
import { assertAnnotationPartIdentities, hasRepeats } from './legacy-references.ts';
import { type AnnotationPart, annotationResourceId, isCurrentAnnotation } from './records.ts';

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
