import * as z from 'zod/mini';
import { toolDisplaySchema } from '../mcp/tool-display.ts';
import { apiErrorSchema } from './api-error.ts';
import { isSafeArtifactLinkUrl } from './safe-link.ts';

const freeRecord = z.record(z.string(), z.unknown());

/** The metadata that an engine reports for a tool call. */
export const toolCallMetadataSchema = z.object({
  title: z.optional(z.string()),
  kind: z.optional(z.string()),
  status: z.optional(z.string()),
  locations: z.optional(z.array(z.object({ path: z.string(), line: z.optional(z.number()) }))),
  rawInput: z.optional(z.unknown()),
  rawOutput: z.optional(z.unknown()),
  metadata: z.optional(freeRecord),
  executionId: z.optional(z.string()),
});

export const toolDiffSchema = z.object({
  path: z.string(),
  oldText: z.nullish(z.string()),
  newText: z.string(),
  metadata: z.optional(freeRecord),
});

export const toolTerminalSchema = z.object({
  terminalId: z.string(),
  metadata: z.optional(freeRecord),
});

/** An image in a tool's result, as a local file or a URL. */
const toolImageSchema = z.object({
  path: z.optional(z.string()),
  url: z.optional(z.string()),
  mediaType: z.string(),
});

export const toolPermissionSchema = z.object({
  /** Set when the request ended without a decision, because it was stopped or timed out. */
  isUnanswered: z.optional(z.boolean()),
  approved: z.boolean(),
  message: z.optional(z.string()),
});

const toolPartSchema = z.object({
  type: z.templateLiteral(['tool-', z.string()]),
  toolCallId: z.string(),
  toolName: z.string(),
  /** For a sub-agent's call, the id of the call that launched the sub-agent. */
  parentToolUseId: z.optional(z.string()),
  /** The state "call" means that the call was interrupted and has no result. */
  state: z.enum(['input-streaming', 'input-available', 'output-available', 'output-error', 'call']),
  interrupted: z.optional(z.boolean()),
  /** The input's JSON text while it streams. It is removed once the input is complete. */
  inputText: z.optional(z.string()),
  input: z.optional(z.unknown()),
  output: z.optional(z.unknown()),
  errorText: z.optional(z.string()),
  toolMetadata: z.optional(toolCallMetadataSchema),
  /** How to show the call. Answers of earlier versions and an engine's own tools have none. */
  display: z.optional(toolDisplaySchema),
  toolDiffs: z.optional(z.array(toolDiffSchema)),
  toolTerminals: z.optional(z.array(toolTerminalSchema)),
  imagePaths: z.optional(z.array(toolImageSchema)),
  permission: z.optional(toolPermissionSchema),
  /** What the user answered to the questions in the input. */
  answers: z.optional(freeRecord),
});

/** A sub-agent as an engine reports it, apart from the tool call that launched it. */
export const childRunSchema = z.object({
  id: z.string(),
  name: z.string(),
  status: z.string(),
  launcherKind: z.optional(z.string()),
  subagentType: z.optional(z.string()),
  prompt: z.optional(z.string()),
  description: z.optional(z.string()),
  parentToolCallId: z.optional(z.string()),
  parentChildRunId: z.optional(z.string()),
  metadata: z.optional(freeRecord),
  resultText: z.optional(z.string()),
  errorText: z.optional(z.string()),
});

const childRunPartSchema = z.object({ type: z.literal('child-run'), childRun: childRunSchema });

export const compactionStatusSchema = z.enum([
  'in-progress',
  'completed',
  'failed',
  'cancelled',
  'unknown',
]);

const compactionPartSchema = z.object({
  type: z.literal('system-Compact'),
  toolCallId: z.string(),
  state: z.enum(['call', 'output-available', 'output-error']),
  compaction: z.optional(
    z.object({
      status: compactionStatusSchema,
      summary: z.array(z.object({ content: freeRecord })),
      errorText: z.optional(z.string()),
      metadata: z.optional(freeRecord),
    }),
  ),
  errorText: z.optional(z.string()),
});

/** A file or a link that the turn produced. */
export const artifactSchema = z.object({
  artifactId: z.string(),
  sourceToolCallId: z.optional(z.string()),
  sourceMessageId: z.optional(z.string()),
  disposition: z.enum(['published', 'discovered', 'inline', 'unknown']),
  mediaType: z.enum(['image', 'audio', 'video', 'file']),
  path: z.optional(z.string()),
  url: z.optional(z.string()),
  mimeType: z.optional(z.string()),
  fileName: z.optional(z.string()),
  metadata: z.optional(freeRecord),
});

const artifactPartSchema = z.extend(artifactSchema, {
  type: z.literal('artifact'),
  state: z.literal('output-available'),
});

export const artifactLinkArtifactIdSchema = z.string().check(z.minLength(1), z.maxLength(512));

/** An online resource that a tool call made or found. */
export const artifactLinkSnapshotDataSchema = z.looseObject({
  sessionUpdate: z.optional(z.string()),
  resourceType: z.string(),
  resourceId: z.string(),
  targetUrl: z.string().check(z.refine(isSafeArtifactLinkUrl)),
  _meta: z.looseObject({ tool_call_id: z.string() }),
});

const artifactLinkPartSchema = z.object({
  type: z.literal('artifact-link'),
  artifactId: artifactLinkArtifactIdSchema,
  sourceToolCallId: z.string(),
  eventData: artifactLinkSnapshotDataSchema,
  state: z.literal('output-available'),
  createdAt: z.optional(z.iso.datetime({ offset: true })),
});

/** A decision about a tool call, which the message shows on its own line. */
export const permissionResultPartSchema = z.object({
  type: z.literal('permission-result'),
  id: z.string(),
  toolName: z.string(),
  approved: z.boolean(),
  command: z.optional(z.string()),
});

const apiErrorPartSchema = z.extend(apiErrorSchema, { type: z.literal('api-error') });

const errorPartSchema = z.object({
  type: z.enum(['error', 'auth-error']),
  errorText: z.string(),
});

export const assistantPartSchemas = [
  toolPartSchema,
  childRunPartSchema,
  compactionPartSchema,
  artifactPartSchema,
  artifactLinkPartSchema,
  permissionResultPartSchema,
  apiErrorPartSchema,
  errorPartSchema,
] as const;

export type ToolPart = z.infer<typeof toolPartSchema>;
export type ChildRunPart = z.infer<typeof childRunPartSchema>;
export type CompactionStatus = z.infer<typeof compactionStatusSchema>;
export type CompactionPart = z.infer<typeof compactionPartSchema>;
export type Artifact = z.infer<typeof artifactSchema>;
