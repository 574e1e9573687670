import {
  feedbackDeliveryStates,
  type FeedbackFailureNotice,
  isDeliveryActive,
} from '#shared/diagnostics/feedback-timeline.ts';
import { toSafeUrl } from './feedback-redaction.ts';
import {
  type TimelineEvent,
  type TimelineSnapshot,
  type TimelineSummary,
  toCount,
  toLabel,
  toSafeError,
} from './timeline-record.ts';
import type {
  FeedbackEvent,
  FeedbackFailure,
  FeedbackStateUpdate,
  TimelineStart,
} from './types.ts';

const maxEvents = 300;

const requestIdPattern = /^[\w-]{1,80}$/;

const finalStates: ReadonlySet<string | undefined> = new Set(['completed', 'expired']);

export type NewEvent = Omit<TimelineEvent, 'occurredAt' | 'sequence'>;

export interface Timeline extends TimelineSnapshot {
  /** Counts the changes. The other two tell which of them reached the file and the disk. */
  revision: number;
  persistedRevision: number;
  syncedRevision: number;
  directoryCreated: boolean;
}

/** Returns a timeline that begins now and is not stored yet. */
export function createTimeline(
  diagnosticId: string,
  { accountScope, entrySource, endpoint }: TimelineStart,
  time: string,
): Timeline {
  return {
    summary: {
      version: 1,
      diagnosticId,
      accountScope,
      endpoint: endpoint === undefined ? undefined : toSafeUrl(endpoint),
      ...(entrySource !== undefined && { entrySource: toLabel(entrySource) ?? 'unknown' }),
      createdAt: time,
      updatedAt: time,
      keyStateChangedAt: time,
      active: true,
      savedLocally: false,
      retryable: false,
      notificationSequence: 0,
      claimedSequence: 0,
      acknowledgedSequence: 0,
      requestedFailures: 0,
      nextEventSequence: 1,
      truncated: false,
      incomplete: false,
      droppedEvents: 0,
      storage: 'memory',
    },
    events: [],
    revision: 0,
    persistedRevision: -1,
    syncedRevision: -1,
    directoryCreated: false,
  };
}

export function append(timeline: Timeline, event: NewEvent, time: string): void {
  const { summary, events } = timeline;
  events.push({ ...event, occurredAt: time, sequence: summary.nextEventSequence });
  summary.nextEventSequence += 1;
  summary.updatedAt = time;
  timeline.revision += 1;
  if (events.length <= maxEvents) return;
  const leastImportant = events.findIndex(({ critical }) => !critical);
  events.splice(Math.max(leastImportant, 0), 1);
  summary.truncated = true;
  summary.droppedEvents += 1;
}

export function applyState(timeline: Timeline, update: FeedbackStateUpdate, time: string): boolean {
  const { summary } = timeline;
  const before = JSON.stringify(summary);
  const { state, savedLocally, retryable, endpoint, jupaOrigin, requestId } = update;
  if (state !== undefined && feedbackDeliveryStates.includes(state)) {
    if (state !== summary.state) summary.keyStateChangedAt = time;
    summary.state = state;
    summary.stateObservedAt = time;
    if (!summary.completedAt) summary.active = isDeliveryActive(state);
    if (finalStates.has(state)) summary.completedAt ??= time;
  }
  if (typeof savedLocally === 'boolean') summary.savedLocally = savedLocally;
  if (typeof retryable === 'boolean') summary.retryable = retryable;
  if (endpoint !== undefined) summary.endpoint = toSafeUrl(endpoint);
  if (jupaOrigin !== undefined) {
    const safeUrl = toSafeUrl(jupaOrigin);
    summary.jupaOrigin = safeUrl && new URL(safeUrl).origin;
  }
  if (requestId !== undefined && requestIdPattern.test(requestId)) summary.requestId ??= requestId;
  if (JSON.stringify(summary) === before) return false;
  summary.updatedAt = time;
  timeline.revision += 1;
  return true;
}

/** Returns the notice of the latest failure, or undefined if there is none or the feedback arrived after all. */
export function toNotice(summary: TimelineSummary): FeedbackFailureNotice | undefined {
  const { latestFailure, diagnosticId, requestId, savedLocally, retryable } = summary;
  if (!latestFailure || summary.state === 'completed') return undefined;
  const { error, ...failure } = latestFailure;
  return {
    diagnosticId,
    ...(requestId && { requestId }),
    sequence: summary.notificationSequence,
    ...failure,
    ...error,
    message: error.message ?? 'Feedback operation failed.',
    savedLocally,
    retryable,
  };
}

export function toText({ summary, events }: TimelineSnapshot): string {
  return JSON.stringify({ summary: { ...summary, storage: 'disk' }, events });
}

/** Records a failure. Returns true, because that always changes the timeline. */
export function applyFailure(timeline: Timeline, failure: FeedbackFailure, time: string): boolean {
  const error = toSafeError(failure.error);
  const phase = toLabel(failure.phase) ?? 'unknown';
  const kind = toLabel(failure.kind) ?? 'unknown';
  const category = toLabel(failure.category);
  const { summary } = timeline;
  const previous = summary.latestFailure;
  const eventSequence = summary.nextEventSequence;
  append(timeline, { phase, event: 'failed', critical: true, error }, time);
  applyState(timeline, failure, time);
  summary.latestFailure = {
    kind,
    ...(category && { category }),
    phase,
    occurredAt: time,
    eventSequence,
    error,
  };
  // A failure that automatic retries only repeat has been reported already.
  const isRepeated =
    previous?.kind === kind && previous.category === category && previous.phase === phase;
  if (failure.forceNotification) summary.requestedFailures += 1;
  if (!isRepeated || failure.forceNotification) summary.notificationSequence += 1;
  return true;
}

/** Returns a timeline that an earlier run of the application has stored. */
export function restoreTimeline({ summary, events }: TimelineSnapshot): Timeline {
  return {
    summary: {
      ...summary,
      // Nothing prepares it any more. A delivery that goes on reports its state again.
      active: summary.active && Boolean(summary.requestId),
      storage: 'disk',
    },
    events,
    revision: 0,
    persistedRevision: 0,
    syncedRevision: 0,
    directoryCreated: true,
  };
}

export function definedCounts(event: FeedbackEvent): Partial<NewEvent> {
  const counts = (['elapsedMs', 'attempt', 'retryDelayMs'] as const).map(
    (name) => [name, toCount(event[name])] as const,
  );
  return Object.fromEntries(counts.filter(([, value]) => value !== undefined));
}
