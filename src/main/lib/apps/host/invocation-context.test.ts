import { expect, test } from 'vitest';
import type { SessionReference } from '#shared/apps/errors.ts';
import {
  assertA2uiTrust,
  assertLegacyChatBinding,
  assertLocalMcpAppTrust,
  assertSdkCallerEntity,
  createAgentRegistrationOrigin,
  parseMainSessionRef,
  readSessionWorkspace,
  resolveHostInvocationContext,
  resolveTrustedDeskSession,
} from './invocation-context.ts';

const dock: SessionReference = { kind: 'agentDock', sessionId: 'dock' };
const desk: SessionReference = { kind: 'desk', sessionId: 'desk' };
const native: SessionReference = { kind: 'native', sessionId: 'native' };
const chat = { id: 'conversation' };

test('a call is current only while its conversation has the same session', () => {
  const byChat = new Map([
    [chat.id, desk],
    ['parent', native],
  ]);
  let dockChatId = chat.id;
  const bindings = {
    findByChat: (id: string) => byChat.get(id),
    findById: () => ({ session: dock, subChatId: dockChatId }),
  };
  const resolve = (request: Parameters<typeof resolveHostInvocationContext>[0]) =>
    resolveHostInvocationContext(request, bindings);
  const parent = { agentSessionParentChatId: 'parent' };
  const fromDesk = resolve({ chat, ...parent });
  expect(fromDesk).toMatchObject({ session: desk, parentSession: native });
  const fromDock = resolve({ chat, session: dock });
  byChat.set(chat.id, native);
  dockChatId = 'other';
  const changed = expect.objectContaining({ code: 'CAPABILITY_REVOKED' });
  expect(fromDesk.assertCurrent).toThrow(changed);
  expect(fromDock.assertCurrent).toThrow(changed);
  expect(() => resolve({ agentSessionParentChatId: 'unknown' })).toThrow(changed);
  const withoutChat = { session: native, assertCurrent() {} };
  expect(() => resolve(withoutChat)).toThrow('Native Session requires');
});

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

const bound = (id: string, revision: number) => ({
  revision: 3,
  state: 'bound',
  current: { id, revision },
});

test.each([
  [undefined, { revision: 0 }],
  [{ revision: 3, state: 'unbound' }, { revision: 3 }],
  [bound('a', 3), { revision: 3, ref: { id: 'a', revision: 3 } }],
])('the main session %o gives %o', (mainSession, expected) => {
  expect(parseMainSessionRef({ mainSession })).toEqual(expected);
});

test.each([
  [bound('a', 2), 'ref revision'],
  [bound('', 3), 'session id'],
  [{ revision: -1, state: 'unbound' }, 'session revision'],
  [{ revision: 1, state: 'other' }, 'session state'],
])('the main session %o is refused: %s', (mainSession, reason) => {
  expect(() => parseMainSessionRef({ mainSession })).toThrow(reason);
});

const scope = { appId: 'app', installationId: 'installation' };
const identity = {
  ...scope,
  workerId: 'worker',
  role: 'app',
  generation: 1,
  processInstanceId: 'process',
  pid: 1,
} as const;
const main = { kind: 'main', mainInstanceId: 'main' } as const;
const service = { kind: 'service', serviceId: 's', serviceInstanceId: 'i' } as const;

test('a part of an application can speak only from its own worker', () => {
  expect(assertSdkCallerEntity({ identity, runtimeEntity: main })).toBe(main);
  expect(() => assertSdkCallerEntity({ identity, runtimeEntity: service })).toThrow('Worker role');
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

test('only the application that a task is bound to acts in its name', async () => {
  const resolver = {
    findActiveBinding: (id: string) => (id === chat.id ? { chatId: 'task' } : undefined),
    resolveExecution: async () => scope,
    findSession: () => desk,
  };
  expect(await resolveTrustedDeskSession(scope, { chat }, resolver)).toEqual(desk);
  expect(await resolveTrustedDeskSession(scope, { chat, session: dock }, resolver)).toBeUndefined();
  const other = { ...scope, installationId: 'other' };
  const refused = [
    resolveTrustedDeskSession(other, { chat }, resolver),
    resolveTrustedDeskSession(scope, { chat: { id: 'other' } }, resolver),
  ];
  for (const attempt of refused) {
    await expect(attempt).rejects.toMatchObject({ code: 'ROUTE_FORBIDDEN' });
  }

  const revision = { ...chat, revision: 1 };
  const assertBinding = (appId: string, bound = revision) =>
    assertLegacyChatBinding({ chat: revision, session: dock }, bound, appId, {
      isRouteCurrent: () => true,
      findSession: () => ({ kind: 'agentDock', dockAppId: 'app' }),
    });
  assertBinding('app');
  expect(() => assertBinding('other')).toThrow('binding changed');
  expect(() => assertBinding('app', { ...chat, revision: 2 })).toThrow('binding changed');
});

test('pages that show results are trusted only beside a current conversation', () => {
  const page = { callPath: 'mcp_app', subChatId: chat.id, isLocalMcpApp: true };
  const session = () => ({ workspaceId: 'w' });
  expect(assertLocalMcpAppTrust(page, session, true)).toEqual({
    source: 'host',
    mainSession: { id: chat.id, revision: 0, workspaceId: 'w' },
  });
  expect(() => assertLocalMcpAppTrust(page, session, false)).toThrow('trusted App Session');

  const a2ui = { ...scope, packageRevision: '1' };
  const runtime = { scope, packageRevision: '1', findChatBinding: () => ({ assertCurrent() {} }) };
  assertA2uiTrust({ ...page, a2ui }, runtime);
  const updated = { ...runtime, packageRevision: '2' };
  expect(() => assertA2uiTrust({ ...page, a2ui }, updated)).toThrow('Host presentation');
  const unbound = { ...runtime, findChatBinding: () => undefined };
  expect(() => assertA2uiTrust({ ...page, a2ui }, unbound)).toThrow('Chat binding');
});
