import { trackingService } from '#main/lib/observability/tracking-service.ts';
import type { ReviewOutcome } from '#main/lib/permissions/auto-review/auto-mode-session.ts';
import type { ReviewMeasurement } from '#main/lib/permissions/auto-review/review-answer.ts';
import { SECURITY_EVENTS } from '#shared/tracking-events/security.ts';

const operations = ['read', 'list', 'write', 'create', 'delete', 'rename'];
const objectTypes = ['file', 'directory', 'unknown'];

export function trackSandboxAccessDecision(
  sessionId: string,
  approved: boolean,
  operation: unknown,
  objectType: unknown,
): void {
  trackingService.track({
    event_type: SECURITY_EVENTS.SANDBOX_ACCESS_DECISION,
    session_id: sessionId,
    result: 'success',
    approved,
    operation: operations.find((known) => known === operation),
    object_type: objectTypes.find((known) => known === objectType),
  });
}

/** Reports how an automatic review ended. The times are those of the performance clock. */
export function trackReviewRequest(
  context: ReviewMeasurement,
  startedAt: number,
  allowed: boolean,
  result: ReviewOutcome | undefined,
  userWait: ReviewMeasurement['userWait'],
): void {
  const now = performance.now();
  const total = Math.max(0, now - startedAt);
  const waited = userWait
    ? Math.max(0, Math.min(now, userWait.end) - Math.max(startedAt, userWait.start))
    : 0;
  trackingService.track({
    event_type: SECURITY_EVENTS.AUTO_REVIEW_REQUEST_FINISHED,
    budget_ms: Number.isFinite(context.budgetMs) ? context.budgetMs : undefined,
    timeout_stage: context.timeoutStage ?? result?.timeoutStage,
    error_code: result?.errorCode,
    path: context.path,
    outcome: context.outcome ?? (allowed ? 'allow' : 'unavailable'),
    environment: context.environment,
    tool_category: context.toolCategory,
    request_total_ms: total,
    user_wait_ms: waited,
    execution_wait_ms: Math.max(0, total - waited),
    review_id: result?.reviewId,
    automatic_outcome: result?.assessment?.outcome,
    prepared_reused: result?.preparedReused === true,
    prepared_discarded: result?.preparedDiscarded === true,
  });
}
