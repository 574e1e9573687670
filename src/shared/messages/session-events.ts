import * as z from 'zod';
import { toolDisplaySchema } from '../mcp/tool-display.ts';
import { apiErrorSchema } from './api-error.ts';
import {
  artifactLinkArtifactIdSchema,
  artifactLinkSnapshotDataSchema,
  artifactSchema,
  childRunSchema,
  compactionStatusSchema,
  permissionResultPartSchema,
  toolCallMetadataSchema,
  toolDiffSchema,
  toolPermissionSchema,
  toolTerminalSchema,
} from './assistant-parts.ts';
import { textContentBlockSchema, textPartSchema } from './inline-parts.ts';

const freeRecord = z.record(z.string(), z.unknown());
const compactionSummary = z.array(freeRecord);

/** The tool call that launched the sub-agent in which the event happened; null in the main agent. */
const parentToolUseId = z.string().nullable();

function event<Type extends string, Fields extends z.ZodRawShape>(type: Type, fields: Fields) {
  return z.object({ type: z.literal(type), ...fields });
}

function buildSessionEventSchema() {
  /** The parts that can be replaced or removed by their id. */
  const identifiedPartSchema = z.discriminatedUnion('type', [
    z.object({ ...textPartSchema.shape, id: z.string() }),
    permissionResultPartSchema,
  ]);
  return z.discriminatedUnion('type', [
    event('text-start', { id: z.string(), sourceArtifactId: z.string().optional() }),
    event('text-delta', {
      id: z.string(),
      delta: z.string(),
      contentBlock: z.optional(textContentBlockSchema),
    }),
    event('text-end', { id: z.string() }),
    // Thinking is shown as a call of the pseudo tool "Thinking", which these two events open and fill.
    event('reasoning', { toolCallId: z.string(), text: z.string(), parentToolUseId }),
    event('reasoning-delta', { toolCallId: z.string(), delta: z.string() }),

    event('tool-input-start', {
      toolCallId: z.string(),
      toolName: z.string(),
      parentToolUseId,
      toolMetadata: z.optional(toolCallMetadataSchema),
      display: z.optional(toolDisplaySchema),
    }),
    event('tool-input-delta', { toolCallId: z.string(), inputTextDelta: z.string() }),
    event('tool-input-available', {
      toolCallId: z.string(),
      toolName: z.string(),
      input: z.unknown(),
      parentToolUseId,
      display: z.optional(toolDisplaySchema),
    }),
    event('tool-output-available', { toolCallId: z.string(), output: z.unknown() }),
    event('tool-output-error', { toolCallId: z.string(), errorText: z.string() }),
    event('tool-call-metadata-updated', {
      toolCallId: z.string(),
      metadata: toolCallMetadataSchema,
    }),
    event('tool-diff-available', { toolCallId: z.string(), diff: toolDiffSchema }),
    event('tool-terminal-available', { toolCallId: z.string(), terminal: toolTerminalSchema }),
    event('tool-image-available', {
      toolCallId: z.string(),
      imagePath: z.string().optional(),
      imageUrl: z.string().optional(),
      mediaType: z.string(),
      /** Present only until the image has been written to a file. */
      base64Data: z.string().optional(),
    }),
    event('ask-user-question-result', {
      toolUseId: z.string(),
      answers: freeRecord,
      /** False if the recommended answers were taken because nobody chose. */
      isUsers: z.boolean().optional(),
    }),
    event('permission-result', { toolUseId: z.string(), ...toolPermissionSchema.shape }),

    event('message-part-updated', { part: identifiedPartSchema }),
    event('message-part-removed', { partId: z.string() }),
    event('child-run-updated', { childRun: childRunSchema }),
    event('artifact-available', { artifact: artifactSchema }),
    event('artifact-link-available', {
      artifactId: artifactLinkArtifactIdSchema,
      eventData: artifactLinkSnapshotDataSchema,
      createdAt: z.iso.datetime({ offset: true }).optional(),
    }),

    event('system-Compact', {
      toolCallId: z.string(),
      state: z.enum(['input-streaming', 'output-available', 'output-error']),
    }),
    event('context-compaction-updated', {
      compactionId: z.string(),
      status: compactionStatusSchema,
      summary: compactionSummary.nullish(),
      errorText: z.string().nullish(),
      metadata: freeRecord.nullish(),
    }),
    event('context-compaction-summary-available', {
      compactionId: z.string(),
      summary: compactionSummary,
    }),
    event('context-compact-result', {
      status: z.enum(['success', 'noop', 'failure']),
      originalTokens: z.number().optional(),
      newTokens: z.number().optional(),
      durationMs: z.number().optional(),
      errorText: z.string().optional(),
    }),

    event('message-metadata', { messageMetadata: freeRecord }),
    event('error', { errorText: z.string() }),
    event('auth-error', { errorText: z.string() }),
    event('api-error', apiErrorSchema.shape),
    event('finish', {}),
  ]);
}

/** One event of a running turn. The schema is built on first use, because most readers need only the type. */
export const sessionEventSchema = z.lazy(buildSessionEventSchema);

export type SessionEvent = z.infer<typeof sessionEventSchema>;
export type SessionEventOf<Type extends SessionEvent['type']> = Extract<
  SessionEvent,
  { type: Type }
>;

const otherEvents: ReadonlySet<SessionEvent['type']> = new Set([
  'text-start',
  'child-run-updated',
  'context-compact-result',
]);

/** Returns whether the event changes the streaming assistant message. */
export function isAssistantProjectionEvent(event: SessionEvent): boolean {
  return !otherEvents.has(event.type);
}
