import * as z from 'zod';
import { annotationSchema, legacyAnnotationSchema } from '#shared/messages/annotations/records.ts';
import { artifactLinkSnapshotDataSchema } from '#shared/messages/assistant-parts.ts';
import { toolDisplaySchema } from '#shared/mcp/tool-display.ts';
import { isJsonSafeValue } from '#shared/messages/json-limits.ts';
import {
  cloudAnswersSchema,
  cloudConfirmationSchema,
  cloudConfirmationStateSchema,
  cloudIdSchema,
  cloudQuestionsSchema,
  pagePublicationSchema,
  widgetPresentationSchema,
} from './cloud-records.ts';

const text = z.string();
const count = z.int().positive().optional();

function part<Type extends string, Fields extends z.ZodRawShape>(type: Type, fields: Fields) {
  // A part keeps its id for the whole turn.
  return z.strictObject({ type: z.literal(type), partId: cloudIdSchema, ...fields });
}

/** A memory file that a tool call read or changed. */
const awarenessFileSchema = z
  .string()
  .regex(/^(?:USER|MEMORY|AGENTS|SOUL|HEARTBEAT|memory\/(?:\d{4}-\d{2}-\d{2}|daily))\.md$/);

const usageName = z.string().min(1).max(256);

/** A background job that generates an image, sound or video. */
const mediaJobSchema = z.discriminatedUnion('phase', [
  z.strictObject({
    phase: z.literal('submitted'),
    taskId: cloudIdSchema,
    filename: cloudIdSchema,
    filenames: z.array(cloudIdSchema).min(1).optional(),
    expectedCount: count,
  }),
  z.strictObject({
    phase: z.enum(['query', 'waiting', 'failed']),
    taskId: cloudIdSchema,
    resultCount: count,
    errorMessage: text.optional(),
  }),
]);

const toolInvocationPartSchema = part('tool-invocation', {
  toolCallId: cloudIdSchema,
  toolName: cloudIdSchema,
  state: z.enum(['pending', 'running', 'success', 'error', 'unknown']),
  awarenessFile: awarenessFileSchema.optional(),
  /** The skill or connector that the call used. */
  resourceUsage: z
    .strictObject({
      kind: z.enum(['skill', 'connector']),
      name: usageName,
      tool: usageName.optional(),
    })
    .optional(),
  /** True when the page may group the call with its neighbours. */
  canGroup: z.boolean().optional(),
  inputText: text.optional(),
  outputText: text.optional(),
  errorText: text.optional(),
  toolInputText: text.optional(),
  toolIdentity: cloudIdSchema.optional(),
  display: z.optional(toolDisplaySchema),
  pagePublication: pagePublicationSchema.optional(),
  mediaCommand: z.literal(true).optional(),
  mediaJob: mediaJobSchema.optional(),
  widget: widgetPresentationSchema.optional(),
});

const confirmationFields = cloudConfirmationSchema.omit({
  key: true,
  confirmationId: true,
  allowOptionId: true,
  denyOptionId: true,
});

/** One part of a cloud task's answer, as pages receive it. */
export const turnViewPartSchema = z.discriminatedUnion('type', [
  part('text', { text }),
  part('reasoning', { text }),
  toolInvocationPartSchema,
  part('plan', {
    entries: z.array(
      z.strictObject({ text, state: z.enum(['pending', 'running', 'completed', 'unknown']) }),
    ),
  }),
  part('question', {
    questionKey: cloudIdSchema,
    questions: cloudQuestionsSchema,
    state: z.enum(['pending', 'submitting', 'answered']),
    answers: cloudAnswersSchema.optional(),
  }),
  part('confirmation', {
    confirmationKey: cloudIdSchema,
    state: cloudConfirmationStateSchema,
    ...confirmationFields.shape,
  }),
  part('permission', {
    toolName: cloudIdSchema,
    command: text.optional(),
    variant: z.enum(['danger', 'info']),
    state: z.enum(['pending', 'handled', 'unknown']),
  }),
  part('notice', {
    code: z.enum(['UNSUPPORTED_CONTENT', 'UNSUPPORTED_INTERACTION', 'UNCONFIRMED_TURN']),
  }),
  part('resource', {
    resourceId: cloudIdSchema,
    name: cloudIdSchema,
    mediaType: text.optional(),
    presentation: z.literal('html-preview').optional(),
    directoryId: cloudIdSchema.optional(),
  }),
  part('artifact-link', {
    eventData: artifactLinkSnapshotDataSchema,
    createdAt: z.iso.datetime({ offset: true }).optional(),
  }),
  part('annotation', {
    data: z.union([annotationSchema, legacyAnnotationSchema]).refine(isJsonSafeValue),
    evidenceResources: z
      .array(z.strictObject({ evidenceId: cloudIdSchema, resourceId: cloudIdSchema }))
      .max(128)
      .optional(),
  }),
  part('source-reference', {
    source: z.strictObject({
      kind: z.literal('tamblo-chat'),
      payload: z.string().max(65_536).optional(),
    }),
  }),
]);

export type TurnViewPart = z.infer<typeof turnViewPartSchema>;
