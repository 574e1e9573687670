import { once } from 'node:events';
import { setImmediate } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { expect, onTestFinished, test } from 'vitest';
import { keepTimeoutSignals } from './keep-timeout-signals.ts';

test('a time-out that is combined with another signal survives a garbage collection', async () => {
  onTestFinished(keepTimeoutSignals());
  setFlagsFromString('--expose-gc');
  const collectGarbage = runInNewContext('gc') as () => void;
  const combined = AbortSignal.any([new AbortController().signal, AbortSignal.timeout(20)]);
  // Whatever the running job has created is kept until it ends.
  await setImmediate();
  collectGarbage();
  if (!combined.aborted) await once(combined, 'abort');
  expect(combined.reason).toMatchObject({ name: 'TimeoutError' });
});
