import { redactSecrets } from '#main/lib/logging/log-redaction.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import type { ProbeCategory, ProbeStep, ProbeStepName } from '#shared/network-probe.ts';
import { classifyNetworkError, collectErrorInfo } from '../network-error.ts';

export type StepOutcome = Pick<ProbeStep, 'success' | 'category' | 'error' | 'details'>;

export interface StepOptions {
  timeoutMs: number;
  signal?: AbortSignal;
  /** Keeps a failed request of the step from starting an automatic probe. */
  suppressAutoProbe?: boolean;
}

/** Runs one step within its time limit. An error becomes a failed step. */
export async function timeStep(
  name: ProbeStepName,
  { timeoutMs, signal }: StepOptions,
  run: (signal: AbortSignal) => Promise<StepOutcome>,
): Promise<ProbeStep> {
  const startedAt = performance.now();
  const elapsed = (): number => Math.round(performance.now() - startedAt);
  try {
    const outcome = await withDeadline(timeoutMs, run, { signal, what: name });
    return { name, ...outcome, durationMs: elapsed(), timedOut: false };
  } catch (error) {
    const timedOut = error instanceof DeadlineError;
    return {
      name,
      success: false,
      category: timedOut ? 'client.request.timeout' : classifyProbeError(error),
      error: redactSecrets(classifyNetworkError(error).rawMessage),
      durationMs: elapsed(),
      timedOut,
    };
  }
}

/** Classifies an error together with its causes, because `fetch` hides the reason in one of them. */
export function classifyProbeError(error: unknown): ProbeCategory {
  const { codes, messages } = collectErrorInfo(error);
  const hasCode = (...wanted: string[]): boolean => wanted.some((code) => codes.includes(code));
  const mentions = (pattern: RegExp): boolean => messages.some((message) => pattern.test(message));
  if (hasCode('ENOTFOUND', 'EAI_AGAIN') || mentions(/dns|getaddrinfo|ENOTFOUND/i)) {
    // A certificate for the wrong host lists its names as "DNS:…".
    if (!hasCode('ERR_TLS_CERT_ALTNAME_INVALID')) return 'client.dns.system_failed';
  }
  if (hasCode('ECONNREFUSED')) return 'client.tcp.connect_failed';
  if (hasCode('ETIMEDOUT') || mentions(/timed out|timeout/i)) return 'client.request.timeout';
  return mentions(/certificate|TLS|SSL/i) ? 'client.tls.failed' : 'client.unknown';
}
