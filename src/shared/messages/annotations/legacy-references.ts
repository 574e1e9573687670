import { hasCarrier, mediaParts } from '#shared/messages/message-media.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { attachmentPrefix } from './compile.ts';
import { UserMessageAnnotationError } from './error.ts';
import { isCurrentAnnotation, type LegacyAnnotation } from './records.ts';

/** Throws unless every attachment that a legacy annotation refers to is in the message. */
export function assertAnnotationPartIdentities(parts: readonly MessagePart[]): void {
  const attachments = mediaParts(parts);
  const isUsable = (id: string, mustBeImage = false): boolean => {
    const attachment = attachments.get(id);
    return (
      attachment !== undefined &&
      hasCarrier(attachment.data) &&
      (!mustBeImage || attachment.type === 'data-image')
    );
  };
  const legacy = parts.flatMap((part) =>
    part.type === 'data-annotation' && !isCurrentAnnotation(part.data) ? [part.data] : [],
  );
  if (hasRepeats(legacy.map(({ annotationId }) => annotationId))) {
    throw new UserMessageAnnotationError('annotation_identity');
  }
  for (const annotation of legacy) {
    const { evidenceRefs = [], resource } = annotation;
    const isSound = evidenceRefs.every(({ attachmentId, role }) =>
      isUsable(attachmentId, role !== 'reference-file'),
    );
    if (!isSound) throw new UserMessageAnnotationError('media_reference');
    const { ref } = resource;
    if (ref.startsWith(attachmentPrefix) && !isUsable(ref.slice(attachmentPrefix.length))) {
      throw new UserMessageAnnotationError('resource_media_reference');
    }
    assertImageMappings(annotation);
  }
}

function assertImageMappings({ target, evidenceRefs = [] }: LegacyAnnotation): void {
  const mappings = target?.value?.imageMappings ?? [];
  if (hasRepeats(mappings.map(({ imageId }) => imageId))) {
    throw new UserMessageAnnotationError('image_mappings');
  }
  const isCovered = mappings.every((mapping) =>
    evidenceRefs.some(
      ({ attachmentId, role }) => attachmentId === mapping.attachmentId && role === mapping.role,
    ),
  );
  if (!isCovered) throw new UserMessageAnnotationError('image_mapping_reference');
}

export function hasRepeats(ids: readonly string[]): boolean {
  return new Set(ids).size < ids.length;
}
