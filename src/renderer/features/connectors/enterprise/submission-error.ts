import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { readRpcErrorDetails } from '#renderer/platform/rpc/error-classifiers.ts';

export type SubmissionFailure =
  | {
      kind: 'known';
      error: 'submissionInProgress' | 'unauthorized' | 'forbidden' | 'unavailable';
    }
  /** The market's own explanation. */
  | { kind: 'serverDetail'; message: string }
  | { kind: 'generic' };

interface SubmissionErrorDetails {
  reason?: string;
  httpStatus?: number;
  message?: string;
}

const knownStatuses = new Map([
  [401, 'unauthorized'],
  [403, 'forbidden'],
  [503, 'unavailable'],
] as const);
const maxMessageLength = 200;

/** Decides what to tell a user whose connector the organisation's market has not accepted. */
export function classifyConnectorSubmissionError({
  reason,
  httpStatus = 0,
  message = '',
}: SubmissionErrorDetails): SubmissionFailure {
  if (reason === 'submission_in_progress') return { kind: 'known', error: 'submissionInProgress' };
  const known = knownStatuses.get(httpStatus as 401);
  if (known) return { kind: 'known', error: known };
  const detail = message.trim().slice(0, maxMessageLength);
  return detail && httpStatus >= 400 && httpStatus <= 499
    ? { kind: 'serverDetail', message: detail }
    : { kind: 'generic' };
}

export function readSubmissionErrorDetails(error: unknown): SubmissionErrorDetails {
  const details: unknown = readRpcErrorDetails(error);
  const { reason, httpStatus, message } = isRecord(details) ? details : {};
  return {
    reason: typeof reason === 'string' ? reason : undefined,
    httpStatus: typeof httpStatus === 'number' ? httpStatus : undefined,
    message: typeof message === 'string' ? message : errorMessage(error),
  };
}
