import { type Numbered, numberImages } from '#shared/messages/message-media.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { UserMessageAnnotationError } from './error.ts';
import { type AnnotationResource, annotationResourceSchema } from './records.ts';

export type NumberedResource = AnnotationResource & Numbered;

/**
 * The files and images that the annotations of a message point to, by their ids. To show a stored message it is
 * not strict: what is damaged is left out, and so is an id that stands twice, since nobody can tell what it means.
 */
export function annotationResources(
  parts: readonly MessagePart[],
  strict = true,
): Map<string, NumberedResource> {
  const resources = new Map<string, NumberedResource>();
  const repeated = new Set<string>();
  for (const [part, number] of numberImages(parts)) {
    if (part.type !== 'data-annotation-resource') continue;
    const { data } = annotationResourceSchema.safeParse(part.data);
    if (!data) {
      if (strict) throw new UserMessageAnnotationError('resource_shape');
      continue;
    }
    if (resources.has(data.id)) {
      if (strict) throw new UserMessageAnnotationError('resource_identity');
      repeated.add(data.id);
    }
    resources.set(data.id, { ...data, ...number });
  }
  for (const id of repeated) resources.delete(id);
  return resources;
}
