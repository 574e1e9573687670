import { beforeEach, expect, it } from 'vitest';
import type {
  FeedbackDeliveryState,
  FeedbackFailureNotice,
} from '#shared/diagnostics/feedback-timeline.ts';
import { DiagnosticNoticeTracker, FeedbackResultNotices } from './notice-memory.ts';

const result = (requestId: string, state: FeedbackDeliveryState = 'completed') => ({
  requestId,
  state,
});
const failure = (diagnosticId: string, sequence: number, requestId?: string) =>
  ({ diagnosticId, sequence, requestId }) as FeedbackFailureNotice;

beforeEach(() => localStorage.clear());

it('announces each end of a delivery once per account, also after a restart', () => {
  const first = new FeedbackResultNotices(localStorage);
  const failed = result('a', 'needs-attention');
  expect(first.take('ann', [failed, failed, result('b', 'sending')])).toEqual([failed]);
  expect(first.take('ann', [result('a')])).toEqual([result('a')]);
  const restarted = new FeedbackResultNotices(localStorage);
  expect(restarted.pending('ann', [failed, result('a')])).toEqual([]);
  expect(restarted.pending('bob', [failed])).toEqual([failed]);
});

it.each(['{', '"text"', '[1, null]'])('starts anew when %s is stored', (stored) => {
  localStorage.setItem('feedback-notices', stored);
  expect(new FeedbackResultNotices(localStorage).take('ann', [result('a')])).toHaveLength(1);
});

it('replaces a visible failure only by a later one of the same feedback', () => {
  const tracker = new DiagnosticNoticeTracker();
  const [early, late, other] = [failure('a', 1), failure('a', 2, 'r'), failure('b', 1)];
  tracker.show(early);
  expect(tracker.candidate([early, other])).toBeUndefined();
  expect(tracker.candidate([other, late])).toBe(late);
  tracker.show(late);
  tracker.reconcile([failure('a', 2, 'r'), other]);
  expect(tracker.visible).toEqual(late);
  tracker.completed(['r']);
  expect(tracker.visible).toBeUndefined();
  expect(tracker.candidate([late, other])).toBe(other);
  tracker.show(other);
  tracker.reconcile([late]);
  expect(tracker.visible).toBeUndefined();
});
