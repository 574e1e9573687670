import { expect, onTestFinished, test } from 'vitest';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { startTestBackend } from '../test-backend.ts';
import { handOverPath, InstanceLifetime } from './instance-lifetime.ts';

const endless = new Promise<void>(() => {});

test.each([
  { name: 'an application uses it', hasParent: true, turns: [], build: 'next', leaves: false },
  { name: 'a task runs', hasParent: false, turns: [endless], build: 'own', leaves: false },
  { name: 'a task runs', hasParent: false, turns: [endless], build: 'next', leaves: false },
  { name: 'its files change', hasParent: false, turns: [endless], build: '', leaves: true },
  { name: 'only schedules need it', hasParent: false, turns: [], build: 'own', leaves: true },
])(
  'asked for its port by the build "$build" while $name, an instance leaves: $leaves',
  async (row) => {
    const lifetime = new InstanceLifetime('own');
    const backend = await startTestBackend({ lifetime });
    onTestFinished(() => backend.close());
    const work = { listTurns: () => row.turns, isOnStandby: () => true };
    const finished = row.hasParent ? undefined : lifetime.finish(work);
    const answer = await backend.fetch(serviceOrigins.api + handOverPath, {
      method: 'POST',
      body: JSON.stringify({ build: row.build }),
    });
    const { value } = await answer.body!.getReader().read();
    expect(JSON.parse(Buffer.from(value!).toString())).toEqual({ leaves: row.leaves });
    if (row.leaves) await finished;
  },
);

/** Starts an instance for whose port another build waits. */
async function startWaiting(build: string) {
  const lifetime = new InstanceLifetime('own');
  const backend = await startTestBackend({ lifetime });
  onTestFinished(() => backend.close());
  const waiting = new AbortController();
  const answer = await backend.fetch(serviceOrigins.api + handOverPath, {
    method: 'POST',
    body: JSON.stringify({ build }),
    signal: waiting.signal,
  });
  const { value } = await answer.body!.getReader().read();
  expect(value).toBeDefined();
  return { lifetime, backend, waiting };
}

test('an instance gives way to another build when its last task ends', async () => {
  const { lifetime } = await startWaiting('next');
  const turns = [Promise.resolve().then(() => void turns.pop())];
  await lifetime.finish({ listTurns: () => turns, isOnStandby: () => true });
  expect(turns).toEqual([]);
});

test('an instance without work ends when no other waits for its port', async () => {
  const { lifetime, backend, waiting } = await startWaiting('own');
  let hasFinished = false;
  const finished = lifetime
    .finish({ listTurns: () => [], isOnStandby: () => false })
    .then(() => (hasFinished = true));
  await backend.fetch(`${serviceOrigins.api}/algo/api/v1/ping`, { method: 'HEAD' });
  expect(hasFinished).toBe(false);
  waiting.abort();
  await finished;
});
