import { errorName } from '#shared/errors.ts';
import { isConnectionLost } from '../rpc/error-classifiers.ts';
import { type InstallTrace, type Outcome, outcomeOf } from './install-trace.ts';

export interface RefreshStep {
  /** The path of the procedure whose results are refreshed. */
  name: string;
  run: () => Promise<unknown>;
}

export interface RefreshFailure {
  operation: string;
  kind: 'connection' | 'failed';
  errorName: string;
}

export interface RefreshResult {
  /** True if the identity changed meanwhile, so that the lists no longer matter. */
  discarded: boolean;
  failures: RefreshFailure[];
}

type Trace = Pick<InstallTrace, 'startPhase' | 'endPhase' | 'openSpan'>;

/** Runs one step of a refresh and records it in the trace, if there is one. */
export async function traceListQuery<Result>(
  trace: Trace | undefined,
  component: string,
  run: () => Promise<Result>,
  group = 'parallel_invalidations',
): Promise<Result> {
  const end = trace?.openSpan('list_query', { component, parent: 'list_refresh', group });
  try {
    const result = await run();
    const failed = typeof result === 'object' && result !== null && 'error' in result;
    end?.(failed && result.error ? 'failure' : 'success');
    return result;
  } catch (error) {
    end?.(outcomeOf(error));
    throw error;
  }
}

/** Runs all steps at once and then `afterStep`. Failures are returned, because the installation itself is done. */
export async function runListRefresh(
  steps: readonly RefreshStep[],
  afterStep: RefreshStep,
  trace?: Trace,
): Promise<RefreshResult> {
  trace?.startPhase('list_refresh');
  let overall: Outcome = 'success';
  const failures: RefreshFailure[] = [];
  let isStale = false;
  const note = (operation: string, error: unknown): void => {
    const outcome = outcomeOf(error);
    if (outcome === 'failure' || overall === 'success') overall = outcome;
    if (outcome === 'stale') isStale = true;
    if (outcome !== 'failure') return;
    const kind = isConnectionLost(error) ? 'connection' : 'failed';
    const name = error instanceof Error ? errorName(error) : 'UnknownError';
    failures.push({ operation, kind, errorName: name });
  };
  try {
    const results = await Promise.allSettled(
      steps.map(({ name, run }) => traceListQuery(trace, name, run)),
    );
    for (const [index, result] of results.entries()) {
      if (result.status === 'rejected') note(steps[index]?.name ?? '', result.reason);
    }
    if (!isStale) {
      await traceListQuery(trace, afterStep.name, afterStep.run, 'after_invalidations').catch(
        (error: unknown) => note(afterStep.name, error),
      );
    }
    return isStale ? { discarded: true, failures: [] } : { discarded: false, failures };
  } finally {
    trace?.endPhase('list_refresh', overall);
  }
}
