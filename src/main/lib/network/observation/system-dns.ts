import { AsyncLocalStorage } from 'node:async_hooks';
import { lookup as systemLookup } from 'node:dns';
import type { LookupFunction } from 'node:net';
import { errorCode } from '#shared/errors.ts';

export interface SystemDnsRecord {
  dns_observation_version: 1;
  dns_source: 'system';
  dns_lookup_count: number;
  dns_resolved_count: number;
  dns_error_count: number;
  dns_unfinished_count: number;
  dns_outcome: 'not_attempted' | 'incomplete' | 'error' | 'resolved';
  dns_duration_ms: number;
  dns_error_code: string;
}

export interface SystemDnsObservation {
  /** Runs `work` and counts only the lookups that it starts. */
  run: <Result>(work: () => Result) => Result;
  finish: () => SystemDnsRecord;
}

type FinishLookup = (error?: unknown) => void;

const currentRecorder = new AsyncLocalStorage<() => FinishLookup>();
const codeForm = /^[A-Z][A-Z0-9_]{0,79}$/;

export function createSystemDnsObservation(): SystemDnsObservation {
  let isFinished = false;
  let [started, resolved, failed, duration] = [0, 0, 0, 0];
  let lastCode = 'none';

  const startLookup = (): FinishLookup => {
    if (isFinished) return () => {};
    const startedAt = performance.now();
    started += 1;
    return (error) => {
      duration += performance.now() - startedAt;
      if (!error) {
        resolved += 1;
        return;
      }
      failed += 1;
      const code = errorCode(error) ?? '';
      lastCode = codeForm.test(code) ? code : 'UNKNOWN';
    };
  };
  const outcome = (): SystemDnsRecord['dns_outcome'] => {
    if (started === 0) return 'not_attempted';
    if (started > resolved + failed) return 'incomplete';
    return failed > 0 ? 'error' : 'resolved';
  };
  return {
    run: (work) => currentRecorder.run(startLookup, work),
    finish() {
      isFinished = true;
      return {
        dns_observation_version: 1,
        dns_source: 'system',
        dns_lookup_count: started,
        dns_resolved_count: resolved,
        dns_error_count: failed,
        dns_unfinished_count: started - resolved - failed,
        dns_outcome: outcome(),
        dns_duration_ms: Math.round(duration),
        dns_error_code: lastCode,
      };
    },
  };
}

/** Performs a system DNS lookup and reports it to the active observation. */
export const observedLookup: LookupFunction = (hostname, options, callback) => {
  const finish = currentRecorder.getStore()?.();
  systemLookup(hostname, options, (error, address, family) => {
    finish?.(error);
    callback(error, address, family);
  });
};
