import { setImmediate } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { eventually } from '#test/eventually.ts';
import { testIdentityScope } from '#test/identity.ts';
import { startTestRuntime } from '../test/runtime.ts';
import { initComputerUseConnector } from './start.ts';

test('a quick second sign-in is restored only after the first identity has been torn down', async () => {
  const { scope: first, signInAs } = await startTestRuntime();
  const second = testIdentityScope('second');
  let scope: LocalIdentityScope | undefined = first;
  const changes = new Emitter();
  const steps: unknown[] = [];
  const stop = initComputerUseConnector({
    identity: {
      getLocalIdentityStatus: () => ({ scope }),
      onLocalIdentityStatusChanged: changes.on,
    },
    computerUse: {
      initComputerUseConnectorOnStartup: async () => void steps.push(getChatIdentityScope()),
      getComputerUseConnectorStatus: async () => ({ windowsInstallState: 'installed' }),
      prefetchComputerUseRuntime: async () => void steps.push('update'),
      teardownComputerUseConnector: async () => void steps.push(await setImmediate('teardown')),
    },
  });
  await eventually(() => steps).toEqual([first, 'update']);
  signInAs('second');
  for (scope of [undefined, second, second]) changes.emit();
  await eventually(() => steps.slice(2)).toEqual(['teardown', second, 'update']);
  await stop();
  expect(steps.at(-1)).toBe('teardown');
});
