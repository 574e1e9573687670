import * as z from 'zod';
import { toolDisplaySchema } from '../mcp/tool-display.ts';
import { apiErrorSchema } from './api-error.ts';
import { isSafeArtifactLinkUrl } from './safe-link.ts';

const freeRecord = z.record(z.string(), z.unknown());

/** The metadata that an engine reports for a tool call. */
export const toolCallMetadataSchema = z.object({
  title: z.string().optional(),
  kind: z.string().optional(),
  status: z.string().optional(),
  locations: z.array(z.object({ path: z.string(), line: z.number().optional() })).optional(),
  rawInput: z.unknown().optional(),
  rawOutput: z.unknown().optional(),
  metadata: freeRecord.optional(),
  executionId: z.string().optional(),
});

export const toolDiffSchema = z.object({
  path: z.string(),
  oldText: z.string().nullish(),
  newText: z.string(),
  metadata: freeRecord.optional(),
});

export const toolTerminalSchema = z.object({
  terminalId: z.string(),
  metadata: freeRecord.optional(),
});

/** An image in a tool's result, as a local file or a URL. */
const toolImageSchema = z.object({
  path: z.string().optional(),
  url: z.string().optional(),
  mediaType: z.string(),
});

export const toolPermissionSchema = z.object({
  /** Set when the request ended without a decision, because it was stopped or timed out. */
  isUnanswered: z.boolean().optional(),
  approved: z.boolean(),
  message: z.string().optional(),
});

const toolPartSchema = z.object({
  type: z.templateLiteral(['tool-', z.string()]),
  toolCallId: z.string(),
  toolName: z.string(),
  /** For a sub-agent's call, the id of the call that launched the sub-agent. */
  parentToolUseId: z.string().optional(),
  /** The state "call" means that the call was interrupted and has no result. */
  state: z.enum(['input-streaming', 'input-available', 'output-available', 'output-error', 'call']),
  interrupted: z.boolean().optional(),
  /** The input's JSON text while it streams. It is removed once the input is complete. */
  inputText: z.string().optional(),
  input: z.unknown().optional(),
  output: z.unknown().optional(),
  errorText: z.string().optional(),
  toolMetadata: toolCallMetadataSchema.optional(),
  /** How to show the call. Answers of earlier versions and an engine's own tools have none. */
  display: toolDisplaySchema.optional(),
  toolDiffs: z.array(toolDiffSchema).optional(),
  toolTerminals: z.array(toolTerminalSchema).optional(),
  imagePaths: z.array(toolImageSchema).optional(),
  permission: toolPermissionSchema.optional(),
  /** What the user answered to the questions in the input. */
  answers: freeRecord.optional(),
});

/** A sub-agent as an engine reports it, apart from the tool call that launched it. */
export const childRunSchema = z.object({
  id: z.string(),
  name: z.string(),
  status: z.string(),
  launcherKind: z.string().optional(),
  subagentType: z.string().optional(),
  prompt: z.string().optional(),
  description: z.string().optional(),
  parentToolCallId: z.string().optional(),
  parentChildRunId: z.string().optional(),
  metadata: freeRecord.optional(),
  resultText: z.string().optional(),
  errorText: z.string().optional(),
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
  compaction: z
    .object({
      status: compactionStatusSchema,
      summary: z.array(z.object({ content: freeRecord })),
      errorText: z.string().optional(),
      metadata: freeRecord.optional(),
    })
    .optional(),
  errorText: z.string().optional(),
});

/** A file or a link that the turn produced. */
export const artifactSchema = z.object({
  artifactId: z.string(),
  sourceToolCallId: z.string().optional(),
  sourceMessageId: z.string().optional(),
  disposition: z.enum(['published', 'discovered', 'inline', 'unknown']),
  mediaType: z.enum(['image', 'audio', 'video', 'file']),
  path: z.string().optional(),
  url: z.string().optional(),
  mimeType: z.string().optional(),
  fileName: z.string().optional(),
  metadata: freeRecord.optional(),
});

const artifactPartSchema = artifactSchema.extend({
  type: z.literal('artifact'),
  state: z.literal('output-available'),
});

export const artifactLinkArtifactIdSchema = z.string().min(1).max(512);

/** An online resource that a tool call made or found. */
export const artifactLinkSnapshotDataSchema = z.looseObject({
  sessionUpdate: z.string().optional(),
  resourceType: z.string(),
  resourceId: z.string(),
  targetUrl: z.string().refine(isSafeArtifactLinkUrl),
  _meta: z.looseObject({ tool_call_id: z.string() }),
});

const artifactLinkPartSchema = z.object({
  type: z.literal('artifact-link'),
  artifactId: artifactLinkArtifactIdSchema,
  sourceToolCallId: z.string(),
  eventData: artifactLinkSnapshotDataSchema,
  state: z.literal('output-available'),
  createdAt: z.iso.datetime({ offset: true }).optional(),
});

/** A decision about a tool call, which the message shows on its own line. */
export const permissionResultPartSchema = z.object({
  type: z.literal('permission-result'),
  id: z.string(),
  toolName: z.string(),
  approved: z.boolean(),
  command: z.string().optional(),
});

const apiErrorPartSchema = apiErrorSchema.extend({ type: z.literal('api-error') });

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
