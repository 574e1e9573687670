import type {
  FeedbackDeliveryState,
  FeedbackFailureNotice,
} from '#shared/diagnostics/feedback-timeline.ts';
import { CodedError } from '#shared/errors.ts';
import type { TimelineSnapshot, TimelineSummary } from './timeline-record.ts';

/** The account scope of feedback that was written before signing in. */
export const ANONYMOUS_FEEDBACK_SCOPE = 'anonymous';

/** Thrown when the account, or the feedback that an operation acts for, changed while it ran. */
export class FeedbackScopeChangedError extends CodedError {
  constructor(message = 'Feedback account changed') {
    super('FEEDBACK_SCOPE_CHANGED', { message });
  }
}

/** Thrown while it is not known yet which account is signed in, or while its credential is not usable. */
export class FeedbackAuthNotReadyError extends CodedError {
  constructor(message = 'Feedback account is not ready') {
    super('FEEDBACK_AUTH_NOT_READY', { message });
  }
}

/** The account and the service for which feedback is submitted now. */
export interface FeedbackSubmissionScope {
  accountScope: string;
  endpoint: string;
  /** Whether feedback written before signing in may be delivered for this account. */
  allowAnonymousDelivery: boolean;
}

export interface FeedbackEvent {
  phase: string;
  /** "started", "succeeded", "failed" or another name. */
  event: string;
  error?: unknown;
  /** Events that matter after a crash are flushed to the disk. Failures always are. */
  critical?: boolean;
  elapsedMs?: number;
  attempt?: number;
  retryDelayMs?: number;
}

export interface FeedbackStateUpdate {
  state?: FeedbackDeliveryState;
  savedLocally?: boolean;
  retryable?: boolean;
  endpoint?: string;
  jupaOrigin?: string;
  /** Binds the timeline to a submitted feedback. */
  requestId?: string;
}

export interface FeedbackFailure extends Omit<FeedbackStateUpdate, 'endpoint' | 'jupaOrigin'> {
  kind: string;
  category?: string;
  phase: string;
  error: unknown;
  /** Raises a new notice although the same failure was reported before, since the user asked for this attempt. */
  forceNotification?: boolean;
}

export interface TimelineStart {
  accountScope: string;
  /** Where the user began the feedback. */
  entrySource?: string;
  endpoint?: string;
}

/** Keeps the timelines of feedback. No operation waits longer than a moment for the disk. */
export interface FeedbackDiagnostics {
  /** Opens the timeline of a feedback. */
  start(options: TimelineStart): Promise<{ diagnosticId: string }>;
  /** Does nothing for an unknown timeline. */
  record(diagnosticId: string, event: FeedbackEvent): Promise<void>;
  updateState(diagnosticId: string, update: FeedbackStateUpdate): Promise<void>;
  /** Records a failure and raises a new notice for pages. */
  fail(diagnosticId: string, failure: FeedbackFailure): Promise<void>;
  /** Throws "Unknown diagnostic record" or "Diagnostic account scope mismatch". */
  snapshot(diagnosticId: string, accountScope: string): Promise<TimelineSnapshot>;
  listFailures(accountScope: string): Promise<FeedbackFailureNotice[]>;
  claim(
    diagnosticId: string,
    sequence: number,
    owner: string,
    check: () => boolean,
  ): Promise<FeedbackFailureNotice | undefined>;
  acknowledgeFailure(
    diagnosticId: string,
    sequence: number,
    owner: string,
    callback: (summary: TimelineSummary) => void,
  ): Promise<boolean>;
}
