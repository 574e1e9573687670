import { setImmediate } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { withCollaborationGatewayReady } from './gateway-readiness.ts';

test('a later activation or the disposal cancels those that still wait for the gateway', async () => {
  const calls: string[] = [];
  const waits: ((answer: 'ready') => void)[] = [];
  const spaces = {
    name: 'spaces',
    markAuthPending: () => void calls.push('pending'),
    activate: (identity: string | null) => void calls.push(`activate ${identity}`),
    onResume: () => void calls.push('resume'),
    dispose: () => void calls.push('dispose'),
  };
  const service = withCollaborationGatewayReady<string, typeof spaces>(
    spaces,
    () => new Promise((resolve) => waits.push(resolve)),
    (identity) => identity !== 'gone',
    (error) => void calls.push(error ? 'failed' : 'missed'),
  );
  const openGateway = async (): Promise<void> => {
    for (const resolve of waits.splice(0)) resolve('ready');
    await setImmediate();
  };
  service.activate('ann');
  service.activate('bob');
  await openGateway();
  expect(calls.splice(0)).toEqual(['pending', 'pending', 'activate bob']);
  service.activate('gone');
  service.onResume();
  await openGateway();
  expect(calls.splice(0)).toEqual(['pending', 'missed', 'resume']);
  service.activate(null);
  service.activate('ann');
  service.onResume();
  service.dispose();
  await openGateway();
  service.activate('ann');
  expect(calls).toEqual(['activate null', 'pending', 'dispose', 'activate null']);
  expect(service.name).toBe('spaces');
});
