import { afterEach, expect, test } from 'vitest';
import type { PoolClient } from '#main/lib/mcp/servers/pool-client.ts';
import type { SessionReference } from '#shared/apps/errors.ts';
import type { InstalledAppEntry } from '#shared/apps/views.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorCode } from '#shared/errors.ts';
import { A2uiOwners } from './a2ui-owners.ts';
import {
  AppCatalog,
  nkappInstalledDeskComponentCatalog,
  nkappSidebarCatalog,
} from './app-catalogs.ts';
import { NativeViews, type SessionHostBinding } from './native-views.ts';
import {
  captureNkappSessionContext,
  createAgentInputBoxOptions,
  readNkappSidebarTasks,
  subscribeNkappSidebarTasks,
} from './session-views.ts';
import { NkappViewMountRegistry } from './view-mounts.ts';

const scope = { appId: 'one', installationId: 'i' };
const entry: InstalledAppEntry = {
  ...scope,
  installationRevision: 'r1',
  name: 'One',
  version: '1.0.0',
  enabled: true,
  available: true,
  sidebarViewIds: [],
  views: [],
};
const noCheck = (): void => undefined;
const withCode = (code: string) => expect.objectContaining({ code }) as Error;
const changed = new Emitter();
const admission = { read: () => 'enabled' as const, subscribe: changed.on };
const identity = { readGeneration: () => 1, subscribe: changed.on };

afterEach(() => {
  nkappInstalledDeskComponentCatalog.markPending();
  nkappSidebarCatalog.markPending();
});

function createNativeViews() {
  const registry = new NkappViewMountRegistry({
    assertAdmitted: noCheck,
    isViewAvailable: () => true,
    observeWindowClosed: () => noCheck,
  });
  const target = { chatId: 'chat', subChatId: 's' };
  const bindings = new Map<string, SessionHostBinding>([
    ['s', { reference: { kind: 'native', sessionId: 's' }, target }],
    ['moved', { reference: { kind: 'desk', sessionId: 'moved' }, target }],
  ]);
  const views = new NativeViews({
    registry,
    findSessionBinding: (sessionId) => bindings.get(sessionId),
    findNativeSource: () => ({ ...target, kind: 'native', assertCurrent: noCheck }),
    agents: {
      isReady: true,
      listActiveSessions: () => [
        { viewInstanceId: 'v', session: { kind: 'desk', sessionId: 'd' }, revision: 2 },
        { viewInstanceId: 'foreign', session: { kind: 'agentDock', sessionId: 'x' }, revision: 1 },
      ],
      isDeskSessionOf: () => true,
      isDockSessionOf: () => false,
    },
  });
  const mount = (kind: 'application' | 'session', sessionId = 's') =>
    registry.create({
      scope,
      container:
        kind === 'application'
          ? { kind, id: 'slot' }
          : { kind, session: { kind: 'native', sessionId } },
      viewId: 'list',
      installationRevision: 'r1',
      runtimeRevision: '1',
    });
  return { views, registry, bindings, mount };
}

test('a view beside a conversation follows it, and notices another one', () => {
  const { views, bindings, mount } = createNativeViews();
  expect(views.captureNativeMountedView(mount('application'), true).containerId).toBe('slot');
  const captured = views.captureNativeMountedView(mount('session'), true);
  expect(captured).toMatchObject({ containerId: 's', source: { chatId: 'chat' } });
  captured.assertCurrent();
  const moved = { chatId: 'other', subChatId: 's' };
  bindings.set('s', { ...bindings.get('s')!, target: moved });
  expect(captured.assertCurrent).toThrow(withCode('CAPABILITY_REVOKED'));
  const changedKind = mount('session', 'moved');
  expect(() => views.captureNativeMountedView(changedKind, true)).toThrow('has changed');
  expect(views.readPresentedSessionSelection('one', 'v')).toMatchObject({ revision: 2 });
  expect(() => views.readPresentedSessionSelection('one', 'foreign')).toThrow('owner changed');
});

test('a file view works beside a draft until it closes', () => {
  const { views, registry, mount } = createNativeViews();
  const record = mount('application');
  const source = {
    chatId: 'chat',
    subChatId: 'draft',
    assertCurrent: noCheck,
    isRecovering: () => false,
    waitForCurrent: async () => undefined,
    assertDraftCurrent: noCheck,
  };
  const bind = () =>
    views.bindNativeFileViewDraft(
      scope,
      record.context.viewInstanceId,
      { windowId: 1, source },
      noCheck,
    );
  const { lifetime } = bind();
  expect(bind).toThrow('Invalid reserved draft file mount');
  expect(views.captureNativeMountedView(record, false)).toMatchObject({ draftId: 'draft' });
  registry.discard(record);
  expect(lifetime.aborted).toBe(true);
  expect(views.captureNativeMountedView(record, false).draftId).toBeUndefined();
});

test('an update revokes an input box that is not open yet', async () => {
  const catalog = new AppCatalog<InstalledAppEntry>();
  catalog.publish([entry]);
  let admit = noCheck;
  const requests = {
    async send(_request: object, options: { assertCurrent: () => void; onAdmitted?: () => void }) {
      options.assertCurrent();
      admit = () => options.onAdmitted?.();
      return 'opened';
    },
  };
  const box = createAgentInputBoxOptions('one', noCheck, catalog, requests);
  const call = { serverName: 'x', subChatId: 's', payload: null, webContentsId: 1 };
  const ask = () => box.request({ ...call, assertCurrent: noCheck });
  expect(await ask()).toBe('opened');
  catalog.publish([{ ...entry, installationRevision: 'r2' }]);
  await expect(ask()).rejects.toThrow('installation changed');
  await expect(box.withSession(async () => 1)).rejects.toThrow(withCode('CAPABILITY_REVOKED'));
  admit();
  expect(await box.withSession(async () => 1)).toBe(1);
});

const dock: SessionReference = { kind: 'agentDock', sessionId: 'a' };
test.each([
  [
    { chat: { id: 'c' } },
    { kind: 'desk', sessionId: 'bound' },
    { chat: { id: 'c' }, session: { kind: 'desk', sessionId: 'bound' } },
  ],
  [
    { session: dock, chat: { id: 'c' } },
    { ...dock, boundSubChatId: 'c' },
    { chat: { id: 'c' }, session: dock },
  ],
  [{ session: dock, chat: { id: 'c' } }, { ...dock, boundSubChatId: 'd' }, 'CAPABILITY_REVOKED'],
  [{ session: dock }, undefined, {}],
  [{ file: 'a.csv' }, undefined, 'NO_ACTIVE_APP_CONTEXT'],
] as const)('a call with %j, known as %j, gives %j', async (context, known, expected) => {
  const captured = await captureNkappSessionContext('one', context, {
    findBoundSession: () => ({ kind: 'desk', sessionId: 'bound' }),
    resolveIdentity: async () => known,
  }).catch(errorCode);
  expect(captured).toEqual(expected);
});

test('the sidebar lists the tasks of applications that users can open', () => {
  const sessionsChanged = new Emitter();
  const sessions = {
    isReady: true,
    listSidebarSnapshots: () => ['one', 'hidden', 'removed'].map((appId) => ({ appId, tasks: [] })),
    subscribeSidebar: sessionsChanged.on,
  };
  const sources = { admission, identity, getSessions: () => sessions };
  const seen: string[] = [];
  const stop = subscribeNkappSidebarTasks(
    () => seen.push(readNkappSidebarTasks(sources).status),
    sources,
  );
  const hidden = { ...entry, appId: 'hidden', presentation: { hidden: true } };
  nkappInstalledDeskComponentCatalog.publish([entry, hidden]);
  const application = { appId: 'one', viewId: 'list', installationRevision: 'r1', name: 'One' };
  nkappSidebarCatalog.publish([application]);
  sessionsChanged.emit();
  expect(seen).toEqual(['pending', 'pending', 'ready', 'ready']);
  expect(readNkappSidebarTasks(sources).groups).toEqual([
    { appId: 'one', name: 'One', available: true, application, tasks: [] },
    { appId: 'removed', name: 'removed', available: false, application: null, tasks: [] },
  ]);
  stop();
  expect([sessionsChanged.hasListeners, changed.hasListeners]).toEqual([false, false]);
});

test('an application shows forms only where it belongs, until it is replaced', () => {
  const appRuntimeIdentity = { appId: 'one' } as NonNullable<PoolClient['appRuntimeIdentity']>;
  const client = { runtimeOwner: 'app-runtime', appRuntimeIdentity } as PoolClient;
  const clients = new Map([['nkapp.one', client]]);
  const agent = { source: 'host' } as const;
  const conversations = new Map([
    ['own', { appId: 'one', sessionId: 's', agent }],
    ['foreign', { appId: 'two', sessionId: 's', agent }],
  ]);
  const owners = new A2uiOwners({
    findConversationOwner: (subChatId) => conversations.get(subChatId),
    assertSessionAvailable: noCheck,
    findDeskBinding: (subChatId) => (subChatId === 'desk' ? { assertCurrent: noCheck } : undefined),
    findClient: (name) => clients.get(name),
  });
  const find = (subChatId: string) => owners.resolveA2uiAppOwner(subChatId, 'nkapp.one');
  expect([find('foreign'), find('none'), owners.resolveA2uiAppOwner('own', 'x')]).toEqual([
    null,
    null,
    null,
  ]);
  expect(find('desk')).toMatchObject({ owner: client });
  const own = find('own')!;
  own.assertCurrent();
  clients.set('nkapp.one', { ...client });
  expect(own.assertCurrent).toThrow('no longer active');
  conversations.delete('own');
  expect(own.assertCurrent).toThrow('no longer available');
});
