import * as z from 'zod/mini';
import { contentImageSchema } from './agent-content-records.ts';
import type { AnnotationPart, AnnotationResourcePart } from './annotations/records.ts';
import { assistantPartSchemas } from './assistant-parts.ts';
import { browserTabSelectionPartSchema } from './browser-tabs.ts';
import { linkPartSchema, textPartSchema } from './inline-parts.ts';
import { filePartSchema, imagePartSchema } from './media-parts.ts';

const pastedTextPartSchema = z.object({
  type: z.literal('pasted-text-content'),
  text: z.optional(z.string()),
  content: z.optional(z.string()),
  preview: z.optional(z.string()),
});

const fileContentPartSchema = z.object({
  type: z.literal('file-content'),
  filePath: z.string(),
  content: z.string(),
});

/** An item of a plugin. Its fields belong to the plugin runtime. */
const pluginReferencePartSchema = z.looseObject({ type: z.literal('plugin-runtime-reference') });

export const skillCreationPartSchema = z.object({
  type: z.literal('skill-creation-request'),
  version: z.literal(1),
  operation: z.literal('create'),
  skillId: z.literal('host:create-skill'),
  creationId: z.uuid(),
  entrySource: z.enum(['skills_page', 'bridge', 'message_action', 'official_create_skill']),
});

/** `annotations/submission.ts` validates annotations together with the parts that they refer to. */
const annotationPartSchema = z.object({
  type: z.literal('data-annotation'),
  data: z.custom<AnnotationPart['data']>(isObject),
});
const annotationResourcePartSchema = z.object({
  type: z.literal('data-annotation-resource'),
  data: z.custom<AnnotationResourcePart['data']>(isObject),
});

function isObject(value: unknown): boolean {
  return typeof value === 'object' && value !== null;
}

export const userMessagePartSchema = z.discriminatedUnion('type', [
  textPartSchema,
  linkPartSchema,
  imagePartSchema,
  contentImageSchema,
  filePartSchema,
  pastedTextPartSchema,
  fileContentPartSchema,
  pluginReferencePartSchema,
  skillCreationPartSchema,
  browserTabSelectionPartSchema,
  annotationPartSchema,
  annotationResourcePartSchema,
]);

/** One part of a stored user or assistant message. */
export const messagePartSchema = z.union([userMessagePartSchema, ...assistantPartSchemas]);

export type UserMessagePart = z.infer<typeof userMessagePartSchema>;
export type MessagePart = z.infer<typeof messagePartSchema>;
