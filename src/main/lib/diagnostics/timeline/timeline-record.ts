import * as z from 'zod';
import { feedbackDeliveryStates } from '#shared/diagnostics/feedback-timeline.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { sanitizeFeedbackDiagnosticText } from './feedback-redaction.ts';

const count = z.number().int().nonnegative();

/** An error without anything that could identify the user or hold a secret. */
const safeErrorSchema = z.object({
  message: z.string().optional(),
  code: z.string().optional(),
  status: z.number().optional(),
});

const eventSchema = z.object({
  phase: z.string(),
  event: z.string(),
  occurredAt: z.string(),
  sequence: count,
  error: safeErrorSchema.optional(),
  critical: z.boolean().optional(),
  elapsedMs: count.optional(),
  attempt: count.optional(),
  retryDelayMs: count.optional(),
  claimedSequence: count.optional(),
});

const summarySchema = z.object({
  version: z.literal(1),
  diagnosticId: z.string(),
  accountScope: z.string(),
  endpoint: z.string().optional(),
  jupaOrigin: z.string().optional(),
  /** Where the user began the feedback. */
  entrySource: z.string().optional(),
  requestId: z.string().optional(),
  createdAt: z.string(),
  updatedAt: z.string(),
  /** The last change of the delivery state. */
  keyStateChangedAt: z.string(),
  stateObservedAt: z.string().optional(),
  completedAt: z.string().optional(),
  state: z.enum(feedbackDeliveryStates).optional(),
  /** Whether the feedback is being prepared or delivered. */
  active: z.boolean(),
  savedLocally: z.boolean(),
  retryable: z.boolean(),
  /** The number of the latest failure notice. */
  notificationSequence: count,
  /** The latest notice that a page has shown. */
  claimedSequence: count,
  /** The latest notice that the user has dismissed. */
  acknowledgedSequence: count,
  /** Counts the failures of attempts that the user asked for. Each of them is reported anew. */
  requestedFailures: count,
  nextEventSequence: count,
  latestFailure: z
    .object({
      kind: z.string(),
      category: z.string().optional(),
      phase: z.string(),
      occurredAt: z.string(),
      eventSequence: count,
      error: safeErrorSchema,
    })
    .optional(),
  truncated: z.boolean(),
  incomplete: z.boolean(),
  droppedEvents: count,
  storage: z.enum(['memory', 'disk']),
});

export const timelineSchema = z.object({ summary: summarySchema, events: z.array(eventSchema) });

export type SafeError = z.infer<typeof safeErrorSchema>;
export type TimelineEvent = z.infer<typeof eventSchema>;
export type TimelineSummary = z.infer<typeof summarySchema>;
export type TimelineSnapshot = z.infer<typeof timelineSchema>;

const maxMessageBytes = 1000;
const label = /^[a-z][\w.:/-]{0,63}$/i;

/** Returns the value if it is a short name, and undefined for other texts, which could hold anything. */
export function toLabel(value: unknown): string | undefined {
  return typeof value === 'string' && label.test(value) ? value : undefined;
}

export function toSafeError(error: unknown): SafeError {
  const { status, statusCode } = isRecord(error) ? error : {};
  const httpStatus = [status, statusCode].find((item) => Number.isSafeInteger(item));
  const message =
    isRecord(error) && typeof error.message === 'string' ? error.message : errorMessage(error);
  const safe = sanitizeFeedbackDiagnosticText(message, maxMessageBytes);
  const code = toLabel(errorCode(error));
  return {
    ...(safe && { message: safe }),
    ...(code && { code }),
    ...(httpStatus !== undefined && { status: Number(httpStatus) }),
  };
}

/** Returns whole milliseconds or another count, or undefined if the value is none. */
export function toCount(value: unknown): number | undefined {
  const isCount = typeof value === 'number' && Number.isFinite(value) && value >= 0;
  return isCount ? Math.min(Math.floor(value), Number.MAX_SAFE_INTEGER) : undefined;
}
