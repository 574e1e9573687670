import * as z from 'zod';

const id = z.string().min(1);
/** Milliseconds since the epoch. */
const time = z.number();

const choiceSchema = z.object({
  /** The cases that were offered. */
  cases: z.array(z.object({ id, title: z.string() })),
  selectedCaseId: id,
});
export type DemoSessionChoice = z.infer<typeof choiceSchema>;

/** The task into which a case was imported. */
const targetSchema = z.object({ caseId: id, chatId: id, subChatId: id });
export type DemoSessionTarget = z.infer<typeof targetSchema>;

const executionSchema = z.object({
  turnId: id,
  /** The digest of the account that the probe ran for. */
  ownerKey: z.string(),
  sessionId: id,
  sessionName: z.string(),
  promptPreview: z.string(),
  sessionCreatedAt: time,
  startedAt: time,
  appModeId: z.string().optional(),
  outcome: z.object({ status: id, endedAt: time }).optional(),
  /** True once the promotion service knows the outcome. */
  reported: z.boolean().optional(),
});
/** One attempt to find out whether the user's account can run tasks. */
export type ProbeExecution = z.infer<typeof executionSchema>;

const replaySchema = z.object({
  instanceId: id,
  /** "completed" once the user has watched the replay. */
  status: z.enum(['pending', 'completed']),
  probeStatus: z.enum(['pending', 'succeeded', 'failed']).optional(),
  probeExecution: executionSchema.optional(),
  /** Oldest first. */
  previousProbeExecutions: z.array(executionSchema).optional(),
  probeAttemptCount: z.int().optional(),
  probeFailedAt: time.optional(),
});
export type DemoReplayState = z.infer<typeof replaySchema>;

export const demoSessionReceiptSchema = z.object({
  choice: choiceSchema,
  targets: z.array(targetSchema),
  replay: replaySchema.optional(),
});

/** What was imported for a promotion, and how far its replay and its qualification probe have come. */
export type DemoSessionReceipt = z.infer<typeof demoSessionReceiptSchema>;
