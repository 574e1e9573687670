import * as z from 'zod';
import { feedbackIdSchema } from '#shared/diagnostics/feedback.ts';
import { feedbackDeliveryStates } from '#shared/diagnostics/feedback-timeline.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';

/** Marks feedback that the product's support has asked for, with the computer's logs. */
export const REMOTE_LOG_ORIGIN = 'remote-log-collection';

/** The fields with which the upload is opened, by their names in the service. */
const initiateSchema = z.looseObject({
  request_id: z.string(),
  file_name: z.string(),
  file_size: z.number(),
  file_sha256: z.string(),
  description: z.string(),
  extra: z.string().optional(),
  ide_type: z.string().optional(),
  ide_version: z.string().optional(),
  plugin_version: z.string().optional(),
  user_id: z.string().optional(),
  org_id: z.string().optional(),
  user_name: z.string().optional(),
  img_urls: z.string().optional(),
});
export type FeedbackInitiate = z.infer<typeof initiateSchema>;

const trackingContextSchema = z.object({ operationId: z.string(), startedAt: z.number() });

const commonFields = {
  requestId: feedbackIdSchema,
  diagnosticId: feedbackIdSchema.optional(),
  accountScope: z.string(),
  createdAt: z.string(),
  zipPath: z.string(),
  initiate: initiateSchema,
};

/** A record that an earlier release has stored. */
const versionOneSchema = z.looseObject({
  ...commonFields,
  version: z.undefined().optional(),
  stage: z.string().optional(),
});

const feedbackRecordSchema = z.object({
  ...commonFields,
  version: z.literal(2),
  /** The service's address. Empty until the record of an earlier release is sent. */
  endpoint: z.string(),
  state: z.enum(feedbackDeliveryStates),
  /** "migration", "retry-limit", "files", "rejected" or "unauthorized". */
  attentionReason: z.string().optional(),
  /** The step that an earlier release had reached. */
  stage: z.string().optional(),
  updatedAt: z.string(),
  chain: z.enum(['direct', 'legacy']),
  imagePaths: z.array(z.string()),
  imageURLs: z.array(z.string()),
  attempt: z.number().default(0),
  automaticRetryCount: z.number().optional(),
  /** Milliseconds since the epoch, 0 for none. */
  nextAttemptAt: z.number(),
  /** The service's answer for feedback that has arrived. */
  completedResult: z
    .object({ url: z.string().optional(), isLocalOnly: z.boolean().optional() })
    .optional(),
  origin: z.string().optional(),
  attachmentRecoveryBinding: z.string().optional(),
  trackingContext: trackingContextSchema.optional(),
  trackingAttempt: z.number().optional(),
  trackingFinal: z.boolean().optional(),
});
export type FeedbackRecord = z.infer<typeof feedbackRecordSchema>;

export const storedFeedbackSchema = z.union([feedbackRecordSchema, versionOneSchema]);
export type StoredFeedback = z.infer<typeof storedFeedbackSchema>;

/** Returns a stored record in its current form. */
export function normalizeFeedback(stored: StoredFeedback): FeedbackRecord {
  if (stored.version === 2) {
    const { attempt, automaticRetryCount = Math.max(0, attempt - 1) } = stored;
    return { ...stored, automaticRetryCount };
  }
  const { requestId, diagnosticId, accountScope, createdAt, zipPath, initiate, stage } = stored;
  return {
    version: 2,
    requestId,
    ...(diagnosticId !== undefined && { diagnosticId }),
    accountScope,
    createdAt,
    zipPath,
    initiate,
    ...(stage !== undefined && { stage }),
    endpoint: '',
    state: 'needs-attention',
    attentionReason: 'migration',
    updatedAt: createdAt,
    chain: 'direct',
    imagePaths: [],
    imageURLs: initiate.img_urls?.split(',').filter((url) => url !== '') ?? [],
    automaticRetryCount: 0,
    attempt: 0,
    nextAttemptAt: 0,
  };
}

/** Returns whether the user can send the feedback again. */
export function canRetry({ state, stage, attentionReason }: FeedbackRecord): boolean {
  if (state === 'waiting-network') return true;
  return state === 'needs-attention' && stage !== 'COMPLETED' && attentionReason !== 'files';
}

/** The service's answer was an error. */
export class FeedbackServiceError extends CodedError {
  readonly status: number;
  /** The service's own code. */
  readonly serviceCode: string | undefined;

  constructor(status: number, { message, code }: { message: string; code?: string }) {
    super('FEEDBACK_SERVICE_FAILED', { message, details: { status, serviceCode: code } });
    this.status = status;
    this.serviceCode = code;
  }
}

export class FeedbackSubmissionError extends CodedError {
  readonly requestId: string;

  constructor(message: string, requestId: string, cause?: unknown) {
    super('FEEDBACK_SUBMISSION_FAILED', { message, cause });
    this.requestId = requestId;
  }
}

/** A file of a feedback is missing, is not the one that was saved, or is not what it should be. */
export class FeedbackAttachmentError extends CodedError {
  constructor(message: string, cause?: unknown) {
    super('FEEDBACK_ATTACHMENT_INVALID', { message, cause });
  }
}

export class FeedbackArchiveOverwriteError extends CodedError {
  constructor() {
    const message = 'The diagnostic package of a feedback cannot be overwritten';
    super('FEEDBACK_ARCHIVE_OVERWRITE', { message });
  }
}

const maxExtraLength = 4096;
const uuid = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;
export const bindingPattern = /^[\da-f]{64}$/;

/** Returns whether the product's support has asked for the feedback. */
export function isRemoteLogFeedback({
  origin,
  requestId,
  initiate: { extra = '' },
}: Pick<FeedbackRecord, 'origin' | 'requestId' | 'initiate'>): boolean {
  if (origin === REMOTE_LOG_ORIGIN) return true;
  const facts = extra.length <= maxExtraLength ? parseJson(extra) : undefined;
  if (!isRecord(facts)) return false;
  const { remoteLogRequestId, remoteLogTaskId, remoteLogBinding } = facts;
  return (
    remoteLogRequestId === requestId &&
    typeof remoteLogTaskId === 'string' &&
    uuid.test(remoteLogTaskId) &&
    typeof remoteLogBinding === 'string' &&
    bindingPattern.test(remoteLogBinding)
  );
}
