import { act, screen, waitFor } from '@testing-library/react';
import { Suspense } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { useSettingsPages } from '#renderer/platform/workbench/window-layout.ts';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { Emitter } from '#shared/async/emitter.ts';
import type { ImportPreview, ImportRequest } from '#shared/data-import/import-page.ts';
import {
  OLD_ACCOUNT_SOURCE,
  type OLD_ACCOUNT_AUTH_CHANNEL,
  type OldAccountEvents,
} from '#shared/data-import/old-account.ts';
import { taskRanges } from '#shared/data-import/records.ts';
import { defaultFeatureFlags } from '#shared/feature-flags.ts';
import { dataImportContribution } from './contribution.ts';
import DataImportPage from './data-import-page.tsx';

const target = { existingFiles: ['MEMORY.md'], revision: 'r1' };
const memory = { files: ['MEMORY.md'], target, isDefault: false, alreadyImported: false };
const preview: ImportPreview = {
  ranges: taskRanges.map((range) => ({ range, taskCount: range === 'week' ? 0 : 3 })),
  newCounts: { tasks: 3, schedules: 0 },
  importedTaskCount: 1,
  projects: [
    { projectId: 'p1', name: 'Marketing', taskCount: 2 },
    { projectId: '', name: '', taskCount: 1, unassigned: true },
  ],
  resources: [],
  failures: [],
  memories: [
    { ...memory, id: 'shared', name: 'Shared', isDefault: true },
    { ...memory, id: 'sales', name: 'Sales' },
  ],
};

const memoryAction = 'What the agent has remembered about you and your work';

async function openPage(procedures?: TestProcedures) {
  const start = vi.fn<(request: ImportRequest) => void>();
  const page = (
    <Suspense>
      <DataImportPage />
    </Suspense>
  );
  const { user } = await renderScreen(page, {
    'migration.listSources': () => [{ id: 'marlo', name: 'Marlo' }],
    'migration.getPreview': () => preview,
    'migration.startDataImport': start,
    async *'migration.onDataImportProgress'() {
      yield null;
    },
    ...procedures,
  });
  const choose = async (name: string, option: string): Promise<void> => {
    await user.click(await screen.findByRole('combobox', { name }));
    await user.click(await screen.findByRole('option', { name: option }));
  };
  const submit = () => user.click(screen.getByRole('button', { name: 'Import' }));
  return { user, start, choose, submit };
}

test('imports the tasks of chosen projects', async () => {
  const { user, start, choose, submit } = await openPage();
  await user.click(await screen.findByRole('combobox', { name: 'Which tasks' }));
  const names = screen.getAllByRole('option').map(({ textContent }) => textContent);
  // The shorter ranges would bring the same tasks.
  expect(names).toEqual(['All (3)', 'Choose projects', 'No tasks']);
  await user.keyboard('{Escape}');
  await choose(memoryAction, 'Do not import');
  await choose('Which tasks', 'Choose projects');
  await submit();
  expect(screen.getByRole('alert').textContent).toBe('Choose something to import first.');
  await user.click(screen.getByRole('checkbox', { name: /Marketing/ }));
  await submit();
  await waitFor(() => expect(start).toHaveBeenCalled());
  expect(start.mock.calls[0]![0]).toEqual({
    source: 'marlo',
    tasks: { mode: 'projects', projectIds: ['p1'] },
    resources: [],
  });
});

test('replaces the memory only after the user has agreed', async () => {
  const { user, start, choose, submit } = await openPage();
  await choose('Memory of', 'Sales');
  await choose(memoryAction, 'Replace what is remembered here');
  await submit();
  await user.click(await screen.findByRole('button', { name: 'Cancel' }));
  expect(start).not.toHaveBeenCalled();
  await submit();
  await user.click(await screen.findByRole('button', { name: 'Replace' }));
  await waitFor(() => expect(start).toHaveBeenCalled());
  expect(start.mock.calls[0]![0].memory).toEqual({
    workspaceId: 'sales',
    targetRevision: 'r1',
    keepExisting: false,
    backupConfirmed: true,
  });
});

test('is no page of the settings unless there is something to import', async () => {
  onTestFinished(contributionRegistry.register(dataImportContribution));
  const Pages = () => useSettingsPages().map(({ id }) => <p key={id}>{id}</p>);
  let dataImportAvailable = false;
  const flags = {
    'settings.getFeatureFlags': () => ({ ...defaultFeatureFlags, dataImportAvailable }),
  };
  const { container, session, queryClient } = await renderScreen(<Pages />, flags);
  await waitFor(() => expect(queryClient.isFetching()).toBe(0));
  expect(container.textContent).toBe('');
  dataImportAvailable = true;
  await queryClient.refetchQueries(session.rpc.settings.getFeatureFlags.queryFilter());
  await screen.findByText('data-import');
});

test('shows what the latest of several other accounts has', async () => {
  const ended = new Emitter<OldAccountEvents[typeof OLD_ACCOUNT_AUTH_CHANNEL]>();
  onTestFinished(() => void vi.unstubAllGlobals());
  vi.stubGlobal('desktopApi', { onOldAccountAuthCompleted: ended.on });
  let account: { name: string; taskCount: number } | undefined = { name: 'Robin', taskCount: 3 };
  const { user } = await openPage({
    'migration.listSources': () =>
      account ? [{ id: OLD_ACCOUNT_SOURCE, name: account.name }] : [],
    'migration.getPreview': () => ({
      ...preview,
      ranges: [{ range: 'all', taskCount: account!.taskCount }],
    }),
    'migration.getOldAccountOffer': () => (account ? 'offered' : 'waiting'),
    'migration.controlOldAccountSignIn': () => (account = undefined),
  });
  await screen.findByText('All (3)');
  await user.click(screen.getByRole('button', { name: 'Sign in with another account' }));
  await waitFor(() => expect(screen.queryByRole('button', { name: 'Import' })).toBeNull());
  account = { name: 'Sam', taskCount: 5 };
  const info = { userId: 'sam', username: 'Sam', email: '', tier: '', planTierName: '' };
  act(() =>
    ended.emit({ success: true, info: { ...info, subscriptionExpiresAt: null }, timestamp: 0 }),
  );
  await screen.findByText(/what Sam has/);
  await screen.findByText('All (5)');
});

test('says when an import could not start', async () => {
  const { start, submit, choose } = await openPage();
  start.mockImplementation(() => {
    throw new Error('IDENTITY_AUTHORIZATION_PAUSED');
  });
  await choose(memoryAction, 'Do not import');
  await submit();
  expect(await screen.findByText(/Renewing your session/)).toBeTruthy();
});
