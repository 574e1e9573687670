import type { GpuRecoveryState } from './gpu-state.ts';

type GpuAttempt = NonNullable<GpuRecoveryState['attempt']>;

// Each function returns the next recovery state and leaves the given one as it is.

/** Records that the main window starts. A launch that ends in this phase counts as a failure. */
export function beginGpuAttempt(
  state: GpuRecoveryState,
  attempt: Omit<GpuAttempt, 'phase' | 'issue'>,
): GpuRecoveryState {
  return { ...structuredClone(state), attempt: { ...attempt, phase: 'starting' } };
}

/** Records that the window rendered and stayed responsive. A software trial that passes is kept for later launches. */
export function finishGpuStartup(
  state: GpuRecoveryState,
  attemptId: string,
  at: number,
): GpuRecoveryState {
  const next = structuredClone(state);
  const attempt = findStarting(next, attemptId);
  if (!attempt) return next;
  attempt.phase = 'passed';
  delete attempt.issue;
  next.consecutiveFailures = 0;
  if (attempt.reason === 'trial' && next.trial === 'running') {
    next.trial = 'succeeded';
    next.autoDisabled = { reason: 'startup-trial-success', releaseKey: next.releaseKey, at };
  }
  return next;
}

/** Records that nothing can be said about this start, so that it does not count as a failure. */
export function cancelGpuAttempt(state: GpuRecoveryState, attemptId: string): GpuRecoveryState {
  const next = structuredClone(state);
  const attempt = findStarting(next, attemptId);
  if (!attempt) return next;
  attempt.phase = 'cancelled';
  if (attempt.reason === 'trial' && next.trial === 'running') next.trial = 'inconclusive';
  return next;
}

export function recordGpuIssue(
  state: GpuRecoveryState,
  attemptId: string,
  issue: string,
): GpuRecoveryState {
  const next = structuredClone(state);
  const attempt = findStarting(next, attemptId);
  if (attempt) attempt.issue = issue;
  return next;
}

/** Makes later launches of this release use software rendering. */
export function disableAfterGpuFailure(state: GpuRecoveryState, at: number): GpuRecoveryState {
  const next = structuredClone(state);
  next.autoDisabled = { reason: 'gpu-process-failure', releaseKey: next.releaseKey, at };
  if (next.attempt?.phase === 'starting') next.attempt.phase = 'cancelled';
  return next;
}

function findStarting({ attempt }: GpuRecoveryState, id: string): GpuAttempt | undefined {
  return attempt?.id === id && attempt.phase === 'starting' ? attempt : undefined;
}
