import { type Numbered, numberImages } from '#shared/messages/message-media.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { UserMessageAnnotationError } from './error.ts';
import {
  type AnnotationResource,
  annotationResourceSchema,
  displayAnnotationResourceSchema,
} from './records.ts';

export type NumberedResource = AnnotationResource & Numbered;

/**
 * Returns the files and images of a message's annotations, by id. In lenient mode, invalid resources and repeated
 * ids are dropped instead of throwing. `display` applies the looser rules for showing history.
 */
export function annotationResources(
  parts: readonly MessagePart[],
  strict = true,
  display = false,
): Map<string, NumberedResource> {
  const resources = new Map<string, NumberedResource>();
  const repeated = new Set<string>();
  const schema = display ? displayAnnotationResourceSchema : annotationResourceSchema;
  for (const [part, number] of numberImages(parts)) {
    if (part.type !== 'data-annotation-resource') continue;
    const { data } = schema.safeParse(part.data);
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
