import { expect, it } from 'vitest';
import type { SessionReference } from '#shared/apps/errors.ts';
import type { NativeDeskSessionManagementRepository } from './desk/desk-management.ts';
import { createSessionStreamPort, DeskSessionManagementPort } from './session-ports.ts';

const reader = { appId: 'reader', installationId: 'i', worker: {} };

it.each<[SessionReference['kind'], string | undefined, 'native' | undefined, boolean]>([
  ['native', undefined, undefined, false],
  ['native', undefined, 'native', true],
  ['agentDock', 'other', 'native', false],
  ['desk', 'other', undefined, true],
  ['desk', 'reader', undefined, false],
])(
  'a stream belongs to a session only where the host allows it: %s of %s, mode %s',
  async (kind, owner, mode, isAttached) => {
    const requests: object[] = [];
    const answer = async (request: object): Promise<void> => void requests.push(request);
    const registry = { open: answer, next: answer, return: answer };
    const port = createSessionStreamPort('host', registry, () => owner, mode);
    const session = { kind, sessionId: 's' };
    const { signal } = new AbortController();
    await port.open({ ...reader, session });
    await port.next({ streamId: 'a' }, { ...reader, session, signal });
    const request = { ...reader, ownerId: 'host', ...(isAttached && { session }) };
    expect(requests).toEqual([request, { ...request, streamId: 'a', signal }]);
  },
);

it('refuses the stream of a desk session while nobody knows whose it is', async () => {
  const fail = () => Promise.reject(new Error('unreachable'));
  const port = createSessionStreamPort('host', { open: fail, next: fail, return: fail });
  const session = { kind: 'desk', sessionId: 's' } as const;
  await expect(port.open({ ...reader, session })).rejects.toThrow('owner is unavailable');
});

it('tells an application only about its own sessions', () => {
  const port = new DeskSessionManagementPort({
    management: {} as NativeDeskSessionManagementRepository,
    bindings: {
      reference: (sessionId) => ({ kind: 'agentDock', sessionId, appId: 'reader' }),
      read: () => ({ kind: 'desk', createdBy: { appId: 'reader' } }),
    },
    subscribe: () => () => {},
    deleteSession: async () => {},
  });
  expect(port.references('reader', ['a']).get('a')).toMatchObject({ kind: 'agentDock' });
  expect(() => port.references('thief', ['a'])).toThrow('another owner');
  expect([port.deskSession('reader', 'a')?.kind, port.deskSession('thief', 'a')]).toEqual([
    'desk',
    null,
  ]);
});
