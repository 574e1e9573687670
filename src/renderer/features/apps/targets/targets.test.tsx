import { screen, waitFor } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { workbenchesFlag } from '#shared/workbenches/flag.ts';
import { OpenAppTarget } from './open-app-target.tsx';
import {
  type AppTargetProvider,
  AppTargetResolver,
  type ProviderResult,
} from '#renderer/platform/app-targets/target-resolver.ts';

const provider = (result: ProviderResult['type'], type = 'test'): AppTargetProvider => ({
  type,
  async resolve(appId) {
    if (result !== 'matched') return { type: result };
    const prepare = async () => ({});
    const binding = { providerType: type, appId, displayName: appId, prepare } as const;
    return { type: result, binding: { ...binding, preparation: 'ready' } };
  },
});
const broken: AppTargetProvider = {
  type: 'test',
  resolve: () => Promise.reject(new Error('broken')),
};

test.each([
  [['matched', 'matched', 'unavailable'], 'ambiguous'],
  [['matched', 'unavailable'], 'unavailable'],
  [['matched', 'fallback'], 'resolved'],
  [['not-found', 'fallback'], 'fallback'],
  [['not-found'], 'not-found'],
  [[], 'not-found'],
] as const)('providers that answer %j give "%s"', async (results, expected) => {
  const resolver = new AppTargetResolver(results.map((result) => provider(result)));
  expect((await resolver.resolve('app')).type).toBe(expected);
});

test('a provider that fails blocks, and one that is gone does not', async () => {
  const matching = provider('matched', 'other');
  const resolver = new AppTargetResolver([matching]);
  const remove = resolver.register(broken);
  resolver.register(matching);
  expect((await resolver.resolve('app', 'test')).type).toBe('unavailable');
  remove();
  remove();
  expect((await resolver.resolve('app')).type).toBe('ambiguous');
});

const appId = 'com.example.list';
const packageRef = '22222222-2222-4222-8222-222222222222';
const entry = {
  appId,
  installationId: 'first',
  installationRevision: 'r1',
  name: 'List',
  enabled: true,
  available: true,
  views: [],
};

async function open(procedures: TestProcedures) {
  const start = vi.fn<(text?: string) => void>();
  onTestFinished(commandRegistry.register(RENDERER_COMMANDS.TASK_NEW, start));
  const onDone = vi.fn<() => void>();
  const calls: unknown[] = [];
  const note = (input: unknown) => {
    calls.push(input);
    return { operationId: '11111111-1111-4111-8111-111111111111' };
  };
  const page = await renderScreen(<OpenAppTarget appId={appId} prompt="Begin" onDone={onDone} />, {
    'settings.getFeatureFlags': () => ({}),
    'nkapp.getInstalledDeskComponents': () => ({ status: 'ready', entries: [] }),
    'apps.getOperation': () => ({ state: 'succeeded', warnings: [] }),
    'apps.enable': note,
    'apps.install': note,
    'apps.open'(input) {
      note(input);
      return 'desk';
    },
    ...procedures,
  });
  return { ...page, start, onDone, calls };
}

test('a task opens at once with an application that is there, and asks to switch it on otherwise', async () => {
  const beside = { ...entry, workbench: { viewId: 'list' }, views: [{ viewId: 'list' }] };
  const { start, calls } = await open({
    'nkapp.getInstalledDeskComponents': () => ({ status: 'ready', entries: [beside] }),
  });
  await waitFor(() => expect(start).toHaveBeenCalledWith('Begin'));
  expect(calls).toEqual([{ appId, viewId: 'list' }]);

  const disabled = { ...entry, enabled: false };
  const second = await open({
    'nkapp.getInstalledDeskComponents': () => ({ status: 'ready', entries: [disabled] }),
  });
  await screen.findByText(/“List” is switched off/);
  expect(second.start).not.toHaveBeenCalled();
  await second.user.click(screen.getByRole('button', { name: 'Switch on' }));
  await waitFor(() => expect(second.start).toHaveBeenCalledWith('Begin'));
  expect(second.calls).toEqual([{ appId }]);
});

test('an application is installed after the user has read what it may do, and only that release', async () => {
  let permissions: string[] = [];
  const { user, start, calls } = await open({
    'apps.getDetail': () => ({
      appId,
      market: { item: { id: appId, name: 'List', publisher: { name: 'Maker' } } },
    }),
    'apps.queryRelease': () => ({
      status: 'available',
      release: {
        version: '1.0.0',
        packageRef,
        nkappRawMeta: { id: appId, permissions, capabilities: { desk: {} } },
      },
    }),
  });
  await screen.findByText('What it may do');
  permissions = ['scheduledTasks.manage'];
  await user.click(screen.getByRole('button', { name: 'Install' }));
  await screen.findByRole('alert');
  expect(calls).toEqual([]);
  permissions = [];
  await user.click(screen.getByRole('button', { name: 'Install' }));
  await waitFor(() => expect(start).toHaveBeenCalledWith('Begin'));
  expect(calls).toEqual([{ appId, packageRef }]);
});

test('a release without a place beside tasks is not installed, and an unknown application is left alone', async () => {
  const market = { item: { id: appId, name: 'List', publisher: { name: 'Maker' } } };
  const { user, calls } = await open({
    'apps.getDetail': () => ({ appId, market }),
    'apps.queryRelease': () => ({
      status: 'available',
      release: { version: '1.0.0', packageRef, nkappRawMeta: { id: appId } },
    }),
  });
  await user.click(await screen.findByRole('button', { name: 'Install' }));
  await screen.findByRole('alert');
  expect(calls).toEqual([]);

  const { onDone, start } = await open({
    'apps.getDetail'() {
      throw new Error('app-not-found');
    },
  });
  await waitFor(() => expect(onDone).toHaveBeenCalledOnce());
  expect(start).not.toHaveBeenCalled();
});

test('a workbench is downloaded while the user decides, and installed or dropped then', async () => {
  const offer = { id: appId, name: 'Quotes', version: '1.0.0', installable: true };
  const ask = () =>
    open({
      'settings.getFeatureFlags': () => ({ [workbenchesFlag.name]: true }),
      'apps.getDetail'() {
        throw new Error('app-not-found');
      },
      'workbenches.getAll': () => [],
      'workbenches.queryMarket': () => ({ status: 'fresh', workbenches: [offer] }),
      'workbenches.onVadavorInstallProgress': () => [],
      'workbenches.stageVadavorDownload'({ taskId }) {
        staged.push(taskId);
        return { downloadId: taskId };
      },
      'workbenches.inspectStagedVadavorDownload': () => ({
        name: 'Quotes',
        access: { servers: [], apiPaths: [] },
      }),
      'workbenches.discardStagedVadavorDownload': ({ downloadId }) => void dropped.push(downloadId),
      'workbenches.installVadavorFromUrl'({ vadavorId, version, stagedDownloadId }) {
        installed.push([vadavorId, version, stagedDownloadId]);
        if (installed.length === 1) throw new Error('VADAVOR_DOWNLOAD_FAILED');
        if (installed.length === 3) throw new Error('VADAVOR_STAGED_DOWNLOAD_NOT_FOUND');
        return {};
      },
    });
  const staged: unknown[] = [];
  const dropped: unknown[] = [];
  const installed: unknown[] = [];
  const first = await ask();
  await screen.findByText('“Quotes” has to be installed first.');
  expect([staged.length, installed.length]).toEqual([1, 0]);
  await first.user.click(screen.getByRole('button', { name: 'Install' }));
  await screen.findByText(/^The download has failed/);
  await first.user.click(screen.getByRole('button', { name: 'Try again' }));
  await waitFor(() => expect(first.start).toHaveBeenCalledWith('Begin'));
  expect(installed).toEqual([
    [appId, '1.0.0', staged[0]],
    [appId, '1.0.0', staged[1]],
  ]);
  first.unmount();

  // It was kept for a while only.
  const late = await ask();
  await late.user.click(await screen.findByRole('button', { name: 'Install' }));
  await waitFor(() => expect(late.start).toHaveBeenCalledWith('Begin'));
  expect(installed.slice(2)).toEqual([
    [appId, '1.0.0', staged[2]],
    [appId, '1.0.0', staged[3]],
  ]);
  late.unmount();

  const declined = await ask();
  await screen.findByRole('button', { name: 'Install' });
  declined.unmount();
  await waitFor(() => expect(dropped).toEqual([staged[0], staged[2], staged[4]]));
  expect(installed).toHaveLength(4);
});
