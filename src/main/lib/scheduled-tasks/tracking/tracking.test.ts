import { expect, test } from 'vitest';
import { minute, TestScheduler } from '../test/test-scheduler.ts';
import { RunTracking } from './run-tracking.ts';

test('an occurrence is announced once, and its miss is attributed to the sleep that covered it', async () => {
  const clock = new TestScheduler('2027-01-04T08:50:00Z');
  await clock.create({ kind: 'at', at: '2027-01-04T09:00:00Z' });
  await clock.pass(2 * minute);
  await clock.sleep(60 * minute);
  await clock.tracking.sendPendingFacts();
  await clock.tracking.sendPendingFacts();
  expect(
    clock.sentFacts.filter(({ event_type }) => event_type === 'cron_occurrence_summary'),
  ).toMatchObject([
    { state: 'pending', is_final: false },
    { state: 'missed', root_cause: 'system_sleep', reason_code: 'sleep_prevention_disabled' },
  ]);
});

test.each<[string, (run: RunTracking) => void, object]>([
  [
    'overlapping waits count once',
    (run) => {
      run.observe({ type: 'turn.started', turnId: 'turn' }, 0);
      run.enterWait('a', 'permission', 0);
      run.enterWait('b', 'question', 5000);
      run.exitWait('a', 'settled', 'interaction', 10_000);
      run.finishRun('success', 'completed', 15_000);
    },
    {
      outcome: 'success',
      wait_count: 2,
      wait_duration_ms: 15_000,
      wait_summary_status: 'complete',
    },
  ],
  [
    'a wait without an entry makes the summary partial',
    (run) => {
      run.observe({ type: 'turn.started', turnId: 'turn' }, 0);
      run.exitWait('a', 'settled', 'interaction', 10);
      run.settled(20);
    },
    { reason_code: 'missing_terminal', is_final: false, wait_summary_status: 'partial' },
  ],
  [
    'a run that is cancelled before it starts',
    (run) => {
      run.observe({ type: 'turn.cancelled', turnId: 'turn' }, 0);
      run.settled(1);
    },
    { state: 'not_started', reason_code: 'user_cancelled', scheduling_path: 'local' },
  ],
])('%s', async (_, act, last) => {
  const clock = new TestScheduler('2027-01-04T08:00:00Z');
  const id = await clock.create({ kind: 'every', everyMs: 60 * minute });
  const start = { runId: 'run', trigger: 'manual', scheduledAt: null, runAt: 0 } as const;
  clock.tracking.withCronTracking((service, tasks) =>
    act(RunTracking.beginRun(service, tasks.find(id)!, start)),
  );
  await clock.tracking.sendPendingFacts();
  const events = clock.sentFacts.filter(({ run_id }) => run_id === 'run');
  expect(events.find(({ state_seq }) => state_seq === events.length)).toMatchObject(last);
});
