import { act, render, screen, waitFor, within } from '@testing-library/react';
import { expect, it, onTestFinished, test, vi } from 'vitest';
import { downloadDeskComponent } from '#renderer/platform/app-targets/workbench-download.ts';
import {
  createWorkbenchTargetProvider,
  type WorkbenchOperations,
} from '#renderer/platform/app-targets/workbench-target.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { usePanelLayout } from '#renderer/platform/workbench/panel/panel-state.ts';
import { createRpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { connectTestProcedures, type TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { workbenchesFlag } from '#shared/workbenches/flag.ts';
import type {
  InstalledWorkbench,
  OfferedWorkbench,
  WorkbenchFile,
  WorkbenchInstallProgress,
} from '#shared/workbenches/records.ts';
import { deriveMarketRows } from './market-rows.ts';
import { usePagingSentinel } from './paging.ts';
import WorkbenchList from './workbench-list.tsx';
import TaskWorkbenchMenu from './task-workbench-menu.tsx';
import WorkbenchMenu from './workbench-menu.tsx';
import WorkbenchTabsCompanion from './workbench-tabs-companion.ts';

const offer: OfferedWorkbench = {
  id: 'quotes',
  name: 'Quotes',
  description: 'Prepares quotes',
  version: '1.1.0',
  isOfficial: true,
  installable: true,
};
const installed: InstalledWorkbench = {
  manifest: { id: 'quotes', name: 'Quotes', version: '1.0.0' },
  source: 'discovered',
  enabled: true,
};
const running: WorkbenchInstallProgress = {
  taskId: 'task',
  vadavorId: 'quotes',
  operation: 'install',
  phase: 'download',
  percent: 40,
  status: 'running',
};
const file: WorkbenchFile = {
  name: 'Quotes',
  version: '1.1.0',
  access: { servers: [], apiPaths: [] },
};
const update = { id: 'quotes', installedVersion: '1.0.0', availableVersion: '1.1.0' };

test.each([
  ['an offer', {}, 'available', 'install'],
  ['an offer of a market that cannot be reached', { status: 'cached' }, 'available', 'nothing'],
  ['a newer version', { packages: [installed], updates: [update] }, 'update-available', 'update'],
  [
    'a newer version that was found before the last installation',
    { packages: [installed], updates: [{ ...update, installedVersion: '0.9.0' }] },
    'installed',
    'nothing',
  ],
  [
    'an update that is under way',
    { packages: [installed], updates: [update], operations: [running] },
    'installing',
    'nothing',
  ],
] as const)('%s', (_what, facts, state, action) => {
  const {
    status = 'fresh',
    packages = [],
    updates = [],
    operations = [],
  } = facts as {
    status?: 'fresh';
    packages?: InstalledWorkbench[];
    updates?: (typeof update)[];
    operations?: WorkbenchInstallProgress[];
  };
  const [row] = deriveMarketRows({
    installed: packages,
    offers: { status, workbenches: [offer] },
    updates,
    operations: new Map(operations.map((each) => [each.vadavorId, each])),
  });
  expect(row).toMatchObject({
    state,
    canInstall: action === 'install',
    canUpdate: action === 'update',
    canUse: packages.length > 0,
  });
});

async function download(
  signal: AbortSignal | undefined,
  install: () => Promise<object>,
  events: WorkbenchInstallProgress[] = [],
) {
  const cancel = vi.fn<(input: { taskId: string }) => true>(() => true);
  const { workbenches } = createRpcApi(
    connectTestProcedures({
      'workbenches.stageVadavorDownload': ({ taskId }) => ({ downloadId: taskId }),
      'workbenches.inspectStagedVadavorDownload': () => file,
      'workbenches.discardStagedVadavorDownload': () => null,
      'workbenches.installVadavorFromUrl': install,
      'workbenches.cancelVadavorInstallDownload': cancel,
      'workbenches.onVadavorInstallProgress': () => events,
    }).raw,
    '',
  );
  const seen: number[] = [];
  const onProgress = ({ percent }: WorkbenchInstallProgress) => seen.push(percent);
  const agree = async () => true;
  const result = await downloadDeskComponent(workbenches, offer, agree, {
    taskId: 'task',
    signal,
    onProgress,
  }).then(
    () => 'installed',
    (error: Error) => error.message,
  );
  return { result, seen, cancel };
}

test('a download that the user cancels ends so, whatever the installation does', async () => {
  const controller = new AbortController();
  const late = await download(controller.signal, async () => {
    controller.abort();
    return {};
  });
  expect(late.result).toBe('VADAVOR_DOWNLOAD_CANCELLED');
  expect(late.cancel).toHaveBeenCalledTimes(1);

  const install = vi.fn<() => Promise<object>>();
  const early = await download(AbortSignal.abort(), install);
  expect(early.result).toBe('VADAVOR_DOWNLOAD_CANCELLED');
  expect(install).not.toHaveBeenCalled();
});

test('a download reports its own progress and its failure', async () => {
  const events = [{ ...running, taskId: 'other', percent: 90 }, running];
  const { result, seen } = await download(
    undefined,
    async () => {
      throw new Error('VADAVOR_DOWNLOAD_FAILED');
    },
    events,
  );
  expect(result).toBe('VADAVOR_DOWNLOAD_FAILED');
  expect(seen).toEqual([40]);
});

test.each([
  ['an installed one', { listInstalled: [installed] }, 'ready'],
  ['one that is off', { listInstalled: [{ ...installed, enabled: false }] }, 'enable-required'],
  ['one of the market', { queryMarket: offer }, 'install-required'],
  [
    'one that came with the application and is in the market',
    { listInstalled: [{ ...installed, source: 'builtin' }], queryMarket: offer },
    'install-required',
  ],
  [
    'one that cannot be installed',
    { queryMarket: { ...offer, installable: false } },
    'unavailable',
  ],
  ['an unknown one', {}, 'not-found'],
] as const)('a task can be opened with %s', async (_what, known, expected) => {
  const calls: string[] = [];
  const operations: WorkbenchOperations = {
    listInstalled: async () => ('listInstalled' in known ? known.listInstalled : []),
    queryMarket: async () => ('queryMarket' in known ? known.queryMarket : undefined),
    enable: async () => calls.push('enable'),
    install: async () => void calls.push('install'),
    nameOf: ({ name }) => name,
  };
  const result = await createWorkbenchTargetProvider(operations).resolve('quotes');
  const binding = result.type === 'matched' ? result.binding : undefined;
  expect(binding?.preparation ?? result.type).toBe(expected);
  const prepared = await binding?.prepare();
  expect(prepared).toEqual(binding && { workbenchId: 'quotes' });
  const needed = /^(\w+)-required$/.exec(expected)?.[1];
  expect(calls).toEqual(needed ? [needed] : []);
});

test('loads more whenever the end of the list comes near', () => {
  let report = (_entries: { isIntersecting: boolean }[]): void => {};
  const observed: (Element | null)[] = [];
  class Observer {
    constructor(listener: typeof report, { root }: { root: Element | null }) {
      report = listener;
      observed.push(root);
    }
    observe() {}
    disconnect() {
      report = () => {};
    }
  }
  vi.stubGlobal('IntersectionObserver', Observer);
  onTestFinished(() => void vi.unstubAllGlobals());
  const reached: string[] = [];
  function Page({ name, page }: { name: string; page: number }) {
    const sentinel = usePagingSentinel(page < 2, page, () => reached.push(name));
    return (
      <div data-testid="scroll" style={{ overflowY: 'auto' }}>
        <div ref={sentinel} />
      </div>
    );
  }
  const { rerender } = render(<Page name="a" page={0} />);
  const near = (): void => act(() => report([{ isIntersecting: true }]));
  near();
  rerender(<Page name="b" page={0} />);
  near();
  expect(observed).toEqual([screen.getByTestId('scroll')]);
  rerender(<Page name="c" page={1} />);
  near();
  expect(observed).toHaveLength(2);
  rerender(<Page name="d" page={2} />);
  near();
  expect(reached).toEqual(['a', 'b', 'c']);
});

function createProcedures(packages: InstalledWorkbench[], offered = file) {
  const changed = new Emitter();
  const progress = new Emitter<WorkbenchInstallProgress>();
  const procedures: TestProcedures = {
    'settings.getFeatureFlags': () => ({ [workbenchesFlag.name]: true }),
    'workbenches.onChanged': () => eventStream(changed.on),
    'workbenches.onUpdatesChanged': () => [],
    'workbenches.onVadavorInstallProgress': () => eventStream(progress.on),
    'workbenches.getAll': () => packages,
    'workbenches.getUpdates': () => [],
    'workbenches.queryMarket': () => ({ status: 'fresh', workbenches: [offer] }),
    'workbenches.stageVadavorDownload': ({ taskId }) => ({ downloadId: taskId }),
    'workbenches.inspectStagedVadavorDownload': () => offered,
    'workbenches.discardStagedVadavorDownload': () => null,
    'workbenches.uninstall'() {
      packages.length = 0;
      changed.emit();
      return {};
    },
    'workbenches.setEnabled'({ enabled }) {
      packages[0] = { ...packages[0]!, enabled };
      changed.emit();
    },
  };
  return { procedures, changed, progress };
}

it('installs, switches and removes a workbench', async () => {
  const packages: InstalledWorkbench[] = [];
  const { procedures, changed, progress } = createProcedures(packages);
  let finish = (): void => {};
  const { user } = await renderScreen(<WorkbenchList search="" searchField={null} />, {
    ...procedures,
    'workbenches.installVadavorFromUrl': ({ taskId, vadavorId }) =>
      new Promise<object>((resolve) => {
        progress.emit({ ...running, taskId, vadavorId });
        finish = () => {
          packages.push(installed);
          changed.emit();
          progress.emit({ ...running, taskId, vadavorId, status: 'success', percent: 100 });
          resolve({});
        };
      }),
  });
  await user.click(await screen.findByRole('button', { name: 'Install Quotes' }));
  const bar = await screen.findByRole('progressbar', { name: 'Installing Quotes: 40 %' });
  expect(bar.getAttribute('value')).toBe('40');
  screen.getByRole('button', { name: 'Cancel the installation of Quotes' });
  act(finish);

  const start = vi.fn<() => void>();
  onTestFinished(commandRegistry.register(RENDERER_COMMANDS.TASK_NEW, start));
  const list = await screen.findByRole('list', { name: 'Installed' });
  await user.click(within(list).getByRole('button', { name: 'Use Quotes in a new task' }));
  expect(start).toHaveBeenCalledOnce();

  await user.click(within(list).getByRole('switch', { name: 'Quotes' }));
  await waitFor(() => expect(within(list).queryByText('Use')).toBeNull());

  await user.click(within(list).getByRole('button', { name: 'Remove Quotes' }));
  const dialog = await screen.findByRole('alertdialog');
  await user.click(within(dialog).getByRole('button', { name: 'Remove' }));
  await screen.findByRole('button', { name: 'Install Quotes' });
});

it.each([
  ['a new one', undefined, 'Install'],
  ['an update that reaches more', { servers: ['a.example'], apiPaths: [] }, 'Update'],
])('asks what a workbench of the market may reach: %s', async (_what, installedAccess, action) => {
  const access = { servers: ['a.example', 'b.example'], apiPaths: ['/api/v1/notes'] };
  const installedVersion = installedAccess && '1.0.0';
  const { procedures } = createProcedures([], {
    ...file,
    access,
    installedVersion,
    installedAccess,
  });
  const install = vi.fn<() => object>(() => ({}));
  const { user } = await renderScreen(<WorkbenchList search="" searchField={null} />, {
    ...procedures,
    'workbenches.installVadavorFromUrl': install,
  });
  const ask = async (): Promise<HTMLElement> => {
    await user.click(await screen.findByRole('button', { name: 'Install Quotes' }));
    return screen.findByRole('alertdialog', { name: `${action} “Quotes”?` });
  };
  const question = within(await ask());
  question.getByText(/websites: a\.example.*b\.example .*account: \/api\/v1\/notes$/);
  await user.click(question.getByRole('button', { name: 'Cancel' }));
  expect(install).not.toHaveBeenCalled();
  // A second click on "Install" must not answer the question.
  const agree = within(await ask()).getByRole<HTMLButtonElement>('button', { name: action });
  expect(agree.disabled).toBe(true);
  await waitFor(() => expect(agree.disabled).toBe(false));
  await user.click(agree);
  await waitFor(() => expect(install).toHaveBeenCalledOnce());
});

it('asks about one workbench after the other', async () => {
  const { procedures } = createProcedures([]);
  const notes = { ...offer, id: 'notes', name: 'Notes' };
  const downloads: ((name: string) => void)[] = [];
  const { user } = await renderScreen(<WorkbenchList search="" searchField={null} />, {
    ...procedures,
    'workbenches.queryMarket': () => ({ status: 'fresh', workbenches: [offer, notes] }),
    'workbenches.inspectStagedVadavorDownload': async () => ({
      ...file,
      name: await new Promise<string>((resolve) => downloads.push(resolve)),
      access: { servers: ['a.example'], apiPaths: [] },
    }),
  });
  for (const name of ['Quotes', 'Notes']) {
    await user.click(await screen.findByRole('button', { name: `Install ${name}` }));
  }
  await waitFor(() => expect(downloads).toHaveLength(2));
  downloads[0]!('Quotes');
  const first = await screen.findByRole('alertdialog', { name: 'Install “Quotes”?' });
  await act(async () => downloads[1]!('Notes'));
  await user.click(within(first).getByRole('button', { name: 'Cancel' }));
  const second = await screen.findByRole('alertdialog', { name: 'Install “Notes”?' });
  await user.click(within(second).getByRole('button', { name: 'Cancel' }));
});

it('a new task can choose among the workbenches that are on', async () => {
  const { procedures } = createProcedures([installed]);
  const { user } = await renderScreen(<WorkbenchMenu />, procedures);
  const button = () => screen.findByRole('button', { name: /^Task app: / });
  for (const name of ['No task app', 'Quotes', 'No task app']) {
    await user.click(await button());
    await user.click(await screen.findByRole('menuitemcheckbox', { name }));
    expect((await button()).textContent).toBe(name);
  }
});

function OpenTask({ id }: { id: string }) {
  const { tabs } = usePanelLayout(id);
  return (
    <>
      <TaskWorkbenchMenu chatId={id} />
      <WorkbenchTabsCompanion chat={{ id, hasPrivateWorkspace: false }} subChatId="chat" />
      {tabs.map((tab) => (
        <section key={tab.id} aria-label={tab.title} />
      ))}
    </>
  );
}

it('an open task can change its workbench, whose pages replace those of the former one', async () => {
  const notes = { ...installed, manifest: { id: 'notes', name: 'Notes' } };
  const packages = [installed, notes];
  const { procedures, changed } = createProcedures(packages);
  let active: string | null = null;
  const find = () =>
    packages.find(({ manifest, enabled }) => enabled && manifest.id === active)?.manifest;
  const { user } = await renderScreen(<OpenTask id={crypto.randomUUID()} />, {
    ...procedures,
    'workbenches.getActive'() {
      const found = find();
      return found ? { vadavorId: found.id } : null;
    },
    'workbenches.setActive': ({ vadavorId }) => void (active = vadavorId),
    'workbenches.listViews'() {
      const found = find();
      return found ? [{ viewId: found.id, title: `${found.name} page` }] : [];
    },
  });
  const choose = async (name: string) => {
    await user.click(await screen.findByRole('button', { name: /^Task app: / }));
    await user.click(await screen.findByRole('menuitemcheckbox', { name }));
    await screen.findByRole('button', { name: `Task app: ${name}` });
  };
  const pages = () =>
    screen
      .queryAllByRole('region', { name: / page$/ })
      .map((page) => page.getAttribute('aria-label'));
  await choose('Quotes');
  await waitFor(() => expect(pages()).toEqual(['Quotes page']));
  await choose('Notes');
  await waitFor(() => expect(pages()).toEqual(['Notes page']));
  packages[1] = { ...notes, enabled: false };
  changed.emit();
  await screen.findByRole('button', { name: 'Task app: No task app' });
  packages[1] = notes;
  changed.emit();
  await screen.findByRole('button', { name: 'Task app: Notes' });
  await choose('No task app');
  await waitFor(() => expect(pages()).toEqual([]));
});
