import { type GraphicsAdapter, matchGpuBlacklist } from './gpu-blacklist.ts';
import type { GpuConfig } from './gpu-config-service.ts';
import type { GpuPlanReason, GpuRecoveryState } from './gpu-state.ts';

export interface GpuReleaseContext {
  releaseKey: string;
  /** Whether this release can be told apart from the previous one. Failures are counted only then. */
  reliableVersion: boolean;
}

export interface GpuStartupPlan {
  /** The recovery state to store for the next launch. */
  state: GpuRecoveryState;
  mode: 'gpu' | 'software';
  reason: GpuPlanReason;
}

/**
 * Chooses GPU or software rendering for this launch. Two failed GPU starts in a row lead to one software trial.
 * If that trial passes, later launches stay with software.
 */
export function planGpuStartup(
  previous: GpuRecoveryState,
  config: GpuConfig,
  context: GpuReleaseContext,
  safeSoftware = false,
): GpuStartupPlan {
  const state = structuredClone(previous);
  if (state.releaseKey !== context.releaseKey) {
    state.releaseKey = context.releaseKey;
    forgetFailures(state);
    delete state.lastSettledAttemptId;
  }
  const { recoveryResetToken } = config;
  if (config.enabled && recoveryResetToken && recoveryResetToken !== state.lastRecoveryResetToken) {
    state.lastRecoveryResetToken = recoveryResetToken;
    forgetFailures(state);
    delete state.autoDisabled;
    delete state.recoveryRequest;
  }
  if (state.trial === 'running') state.trial = 'failed';
  settleInterruptedAttempt(state, context);
  if (!context.reliableVersion || safeSoftware || !config.enabled) {
    state.consecutiveFailures = 0;
    if (state.trial === 'pending') state.trial = 'not-tried';
  }
  const reason = reasonFor(state, config, safeSoftware);
  return { state, mode: reason === 'default' ? 'gpu' : 'software', reason };
}

function forgetFailures(state: GpuRecoveryState): void {
  state.consecutiveFailures = 0;
  state.trial = 'not-tried';
  delete state.attempt;
}

/** Counts the previous launch as failed if it ended before its window had rendered. */
function settleInterruptedAttempt(state: GpuRecoveryState, context: GpuReleaseContext): void {
  const { attempt } = state;
  if (attempt?.phase !== 'starting' || attempt.releaseKey !== context.releaseKey) return;
  if (attempt.id === state.lastSettledAttemptId) return;
  state.lastSettledAttemptId = attempt.id;
  attempt.phase = 'cancelled';
  if (attempt.mode !== 'gpu' || !context.reliableVersion || state.autoDisabled) return;
  state.consecutiveFailures = Math.min(state.consecutiveFailures + 1, 2);
  if (state.consecutiveFailures === 2 && state.trial === 'not-tried') state.trial = 'pending';
}

function reasonFor(
  { devices, autoDisabled, trial }: GpuRecoveryState,
  { enabled, blacklist }: GpuConfig,
  safeSoftware: boolean,
): GpuPlanReason {
  const adapters: GraphicsAdapter[] = devices?.adapters ?? [];
  if (safeSoftware) return 'safe-argument';
  if (!enabled) return 'local-disabled';
  if (matchGpuBlacklist(blacklist, adapters)) return 'blacklist';
  if (autoDisabled) {
    return autoDisabled.reason === 'gpu-process-failure' ? 'gpu-failure' : 'trial-success';
  }
  if (trial === 'pending') return 'trial';
  return adapters.length === 0 ? 'devices-unknown' : 'default';
}
