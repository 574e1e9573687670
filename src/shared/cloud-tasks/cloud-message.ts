import * as z from 'zod';
import { isRecord } from '#shared/json.ts';
import type { Annotation, AnnotationResource } from '#shared/messages/annotations/records.ts';
import { extractAnnotationSubmission } from '#shared/messages/annotations/submission.ts';
import { partSchema } from '#shared/messages/annotations/validate-part.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { isJsonSafeValue } from '#shared/messages/json-limits.ts';
import { type UserMessagePart, userMessagePartSchema } from '#shared/messages/parts.ts';
import { rewriteAnnotationReferences } from './annotation-payloads.ts';
import { CLOUD_ANNOTATION_COUNT_LIMIT } from './attachments.ts';
import { refuseCloudMessage } from './cloud-records.ts';

const maxResources = 50;
const attachmentReferencePrefix = 'cloud-attachment:';

/** Lists the part types that the cloud accepts, with their allowed fields. */
const fieldsOfParts: ReadonlyMap<unknown, readonly string[]> = new Map([
  ['text', ['type', 'text']],
  ['link', ['type', 'text', 'href', 'auto']],
  ['data-annotation', ['type', 'data']],
  ['data-annotation-resource', ['type', 'data']],
]);

export interface CloudMessage {
  parts: UserMessagePart[];
  /** The message's text as Markdown. */
  text: string;
  annotations: Annotation[];
  resources: AnnotationResource[];
  referencedResourceIds: string[];
}

/** Validates a message for the cloud before its resources are uploaded. Throws if it cannot be sent. */
export function validateUserMessageParts(value: unknown): CloudMessage {
  if (!isJsonSafeValue(value) || !Array.isArray(value) || !value.every(isRecord))
    refuseCloudMessage('INVALID_PARTS');
  const isSupported = value.every((part) => {
    const fields = fieldsOfParts.get(part.type);
    return fields !== undefined && Object.keys(part).every((field) => fields.includes(field));
  });
  if (!isSupported) refuseCloudMessage('UNSUPPORTED_PART');
  const parts = z.array(userMessagePartSchema).safeParse(value).data;
  if (!parts?.every(isWellFormed)) refuseCloudMessage('INVALID_PARTS');

  const submission = extractAnnotationSubmission(parts);
  const { annotations, resources } = submission;
  if (annotations.length > CLOUD_ANNOTATION_COUNT_LIMIT || resources.length > maxResources) {
    refuseCloudMessage('ANNOTATION_BUDGET_EXCEEDED');
  }
  if (!resources.every(isCloudCarried)) refuseCloudMessage('UNSUPPORTED_CARRIER');
  // Convert with placeholders first, so that errors surface before anything is uploaded.
  const placeholders = new Map(resources.map(({ id }) => [id, `prepared:${id}`]));
  rewriteAnnotationReferences(annotations, resources, placeholders);
  return {
    ...submission,
    parts: structuredClone(parts),
    text: getUserMessageText(parts, 'markdown'),
  };
}

function isWellFormed(part: UserMessagePart): boolean {
  if (part.type !== 'data-annotation' && part.type !== 'data-annotation-resource') return true;
  return partSchema(part.type).safeParse(part).success;
}

/** Returns whether the resource is usable in the cloud, which cannot read local files. */
function isCloudCarried({ filePath, source, resourcePath, ref }: AnnotationResource): boolean {
  const isLocal = (filePath ?? source ?? resourcePath) !== undefined;
  return !isLocal && (ref === undefined || cloudAttachmentId(ref) !== undefined);
}

/** Returns the id of the attachment that a reference names, if any. */
export function cloudAttachmentId(ref: string): string | undefined {
  return ref.startsWith(attachmentReferencePrefix)
    ? ref.slice(attachmentReferencePrefix.length) || undefined
    : undefined;
}
