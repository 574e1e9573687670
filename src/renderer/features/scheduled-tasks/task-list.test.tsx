import { screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { ScheduledTask } from '#shared/scheduled-tasks/records.ts';
import { TaskList } from './task-list.tsx';

const task: ScheduledTask = {
  id: 'own',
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

it('says that a task is paused because its chat account was lost, rather than what it is for', async () => {
  const lost = { ...task, enabled: false, description: 'Weekly', hasLostChatAccount: true };
  await renderScreen(<TaskList tasks={[lost]} onEdit={() => {}} />, {});
  expect(await screen.findByText(/chat account that is no longer connected/)).toBeDefined();
  expect(screen.queryByText('Weekly')).toBeNull();
});

it('names the application that has scheduled a task, and offers to edit only tasks of the user', async () => {
  const application = { name: 'Notes', displayName: { en: 'My notes', zh: '笔记' } };
  const tasks = [task, { ...task, id: 'app', name: 'Summary', application }];
  await renderScreen(<TaskList tasks={tasks} onEdit={() => {}} />, {});
  expect(await screen.findByText(/My notes · Every hour/)).toBeDefined();
  expect(screen.getByRole('button', { name: /^Report/ })).toBeDefined();
  expect(screen.queryByRole('button', { name: /^Summary/ })).toBeNull();
});
