import { expect, test } from 'vitest';
import { archiveChatsBatch, markChatsDeleted } from '#main/lib/data/chats/archive-chats.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import { createDesktopUnreadRepository } from '#main/lib/desktop/unread/unread-repository.ts';
import type { SessionReference } from '#shared/apps/errors.ts';
import { eventually } from '#test/eventually.ts';
import { createAgentSpecDigest, normalizeAgentSpec } from '../../definitions/agent-spec.ts';
import { SessionCreationRepository } from '../own-agent/session-store.ts';
import { findTaskAgentSession } from './task-extensions.ts';
import { SessionComposers } from './session-composers.ts';
import { appId, openTask } from './test/open-task.ts';

const withCode = (code: string) => expect.objectContaining({ code });

test('each session leads to its conversation, and back', async () => {
  const { chat, databases, bindings, session, target } = await openTask();
  const use = <Result>(work: () => Result) => chat.asUser(work);
  const store = new SessionCreationRepository({
    databases,
  });
  const created = store.createBound(
    { clientRequestId: 'own', state: null },
    { appId, assertCurrent() {} },
    { requestDigest: '', installationId: 'installation' },
  );
  const references: SessionReference[] = [
    { kind: 'desk', sessionId: session.id },
    { kind: 'agentDock', sessionId: created.id },
    { kind: 'native', sessionId: 'sub-chat' },
  ];
  expect(use(() => bindings.readExecution(references[1]!))).toBeNull();
  const { subChatId } = await use(() => bindings.ensureExecution(references[1]!));
  const conversations = [target.subChatId, subChatId, 'sub-chat'];
  expect(use(() => references.map((one) => bindings.identity(one)?.subChatId))).toEqual(
    conversations,
  );
  const [task, own] = references;
  expect(use(() => [bindings.hasExecution(task!), bindings.hasExecution(own!)])).toEqual([
    true,
    true,
  ]);
  expect(use(() => conversations.map((id) => bindings.findByChat(id)))).toEqual(references);
  expect(use(() => references.map(({ sessionId }) => bindings.findById(sessionId)))).toMatchObject(
    references.map((one, index) => ({ session: one, subChatId: conversations[index] })),
  );
  // The user's own conversations belong to no application.
  expect(use(() => bindings.fromNative('sub-chat'))).toBeUndefined();
  expect(use(() => bindings.reference(subChatId))).toBeUndefined();
  expect(use(() => bindings.isDeskSessionOf('com.example.other', session.id))).toBe(false);
  expect(use(() => bindings.isDockSessionOf(appId, created.id))).toBe(true);

  const find = (mustBeActive: boolean) => use(() => bindings.findBinding(session.id, mustBeActive));
  const source = use(() => bindings.findSource(target.subChatId))!;
  use(() => archiveChatsBatch([target.chatId]));
  expect([find(true), find(false)?.target.subChatId]).toEqual([undefined, target.subChatId]);
  use(() => source.assertCurrent());
  use(() => markChatsDeleted([target.chatId]));
  expect(find(false)).toBeUndefined();
  expect(() => use(() => source.assertCurrent())).toThrow(withCode('CAPABILITY_REVOKED'));
});

test('an application can let an agent of its own answer in its task', async () => {
  const { chat, sessions, definitions, caller, session, target } = await openTask();
  const spec = normalizeAgentSpec({ id: appId, instructions: 'Be brief.' });
  const origin = { appId, installationId: 'installation', operationId: 'operation' };
  const digest = createAgentSpecDigest(spec);
  const definition = { origin, spec, digest, agentHooks: [], hasContext: false };
  const revision = { sessionId: session.id, expectedRevision: 1 };
  const accept = (check: () => void) =>
    chat.asUser(() => sessions.acceptAgent(caller, revision, definition, check));
  const find = () =>
    chat.asUser(() => findTaskAgentSession(target.subChatId, { sessions, definitions }));
  const refuse = (): never => {
    throw new Error('replaced');
  };
  expect(() => accept(refuse)).toThrow('replaced');
  expect(find()).toEqual({ appId, appSessionId: session.id });
  expect(accept(() => {}).revision).toBe(2);
  expect(find()?.spec).toEqual(spec);
  expect(() => accept(() => {})).toThrow(withCode('REVISION_CONFLICT'));
});

test('the application learns what the user has read in its task', async () => {
  const { chat, management, caller, target, session } = await openTask();
  const isUnread = () =>
    chat.asUser(() => management.retrieve(caller, session.id)!.activity?.unread);
  await chat.submit('Mine', target);
  await eventually(isUnread).toBe(true);
  const answer = chat.asUser(() => getAllMessagesBySubChat(target.subChatId)).at(-1)!;
  const unread = createDesktopUnreadRepository();
  chat.asUser(() => unread.localRead(target.chatId, 'owner', [answer.id], ''));
  expect(isUnread()).toBe(false);
});

const session = { kind: 'desk', sessionId: 'session' } as const;
const main = { webContentsId: 1, role: 'workspace' };
const floating = { webContentsId: 2, role: 'pop' };
const preview = { webContentsId: 3, role: 'preview' };

interface Scene {
  windows: { webContentsId: number; role: string }[];
  showing: number[];
  /** The window of the view that asks. */
  view?: number;
  /** The session beside which that view is shown. */
  beside?: SessionReference;
}

/** Returns the window that is chosen, and the check that belongs to the choice. */
function chooseComposer(scene: Partial<Scene>) {
  const state: Scene = { windows: [main, floating, preview], showing: [], ...scene };
  const composers = new SessionComposers({
    bindings: { identity: () => ({ chatId: 'chat', subChatId: 'sub-chat' }) },
    requireView: () => ({ session: state.beside }),
    listWindows: () => state.windows,
    listWindowsShowing: () => state.showing,
  });
  const { view: webContentsId } = state;
  const origin = { mountId: 'mount', routeId: 'route', bindingId: 'binding' };
  return composers.withTarget(
    { scope: { appId, installationId: 'installation' }, session },
    {
      ...(webContentsId !== undefined && { viewOrigin: { ...origin, webContentsId } }),
      assertCurrent() {},
    },
    async (_target, invocation) => ({
      state,
      window: invocation.inputBoxWebContentsId,
      assertCurrent: (): void => invocation.assertCurrent(),
    }),
  );
}

test.each<[string, Partial<Scene>, number | undefined]>([
  ['the only window that shows it', { showing: [2] }, 2],
  ['none if it is not open', {}, undefined],
  ["the view's own window beside the session", { view: 2, beside: session, showing: [1, 2] }, 2],
  ['the only possible window for a view elsewhere', { view: 1, windows: [main, preview] }, 1],
])('a session is written to in %s', async (_what, scene, expected) => {
  expect((await chooseComposer(scene)).window).toBe(expected);
});

test.each<[string, Partial<Scene>, string]>([
  ['several windows show it', { showing: [1, 2] }, 'no unique Composer window'],
  ['a view asks and several are possible', { view: 1 }, 'no unique Composer window'],
  ["the view's window is closed", { view: 9 }, 'View window is unavailable'],
])('a session has no composer if %s', async (_what, scene, reason) => {
  await expect(chooseComposer(scene)).rejects.toThrow(reason);
});

test('a composer is no longer the right one once another window shows the session', async () => {
  const { state, assertCurrent } = await chooseComposer({ showing: [1] });
  expect(assertCurrent).not.toThrow();
  state.showing = [2];
  expect(assertCurrent).toThrow('Composer target changed');
});
