import { readSelectiveAttemptDiagnosticAsync } from '#main/lib/diagnostics/archive/migration-failures.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { SelectiveRoots } from '#main/lib/data/paths/startup-roots.ts';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import { SELECTIVE_MIGRATION_STATE_EVENT } from '#shared/tracking-events/selective-migration.ts';
import { SelectiveEnvironmentStore } from '../environment-store.ts';
import { projectDiagnostic } from '../initialization-diagnostic.ts';
import { captureMigrationEvents } from './migration-facts.ts';
import { migrationOccurrenceContext } from './occurrence-context.ts';
import {
  type SelectiveMigrationFact,
  SelectiveMigrationTelemetryStore,
} from './telemetry-store.ts';

const log = createCategoryLogger('Claims');
const intervalMs = 60_000;

export interface ReportingDeps {
  tracking: Pick<TrackingService, 'trackImmediate' | 'trackWebMirror'>;
  /** Fires when somebody signs in or out. */
  onAccountChanged: (listener: () => void) => Dispose;
  /** Returns the reference by which telemetry names the user. */
  readAccountRef: () => string | null;
  signal: AbortSignal;
}

/** Sends the facts that are stored, and each of them once on every channel. */
class FactDelivery {
  readonly #userData: string;
  readonly #store: SelectiveMigrationTelemetryStore;
  readonly #deps: ReportingDeps;
  #sending: Promise<void> = Promise.resolve();

  constructor(userData: string, deps: ReportingDeps) {
    this.#userData = userData;
    this.#store = new SelectiveMigrationTelemetryStore(userData);
    this.#deps = deps;
  }

  /** Two rounds at the same time would send the same facts. */
  flush(): Promise<void> {
    const round = this.#sending.then(() => this.#send());
    this.#sending = round.catch(() => {});
    return round;
  }

  async #send(): Promise<void> {
    const { tracking, signal } = this.#deps;
    for await (const fact of this.#store.eventsAsync()) {
      const diagnostic = await this.#diagnose(fact);
      const event = { ...fact, ...diagnostic, event_type: SELECTIVE_MIGRATION_STATE_EVENT };
      const isSent = await this.#sendOnce(fact, false, () =>
        tracking.trackImmediate(event, undefined, () => !signal.aborted),
      );
      const isMirrored = await this.#sendOnce(fact, true, () => tracking.trackWebMirror(event));
      // Later facts build only on those of attempts. The others would pile up, a few with each start.
      if (isSent && isMirrored && !fact.job_id) {
        await this.#store.removeAsync(String(fact.migration_event_id));
      }
    }
  }

  /** Adds to a failed attempt what is known about the cause. */
  async #diagnose({ outcome, job_id: jobId }: SelectiveMigrationFact): Promise<object | undefined> {
    if (outcome !== 'attempt_failed' || typeof jobId !== 'string') return undefined;
    return projectDiagnostic(
      await readSelectiveAttemptDiagnosticAsync(this.#userData, jobId).catch(() => null),
    );
  }

  /** Returns whether the fact has been submitted, now or earlier. */
  async #sendOnce(
    fact: SelectiveMigrationFact,
    web: boolean,
    send: () => Promise<boolean>,
  ): Promise<boolean> {
    const id = String(fact.migration_event_id);
    if ((await this.#store.submittedAsync(id, web)) !== null) return true;
    if (this.#deps.signal.aborted || !(await send())) return false;
    return this.#store.markSubmittedAsync(id, web, Date.now());
  }
}

/** Reports how migrations go. Without a store, it only sends what earlier launches have stored. */
export function startActiveReporting(
  source: SelectiveRoots,
  store: SelectiveEnvironmentStore | undefined,
  deps: ReportingDeps,
): Dispose {
  try {
    const observed = store ?? openReadOnlyStore(source);
    const delivery = new FactDelivery(source.userData, deps);
    return repeat(deps, 'Selective migration report deferred', async () => {
      observed.observeAccount(deps.readAccountRef());
      await delivery.flush();
    });
  } catch (error) {
    log.warn('Selective migration reporting initialization deferred', { error });
    return () => {};
  }
}

/** Reports once a day, and after each start, that the device still has the layout of the first release that had identities. */
export function startV1NewPopulationReporting(userData: string, deps: ReportingDeps): Dispose {
  const store = new SelectiveMigrationTelemetryStore(userData);
  const delivery = new FactDelivery(userData, deps);
  const reported = new Map<string | null, string>();
  return repeat(deps, 'V1-new population report deferred', async () => {
    const account = deps.readAccountRef();
    const day = new Date().toISOString().slice(0, 10);
    if (reported.get(account) !== day) {
      reported.set(account, day);
      await store.recordAsync({
        ...migrationOccurrenceContext(),
        event_time: Date.now(),
        flow_type: 'population',
        outcome: 'status_observed',
        storage_layout: 'legacy-v1',
        population_account_ref: account,
      });
    }
    await delivery.flush();
  });
}

function openReadOnlyStore(source: SelectiveRoots): SelectiveEnvironmentStore {
  const durability = {
    assertExclusive() {
      throw new CodedError('SELECTIVE_TELEMETRY_READ_ONLY');
    },
    syncDirectory() {},
  };
  return new SelectiveEnvironmentStore(source, durability, captureMigrationEvents);
}

/** Reports now, after each change of the account, and every minute. */
function repeat(
  { onAccountChanged, signal }: ReportingDeps,
  failure: string,
  report: () => Promise<void>,
): Dispose {
  const run = (): void => {
    if (signal.aborted) return;
    report().catch((error: unknown) => log.warn(failure, { error }));
  };
  run();
  const timer = setInterval(run, intervalMs);
  timer.unref();
  const stop = onAccountChanged(run);
  return () => {
    clearInterval(timer);
    stop();
  };
}
