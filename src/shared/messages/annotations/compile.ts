import { parseJson } from '#shared/json.ts';
import { blockEnd, blockStart, wrapAgentContentText } from '#shared/messages/agent-content.ts';
import { utf8Length } from '#shared/messages/json-limits.ts';
import { hasCarrier, mediaParts } from '#shared/messages/message-media.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { UserMessageAnnotationError } from './error.ts';
import {
  ANNOTATION_RESOURCE_PREFIX,
  type Annotation,
  annotationResourceId,
  type AnnotationPart,
  annotationSchema,
  isCurrentAnnotation,
  type LegacyAnnotation,
  legacyAnnotationSchema,
  MAX_ANNOTATION_BYTES,
} from './records.ts';
import { annotationResources } from './resources.ts';

export const attachmentPrefix = 'attachment:';

/** Returns the text that the agent reads for an annotation, including its files and images. */
export function compileUserMessageAnnotation(
  part: AnnotationPart,
  parts: readonly MessagePart[],
): string {
  return isCurrentAnnotation(part.data)
    ? compileAnnotation(parseCurrentAnnotation(part), parts)
    : compileLegacyAnnotation(parseAnnotation(part), parts);
}

/** Returns an annotation as context. The caller wraps it as agent content. */
export function annotationAgentInputContext(
  part: AnnotationPart,
  parts: readonly MessagePart[],
): string {
  const json = compileUserMessageAnnotation(part, parts);
  return `<nuvikwork-annotation-context>\n${json}\n</nuvikwork-annotation-context>`;
}

/** Returns an annotation as a block of host context, for a prompt that is a single text. */
export function annotationPromptContext(
  part: AnnotationPart,
  parts: readonly MessagePart[],
): string {
  return wrapAgentContentText(annotationAgentInputContext(part, parts));
}

const contextPattern = new RegExp(
  `^${blockStart}\\n<nuvikwork-annotation-context>\\n(.+)\\n</nuvikwork-annotation-context>\\n${blockEnd}$`,
  's',
);

/** Reverses `annotationPromptContext`. Returns undefined for any other text, and for annotations with files. */
export function readAnnotationPromptContext(text: string): Annotation | undefined {
  const [, json] = contextPattern.exec(text) ?? [];
  return annotationSchema.safeParse(parseJson(json ?? '')).data;
}

export function parseCurrentAnnotation({ data }: AnnotationPart): Annotation {
  return withinSize(annotationSchema.safeParse(data).data);
}

/** Parses an annotation in the legacy format. */
export function parseAnnotation({ data }: AnnotationPart): LegacyAnnotation {
  return withinSize(legacyAnnotationSchema.safeParse(data).data);
}

function withinSize<Data>(annotation: Data | undefined): Data {
  if (!annotation) throw new UserMessageAnnotationError('annotation_shape');
  const json = JSON.stringify(annotation);
  if (utf8Length(json) > MAX_ANNOTATION_BYTES) {
    throw new UserMessageAnnotationError('annotation_size');
  }
  // The schemas pass free JSON through, so the result would still share it with the input.
  return JSON.parse(json) as Data;
}

function compileAnnotation(annotation: Annotation, parts: readonly MessagePart[]): string {
  const { uiAnchor: _, comment, ...rest } = annotation;
  const resources = annotationResources(parts);
  const { ref } = annotation.source;
  const evidence = [...(annotation.evidenceRefs ?? [])];
  if (ref?.startsWith(ANNOTATION_RESOURCE_PREFIX) && !evidence.some((item) => item.ref === ref)) {
    evidence.push({ id: 'source', ref });
  }
  const media = evidence.map((item) => {
    const resource = resources.get(annotationResourceId(item.ref) ?? '');
    if (!resource) throw new UserMessageAnnotationError('media_reference');
    const { base64Data: _data, source: _source, resourcePath: _path, ...facts } = resource;
    return { ...item, ...facts, id: item.id, resourceId: resource.id };
  });
  return toInertJson({
    ...rest,
    ...(comment?.trim() && { comment }),
    ...(media.length > 0 && { media }),
  });
}

export function compileLegacyAnnotation(
  annotation: LegacyAnnotation,
  parts: readonly MessagePart[],
): string {
  const { schemaVersion, annotationId, resource, target, comment, evidenceRefs = [] } = annotation;
  const attachments = mediaParts(parts);
  const evidence: { attachmentId: string }[] = [...evidenceRefs];
  if (resource.ref.startsWith(attachmentPrefix)) {
    const attachmentId = resource.ref.slice(attachmentPrefix.length);
    if (!evidence.some((item) => item.attachmentId === attachmentId)) {
      evidence.push({ attachmentId });
    }
  }
  const media = evidence.map((item) => {
    const attachment = attachments.get(item.attachmentId);
    if (!attachment || !hasCarrier(attachment.data)) {
      throw new UserMessageAnnotationError('media_reference');
    }
    const { filename, mediaType, filePath } = attachment.data;
    const { type, imageIndex } = attachment;
    return { ...item, type, imageIndex, filename, mediaType, filePath };
  });
  return toInertJson({
    schemaVersion,
    annotationId,
    resource,
    target,
    ...(comment?.trim() && { comment }),
    ...(evidenceRefs.length > 0 && { evidenceRefs }),
    ...(media.length > 0 && { media }),
  });
}

/** Serialises a value as JSON that cannot open markup, a mention or a prompt delimiter. */
export function toInertJson(value: unknown): string {
  return JSON.stringify(value, undefined, 2).replace(
    /[<>&@\uE000\uE001]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
}
