import { fireEvent, screen, waitFor, within } from '@testing-library/react';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { parseOrganisation } from '#renderer/platform/app-views/app-organisation.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { InstalledAppItem } from '#shared/apps/installed-apps.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { describeAppAccess, findNewAccess, listToolPageServers } from '#shared/apps/access.ts';
import { AppOperationStore } from './app-operations.ts';
import AppsView from './apps-view.tsx';
import { arrangeApps, moveBeside } from './organisation.ts';

const app: InstalledAppItem & { availableVersion?: string } = {
  appId: 'com.example.list',
  installationId: 'first',
  revision: 'r1',
  name: 'List',
  version: '1.0.0',
  enabled: true,
  canReplace: true,
  canUninstall: true,
  launch: { status: 'ready' },
};

const manifest = {
  id: app.appId,
  version: '1.1.0',
  permissions: ['scheduledTasks.manage'],
  capabilities: { views: [{ id: 'main' }] },
};

const operationId = '11111111-1111-4111-8111-111111111111';
const packageRef = '22222222-2222-4222-8222-222222222222';

function createProcedures(
  installed: readonly (typeof app)[],
  more: TestProcedures = {},
): TestProcedures {
  return {
    'settings.getFeatureFlags': () => ({}),
    'apps.onChanged': () => [],
    'apps.onPackageOpened': () => [],
    'apps.takeOpenedPackage': () => null,
    'apps.getOpenedBundle': () => null,
    'apps.listDamaged': () => [],
    'apps.listInstalled': () => ({ status: 'ready', items: installed }),
    'apps.listMarket': () => ({
      items: [
        {
          type: 'app',
          id: app.appId,
          name: 'List',
          summary: 'Keeps a list',
          publisher: { name: 'Maker' },
          fields: { availability: { status: 'available' } },
        },
        {
          type: 'app',
          id: 'com.example.mac',
          name: 'Mac only',
          summary: '',
          publisher: { name: 'Maker' },
          fields: {
            availability: {
              status: 'unavailable',
              compatibilityReason: 'RUNTIME_PLATFORM_UNSUPPORTED',
            },
          },
        },
      ],
    }),
    'apps.queryRelease': () => ({
      status: 'available',
      release: { version: '1.1.0', packageRef, nkappRawMeta: manifest, sizeBytes: 2000 },
    }),
    'apps.getDetail': () => ({ appId: app.appId, access: [{ kind: 'view' }] }),
    'apps.getOperation': () => ({ operationId, state: 'succeeded', warnings: [] }),
    'app.trackMarketEvent': () => null,
    ...more,
  };
}

const view = (tab: string) => <AppsView view={{ type: 'office-apps', tab }} />;

beforeEach(() => {
  window.location.hash = '';
  localStorage.clear();
});

it('says what an application may do before it installs it, and why it failed', async () => {
  const install = vi.fn<(input: unknown) => { operationId: string }>(() => ({ operationId }));
  let error: string | undefined = 'package-download-timeout';
  const { user } = await renderScreen(
    view('market'),
    createProcedures([], {
      'apps.install': install,
      'apps.getOperation': () =>
        error
          ? { operationId, state: 'failed', error }
          : { operationId, state: 'succeeded', warnings: [] },
    }),
  );
  await screen.findByText('Other systems only');
  const button = await screen.findByRole('button', { name: 'Install List' });
  await user.click(button);
  const consent = await screen.findByRole('dialog', { name: 'Install “List”?' });
  within(consent).getByText('Create, change and delete scheduled tasks');
  expect(install).not.toHaveBeenCalled();
  await user.click(within(consent).getByRole('button', { name: 'Install' }));
  await screen.findByText(/The download took too long/);
  expect(install.mock.calls[0]?.[0]).toEqual({ appId: app.appId, packageRef });

  error = undefined;
  // The first attempt has ended only now.
  await waitFor(() => {
    expect(screen.queryByRole('dialog')).toBeNull();
    expect(button.getAttribute('aria-busy')).toBeNull();
  });
  await user.click(button);
  await user.click(
    within(await screen.findByRole('dialog')).getByRole('button', { name: 'Install' }),
  );
  await screen.findByText('“List” is installed');
});

it('lists what an application may do only once, in the question before its installation', async () => {
  const market = {
    item: {
      type: 'app',
      id: app.appId,
      name: 'List',
      summary: 'Keeps a list',
      publisher: { name: 'Maker' },
      fields: { availability: { status: 'available' } },
    },
    description: 'Keeps a list',
    fields: {},
  } as const;
  const { user } = await renderScreen(
    <AppsView view={{ type: 'office-apps', id: app.appId }} />,
    createProcedures([], { 'apps.getDetail': () => ({ appId: app.appId, market }) }),
  );
  const page = within(await screen.findByRole('article', { name: 'List' }));
  await user.click(await page.findByRole('button', { name: 'Install List' }));
  await screen.findByRole('dialog', { name: 'Install “List”?' });
  expect(screen.getAllByText('Create, change and delete scheduled tasks')).toHaveLength(1);
});

it('shows the applications of a category', async () => {
  const offer = (id: string, name: string, code: string) => ({
    id,
    name,
    type: 'app' as const,
    summary: '',
    publisher: { name: 'Maker' },
    categoryIds: [code],
    fields: { availability: { status: 'available' } },
  });
  const offers = [offer('receipts', 'Receipts', 'finance'), offer('list', 'List', 'planning')];
  const categories = [
    { code: 'finance', displayNameI18n: { en: 'Finance', zh: '财务' } },
    { code: 'planning', displayNameI18n: {} },
  ];
  const { user } = await renderScreen(
    view('market'),
    createProcedures([], {
      'apps.listMarket': ({ categoryId }: { categoryId?: string }) => ({
        categories,
        items: offers.filter((item) => !categoryId || item.categoryIds.includes(categoryId)),
      }),
    }),
  );
  await screen.findByRole('button', { name: 'Install List' });
  const finance = screen.getByRole('radio', { name: 'Finance' });
  await user.click(finance);
  await waitFor(() => expect(screen.queryByRole('button', { name: 'Install List' })).toBeNull());
  await screen.findByRole('button', { name: 'Install Receipts' });
  // The bar is still the one that has the focus.
  expect(screen.getByRole('radio', { name: 'Finance' })).toBe(finance);
  await user.click(screen.getByRole('radio', { name: 'All' }));
  await screen.findByRole('button', { name: 'Install List' });
});

it('goes on asking while the lists change', async () => {
  const installed: (typeof app)[] = [];
  const changes = new Emitter();
  const procedures = createProcedures(installed, {
    'apps.onChanged': () => eventStream(changes.on),
  });
  const { user } = await renderScreen(view('market'), procedures);
  await user.click(await screen.findByRole('button', { name: 'Install List' }));
  await screen.findByRole('dialog', { name: 'Install “List”?' });
  installed.push(app);
  changes.emit();
  await screen.findByRole('button', { name: 'Open List', hidden: true });
  expect(screen.getByRole('dialog', { name: 'Install “List”?' })).toBeTruthy();
});

it('offers to remove the copy from elsewhere that keeps an application from being installed', async () => {
  const item = {
    type: 'app',
    id: 'list',
    name: 'List',
    summary: '',
    publisher: { name: 'Maker' },
    fields: { availability: { status: 'available' } },
  } as const;
  const uninstall = vi.fn<(input: unknown) => { operationId: string }>(() => ({ operationId }));
  const { user } = await renderScreen(
    view('market'),
    createProcedures([app], {
      'apps.listMarket': () => ({ items: [item] }),
      'apps.queryRelease': () => ({ status: 'unavailable', reason: 'not-found' }),
      'apps.uninstall': uninstall,
      'openPlatformApps.prepare': () => ({
        decision: { action: 'blocked', reason: 'installation_source_conflict' },
        detail: { app: { manifest_app_id: app.appId } },
      }),
    }),
  );
  await user.click(await screen.findByRole('button', { name: 'Install List' }));
  await screen.findByText(/from a different source/);
  await user.click(await screen.findByRole('button', { name: 'Remove…' }));
  const question = await screen.findByRole('dialog', { name: 'Remove “List”?' });
  await user.click(within(question).getByRole('button', { name: 'Remove' }));
  await waitFor(() => expect(uninstall).toHaveBeenCalled());
  expect(uninstall.mock.calls[0]?.[0]).toMatchObject({ appId: app.appId, revision: 'r1' });
});

it.each([
  ['a package', 'Install “List”?'],
  ['several packages', 'Which apps do you want to install?'],
])('asks about %s once it can be installed', async (opened, title) => {
  const file = {
    appId: app.appId,
    version: '1.0.0',
    manifest: { ...manifest, name: 'List' },
    toolPageServers: [],
    originVerification: { origin: 'official' },
  } as const;
  const packages = opened === 'a package' ? [{ path: '/list.nkapp', offeredBy: 'Builder' }] : [];
  const items = [{ id: '/list.nkapp', status: 'ready', package: file }] as const;
  let status: 'pending' | 'ready' = 'pending';
  let start = (): void => {};
  const started = new Promise<void>((resolve) => (start = resolve));
  await renderScreen(
    view('market'),
    createProcedures([], {
      'apps.listInstalled': () => ({ status, items: [] }),
      'apps.onChanged': async function* () {
        await started;
        yield;
      },
      'apps.takeOpenedPackage': () => packages.pop() ?? null,
      'apps.selectPackage'() {
        if (status === 'ready') return { ...file, token: 'token' };
        throw new Error('apps-unavailable');
      },
      'apps.getOpenedBundle': () =>
        status === 'ready' && opened === 'several packages'
          ? { requestId: operationId, revision: 1, phase: 'select', items }
          : null,
    }),
  );
  await screen.findByRole('button', { name: 'Install List' });
  expect(screen.queryByRole('dialog')).toBeNull();
  status = 'ready';
  start();
  const dialog = await screen.findByRole('dialog', { name: title });
  if (opened === 'a package') within(dialog).getByText(/Offered by the app “Builder”/);
});

it('asks again only if an update may do more', async () => {
  const update = vi.fn<(input: unknown) => { operationId: string }>(() => ({ operationId }));
  let access = describeAppAccess(manifest);
  const { user } = await renderScreen(
    view('installed'),
    createProcedures([{ ...app, availableVersion: '1.1.0' }], {
      'apps.update': update,
      'apps.getDetail': () => ({ appId: app.appId, access }),
    }),
  );
  const button = await screen.findByRole('button', { name: 'Update List' });
  await user.click(button);
  await screen.findByText('“List” is up to date');
  await waitFor(() => expect(button.getAttribute('aria-busy')).toBeNull());
  access = access.filter(({ kind }) => kind !== 'schedules');
  await user.click(button);
  const consent = await screen.findByRole('dialog', { name: '“List” asks for more' });
  within(consent).getByText('New in this version');
  expect(update).toHaveBeenCalledOnce();
});

it('finds what was installed from the open platform, which has ids of its own', async () => {
  const installed = { ...app, installationSource: { provider: 'open-platform', appId: 'list' } };
  const offer = (id: string, name: string) => ({
    type: 'app' as const,
    id,
    name,
    summary: '',
    publisher: { name: 'Maker' },
    fields: { availability: { status: 'available' } },
  });
  const views = { nkapp: () => null };
  onTestFinished(contributionRegistry.register({ id: 'workbench.contrib.test', views }));
  const web = { appId: 'wiki', name: 'Wiki', url: 'https://wiki.example', revision: '1' };
  const procedures = createProcedures([installed], {
    'apps.listMarket': () => ({ items: [offer('list', 'List'), offer('wiki', 'Wiki')] }),
    'apps.getDetail': () => ({ appId: app.appId, installed, access: [{ kind: 'view' }] }),
    'appSettings.list': () => [],
    'openPlatformApps.listWeb': () => [web],
    'openPlatformApps.detail': () => ({ decision: { action: 'update' } }),
  });
  const { user, unmount } = await renderScreen(view('market'), procedures);
  await screen.findByRole('button', { name: 'Open Wiki' });
  await user.click(await screen.findByRole('button', { name: 'Open List' }));
  expect(mainNavigation.getCurrent()).toEqual({ type: 'nkapp', appId: app.appId });
  unmount();
  await renderScreen(<AppsView view={{ type: 'office-apps', id: app.appId }} />, procedures);
  await screen.findByRole('button', { name: 'Update List' });
});

it('says on the page of an application that it is off, and why it could not be switched on', async () => {
  const installed = {
    ...app,
    enabled: false,
    launch: { status: 'unavailable', reason: 'disabled' },
  } as const;
  const { user } = await renderScreen(
    <AppsView view={{ type: 'office-apps', id: app.appId }} />,
    createProcedures([installed], {
      'apps.getDetail': () => ({ appId: app.appId, installed }),
      'apps.enable': () => ({ operationId }),
      'apps.getOperation': () => ({ operationId, state: 'failed', error: 'app-incompatible' }),
      'appSettings.list': () => [],
    }),
  );
  const page = within(await screen.findByRole('article', { name: 'List' }));
  page.getByText(/This app is off/);
  await user.click(page.getByRole('switch', { name: 'List' }));
  expect(await page.findByText(/does not fit this version/)).toBeDefined();
});

it('removes what the user has seen, with or without its data', async () => {
  const uninstall = vi.fn<(input: unknown) => { operationId: string }>(() => ({ operationId }));
  const { user } = await renderScreen(
    view('installed'),
    createProcedures([app], { 'apps.uninstall': uninstall }),
  );
  await user.click(await screen.findByRole('button', { name: 'More for List' }));
  await user.click(screen.getByRole('menuitem', { name: 'Remove…' }));
  await user.click(screen.getByRole('radio', { name: 'Delete it' }));
  await user.click(screen.getByRole('button', { name: 'Remove' }));
  await screen.findByText('“List” is removed');
  const { appId, installationId, revision } = app;
  const expected = { appId, installationId, revision, removeData: true };
  expect(uninstall.mock.calls[0]?.[0]).toEqual(expected);
});

it.each<[names: string[], text: RegExp]>([
  [['a.zip'], /“a.zip” is not an app/],
  [['a.nkapp', 'b.nkapp'], /one app at a time/],
  [['empty.nkapp'], /“empty.nkapp” is empty/],
])('refuses to install the dropped %s', async (names, text) => {
  await renderScreen(view('market'), createProcedures([]));
  await screen.findByRole('button', { name: 'Install List' });
  const files = names.map((name) => new File(name.startsWith('empty') ? [] : ['x'], name));
  fireEvent.drop(window, { dataTransfer: { types: ['Files'], files } });
  expect(await screen.findByText(text)).toBeDefined();
});

it('keeps what is valid of a stored arrangement', () => {
  const stored = {
    order: ['b', 'a', 'b', 7],
    categories: [
      { id: 'work', name: ' Work ' },
      { id: 'work', name: 'Again' },
      { id: 'long', name: 'x'.repeat(65) },
    ],
    assignments: { a: 'work', b: 'long' },
    lastUsedAt: { a: 5, b: 0, c: 'today', '': 7 },
  };
  expect(parseOrganisation(stored)).toEqual({
    order: ['b', 'a'],
    categories: [{ id: 'work', name: 'Work' }],
    assignments: { a: 'work' },
    lastUsedAt: { a: 5 },
  });
  expect(parseOrganisation('text').order).toEqual([]);
});

it('searches and orders the installed applications', () => {
  const items = [
    { appId: 'a', title: 'Item 10', installedAt: '2026-01-02' },
    { appId: 'b', title: 'item 9', installedAt: 'never', author: 'Ann' },
    { appId: 'c', title: 'Other', description: 'An ITEM', installedAt: '2026-01-03' },
  ];
  const idsOf = (options: Partial<Parameters<typeof arrangeApps>[1]>) =>
    arrangeApps(items, { query: '', sort: 'own', order: ['c'], locale: 'en', ...options })
      .map(({ appId }) => appId)
      .join('');
  expect(idsOf({})).toBe('cab');
  expect(idsOf({ sort: 'name' })).toBe('bac');
  expect(idsOf({ sort: 'recent-added' })).toBe('cab');
  expect(idsOf({ sort: 'recent-used', lastUsedAt: { b: 2, c: 1 } })).toBe('bca');
  expect(idsOf({ query: ' ann ' })).toBe('b');
  expect(idsOf({ query: 'item' })).toBe('cab');
  expect(moveBeside(['a', 'b', 'c', 'd'], 'd', 'b', -1)).toEqual(['a', 'd', 'b', 'c']);
  expect(moveBeside(['a', 'b', 'c', 'd'], 'a', 'c', 1)).toEqual(['b', 'c', 'a', 'd']);
});

it('describes what a package may do, also if its manifest is malformed', () => {
  const view = {
    entrypoints: [{ type: 'file', extensions: ['.csv'] }],
    security: { csp: { connectDomains: ['https://api.example.com'] } },
  };
  const ui = { csp: { connectDomains: ['https://maps.example.com', 'https://api.example.com'] } };
  const tools = [{ name: 'list' }, { name: 'show', mcpApp: { _meta: { ui } } }];
  const access = describeAppAccess(
    {
      permissions: ['chat.input.write', 'chat.messages.submit', 'future.thing'],
      runtime: { toolCatalog: 'tools.json' },
      mainAgent: { id: 'clerk' },
      capabilities: { views: [view] },
    },
    listToolPageServers({ tools }),
  );
  expect(access).toEqual([
    { kind: 'view' },
    { kind: 'tools' },
    { kind: 'agent' },
    { kind: 'skills' },
    { kind: 'work' },
    { kind: 'files', names: ['.csv'] },
    { kind: 'network', names: ['api.example.com', 'maps.example.com'] },
    { kind: 'chat' },
    { kind: 'other', names: ['future.thing'] },
  ]);
  const least = [{ kind: 'skills' }, { kind: 'work' }];
  expect(describeAppAccess({ permissions: 7, capabilities: null })).toEqual(least);
  expect(listToolPageServers({ tools: 'none' })).toEqual([]);
  const more = [{ kind: 'network', names: ['api.example.com', 'b.example.com'] } as const];
  expect(findNewAccess(more, access)).toEqual(more);
  expect(findNewAccess(access, access)).toEqual([]);
});

it('starts nothing while an operation runs for the same application', async () => {
  const states = ['queued', 'running', 'succeeded'] as const;
  let polls = 0;
  const store = new AppOperationStore(async () => ({
    operationId,
    appId: 'a',
    type: 'install',
    state: states[polls++]!,
    createdAt: '',
    updatedAt: '',
    warnings: [],
  }));
  const start = vi.fn<() => Promise<{ operationId: string }>>(async () => ({ operationId }));
  const first = store.run('a', 'install', start);
  expect(await store.run('a', 'install', start)).toBeUndefined();
  expect(await first).toMatchObject({ phase: 'done' });
  expect([polls, start.mock.calls.length]).toEqual([3, 1]);
});
