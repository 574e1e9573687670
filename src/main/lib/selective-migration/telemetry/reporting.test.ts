import { randomUUID } from 'node:crypto';
import { expect, it, onTestFinished } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { startActiveReporting, startV1NewPopulationReporting } from './reporting.ts';
import { SelectiveMigrationTelemetryStore } from './telemetry-store.ts';

function createTracking() {
  const sent: unknown[] = [];
  const changed = new Emitter();
  const stopped = new AbortController();
  onTestFinished(() => stopped.abort());
  let isReachable = false;
  const send = (channel: string) => async (event: Record<string, unknown>) => {
    if (isReachable) sent.push([channel, event.outcome, event.diagnostic_status]);
    return isReachable;
  };
  return {
    sent,
    reach() {
      isReachable = true;
      changed.emit();
    },
    deps: {
      tracking: { trackImmediate: send('node'), trackWebMirror: send('web') },
      onAccountChanged: changed.on,
      readAccountRef: () => 'a'.repeat(64),
      signal: stopped.signal,
    },
  };
}

it('sends what earlier launches have stored, once on each channel', async () => {
  const userData = temporaryDirectory();
  const store = new SelectiveMigrationTelemetryStore(userData);
  const fact = { migration_event_id: randomUUID(), outcome: 'attempt_failed', job_id: '1' };
  store.record({ ...fact, event_time: 1 });
  const first = createTracking();
  const source = { userData, sdkRoot: temporaryDirectory() };
  const stop = startActiveReporting(source, undefined, first.deps);
  first.reach();
  const expected = ['node', 'web'].map((channel) => [channel, 'attempt_failed', 'unavailable']);
  await eventually(() => first.sent).toEqual(expected);
  await eventually(() => store.submitted(fact.migration_event_id, true)).not.toBeNull();
  stop();
  expect(first.sent).toHaveLength(2);

  const second = createTracking();
  onTestFinished(startV1NewPopulationReporting(userData, second.deps));
  second.reach();
  await eventually(() => second.sent).toEqual([
    ['node', 'status_observed', undefined],
    ['web', 'status_observed', undefined],
  ]);
  await eventually(() => store.events().map(({ outcome }) => outcome)).toEqual(['attempt_failed']);
});
