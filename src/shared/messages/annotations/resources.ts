import { type Numbered, numberImages } from '#shared/messages/message-media.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { UserMessageAnnotationError } from './error.ts';
import { type AnnotationResource, annotationResourceSchema } from './records.ts';

export type NumberedResource = AnnotationResource & Numbered;

/**
 * Returns the files and images of a message's annotations, by id. In lenient mode, for display, invalid
 * resources and repeated ids are dropped instead of throwing.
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
