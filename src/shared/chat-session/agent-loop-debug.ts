import * as z from 'zod';

export const storageIdSchema = z.string().regex(/^\d{13}-[\da-f]{8}$/);

/** Describes one recorded turn. */
export const debugRunManifestSchema = z.object({
  storageId: storageIdSchema,
  status: z.enum(['running', 'completed', 'failed', 'cancelled', 'interrupted']),
  startedAt: z.string(),
  endedAt: z.string().optional(),
  durationMs: z.number().optional(),
  eventCount: z.number(),
  subChatId: z.string(),
  /** The id of the turn. */
  runId: z.string(),
  /** The id of the turn's answer. */
  traceId: z.string().optional(),
  sessionId: z.string().optional(),
  modelId: z.string().optional(),
  harness: z.string().optional(),
  engineId: z.string().optional(),
  apiProtocol: z.string().optional(),
  catalogVersion: z.string().optional(),
});

export type DebugRunManifest = z.infer<typeof debugRunManifestSchema>;

export const debugEventSchema = z.object({
  at: z.string(),
  source: z.enum(['executor', 'sdk', 'session', 'projection', 'ipc', 'renderer']),
  name: z.string(),
  phase: z.literal('observed'),
  status: z.string().optional(),
  data: z.record(z.string(), z.unknown()).optional(),
});

export type DebugEvent = z.infer<typeof debugEventSchema>;

/** Something that a page did with a turn. It has no field that could carry text. */
export const rendererDebugEventSchema = z.object({
  name: z.enum(['answer-shown']),
  runId: z.string().optional(),
  traceId: z.string().optional(),
});

export type RendererDebugEvent = z.infer<typeof rendererDebugEventSchema>;
