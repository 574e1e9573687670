import { screen, waitFor } from '@testing-library/react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import type { ScheduledTask } from '#shared/scheduled-tasks/records.ts';
import ScheduledTasksView from './scheduled-tasks-view.tsx';

const task: ScheduledTask = {
  id: 'report',
  name: 'Report',
  description: '',
  schedule: { kind: 'every', everyMs: 3_600_000 },
  payload: { message: 'Write it' },
  localProjectId: null,
  agreedAccess: null,
  enabled: true,
  nextRunAt: 0,
  taskRevision: 0,
  activeRun: null,
  lastRun: null,
};
const run = {
  key: 'run',
  location: 'local' as const,
  taskId: 'report',
  taskName: 'Report',
  status: 'success' as const,
  runAt: 0,
  durationMs: null,
  chatId: 'chat',
  chatExists: true,
  error: null,
};

it.each<[string, Partial<MainView<'cron'>>, [role: string, name: RegExp][], object]>([
  ['sees the page', {}, [], { event_type: 'cron_page_view' }],
  ['creates a task', {}, [['button', /New scheduled task/]], { event_type: 'cron_create_click' }],
  [
    'edits a task',
    {},
    [['button', /^Report/]],
    { event_type: 'cron_edit_click', task_id: 'report' },
  ],
  ['sees the runs', { tab: 'runLogs' }, [], { event_type: 'cron_run_logs_tab_view' }],
  [
    'opens the runs of a task',
    { tab: 'runLogs', taskId: 'report' },
    [],
    { event_type: 'cron_run_logs_open', task_id: 'report' },
  ],
  [
    'chooses whose runs to see',
    { tab: 'runLogs' },
    [
      ['combobox', /Task/],
      ['option', /Report/],
    ],
    { event_type: 'cron_run_logs_filter' },
  ],
  [
    'opens the conversation of a run',
    { tab: 'runLogs' },
    [['button', /View conversation/]],
    { event_type: 'cron_run_log_detail_view' },
  ],
])('reports that the user %s', async (_what, view, clicks, event) => {
  const tracked: unknown[] = [];
  const { user } = await renderScreen(<ScheduledTasksView view={{ type: 'cron', ...view }} />, {
    'cron.list': () => [task],
    'cron.listRunLogs': () => [run],
    'cron.listRunLogLocalProjects': () => [],
    'app.trackPageEvent': (tracking) => void tracked.push(tracking),
  });
  for (const [role, name] of clicks) await user.click(await screen.findByRole(role, { name }));
  await waitFor(() => expect(tracked).toContainEqual(event));
});
