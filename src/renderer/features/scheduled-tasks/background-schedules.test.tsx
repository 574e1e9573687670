import { screen, within } from '@testing-library/react';
import { expect, test } from 'vitest';
import type { CloudScheduledTask } from '#shared/cloud-schedules/records.ts';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { eventually } from '#test/eventually.ts';
import ScheduledTasksView from './scheduled-tasks-view.tsx';

const scope = { runtimeId: 'runtime', generation: 1 };
const ready = { ready: true, scope, place: { kind: 'this-computer' as const } };
const operationId = 'operation';

const stored: CloudScheduledTask = {
  id: 'stored',
  name: 'Digest',
  prompt: 'Read the news',
  trigger: { kind: 'every', intervalNs: 3_600_000_000_000n, startFrom: '2027-01-01T00:00:00Z' },
  fileNames: [],
  supported: true,
  status: 'active',
  nextFire: '2031-01-01T00:00:00Z',
  latestExecution: null,
};

const procedures: TestProcedures = {
  'cloudTasks.contextChanges': () => [ready],
  'cloudTasks.listAttachments': () => [{ id: 'file', name: 'notes.txt', status: 'ready' }],
  'cloudTasks.models': () => [{ mode: 'fast', name: 'Fast', is_default: true }],
  'cron.list': () => [],
  'cron.onChanged': () => [],
  'cron.listRunLogs': () => [],
  'cron.listRunLogLocalProjects': () => [],
  'cron.cloudSchedules': () => ({ items: [stored], hasMore: false }),
  'cron.cloudOperations': () => ({ items: [] }),
  'cron.prepareCloudOperation': () => ({ operationId }),
  'agent.listModels': () => ({}),
  'settings.getModelPreference': () => ({}),
  'sandbox.getStatus': () => ({}),
};

test('a new task can also run while the application is closed', async () => {
  const created: unknown[] = [];
  const { user } = await renderScreen(<ScheduledTasksView view={{ type: 'cron' }} />, {
    ...procedures,
    'cron.createCloudSchedule': ({ definition, attachmentIds }) => {
      created.push({ ...definition, attachmentIds });
      return created.length === 1 ? { delivery: 'unknown' } : { delivery: 'confirmed' };
    },
  });
  await screen.findByRole('button', { name: /^Digest.*Every hour/ });
  await user.click(screen.getByRole('button', { name: 'New scheduled task' }));
  const dialog = within(await screen.findByRole('dialog'));
  await user.type(dialog.getByLabelText('Name'), 'Report');
  await user.type(dialog.getByLabelText('Instructions'), 'Write it');
  await user.click(dialog.getByText('More options'));
  await user.click(dialog.getByLabelText('Runs'));
  await user.click(await screen.findByRole('option', { name: /while the application is closed/ }));
  expect(dialog.queryByLabelText('Approvals')).toBeNull();
  await user.click(dialog.getByRole('button', { name: 'Save' }));
  expect((await dialog.findByRole('alert')).textContent).toMatch(/not known whether/);
  await user.click(dialog.getByRole('button', { name: 'Save' }));
  await expect.poll(() => screen.queryByRole('dialog')).toBeNull();
  expect(created[1]).toMatchObject({
    name: 'Report',
    prompt: 'Write it',
    attachmentIds: ['file'],
    trigger: { kind: 'cron', expr: '0 9 * * *' },
  });
});

test('a task whose instructions speak of a folder is saved only with one', async () => {
  const created: unknown[] = [];
  const { user } = await renderScreen(<ScheduledTasksView view={{ type: 'cron' }} />, {
    ...procedures,
    'cron.create': ({ payload }) => {
      created.push(payload);
      return {};
    },
    'files.selectFilesAndFolders': () => ({ paths: [{ path: '/home/mira/Reports' }] }),
  });
  await user.click(await screen.findByRole('button', { name: 'New scheduled task' }));
  const dialog = within(await screen.findByRole('dialog'));
  await user.type(dialog.getByLabelText('Name'), 'Report');
  await user.type(dialog.getByLabelText('Instructions'), 'Sum up the files in this folder');
  await user.click(dialog.getByText('More options'));
  dialog.getByText(/^It reads a folder of yours/);
  await user.click(dialog.getByRole('button', { name: 'Save' }));
  expect((await dialog.findByRole('alert')).textContent).toMatch(/Choose which one/);
  expect(created).toEqual([]);

  await user.click(dialog.getByLabelText('Folder'));
  await user.click(await screen.findByRole('option', { name: 'Choose a folder' }));
  await eventually(() => dialog.getByLabelText('Folder').textContent).toBe('Reports');
  await user.click(dialog.getByRole('button', { name: 'Save' }));
  await eventually(() => created).toMatchObject([{ cwd: '/home/mira/Reports' }]);
});

test('the runs of such a task stand in the log, with the reason of a failure', async () => {
  const run = { taskId: 'stored', taskName: 'Digest', scheduledTimeNs: '0', durationMs: '5' };
  const { user } = await renderScreen(
    <ScheduledTasksView view={{ type: 'cron', tab: 'runLogs' }} />,
    {
      ...procedures,
      'cron.cloudExecutions': () => ({
        items: [
          {
            ...run,
            id: 'a',
            scheduledAt: '2027-01-02T00:00:00Z',
            status: 'failed',
            errorCode: 'MODEL_REQUIRED',
          },
          {
            ...run,
            id: 'b',
            scheduledAt: '2027-01-01T00:00:00Z',
            status: 'missed',
            errorCode: 'offline',
            missedCount: 3,
          },
          { ...run, id: 'c', scheduledAt: '2027-01-01T00:00:00Z', status: 'action_required' },
        ],
        hasMore: false,
      }),
      'cron.manageCloudSchedule': () => ({ delivery: 'rejected', code: 'TASK_BUSY' }),
    },
  );
  await eventually(() => screen.queryAllByTitle(/./).map(({ title }) => title)).toEqual([
    expect.stringContaining('model was not available'),
    expect.stringMatching(/off or asleep.*3/),
  ]);
  screen.getByText('Waiting for you');
  await user.click(screen.getByRole('button', { name: 'Run again' }));
  await screen.findByText(/still running/);
});
