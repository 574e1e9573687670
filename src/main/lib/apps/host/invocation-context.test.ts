import { expect, test } from 'vitest';
import { createAgentRegistrationOrigin, readSessionWorkspace } from './invocation-context.ts';

test.each([
  { sessionId: ' x' },
  { sessionId: '' },
  { sessionId: 'x'.repeat(257) },
  { sessionId: 'x', more: 1 },
  null,
])('the workspace request %o is refused', async (input) => {
  const context = { assertCurrent() {} };
  const access = { withSession: () => Promise.reject(new Error()) };
  await expect(readSessionWorkspace(input, context, access)).rejects.toMatchObject({
    code: 'INVALID_REQUEST',
  });
});

const identity = {
  appId: 'app',
  installationId: 'installation',
  workerId: 'worker',
  role: 'app',
  generation: 1,
  processInstanceId: 'process',
  pid: 1,
} as const;
const main = { kind: 'main', mainInstanceId: 'main' } as const;

test('a part of an application registers agents only from its own worker', () => {
  const register = (environment: 'main' | 'service' | 'ui') =>
    createAgentRegistrationOrigin(
      { environment, identity, runtimeEntity: main, assertCurrent() {} },
      'operation',
    );
  expect(register('main').runtimeOrigin).toMatchObject({ packageOperationId: 'operation' });
  for (const environment of ['service', 'ui'] as const) {
    expect(() => register(environment)).toThrow('matching Main or Service');
  }
});
