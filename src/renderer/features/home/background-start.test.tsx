import { screen, waitFor, within } from '@testing-library/react';
import { Provider } from 'jotai';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import * as z from 'zod';
import { useDraft, newTaskDraft } from '#renderer/platform/composer/draft.ts';
import { readPrivate } from '#renderer/platform/storage/private-storage.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { CloudCapabilities } from '#shared/cloud-tasks/task-list.ts';
import { NewTaskView } from './new-task-view.tsx';

// The test DOM reports no drawing.
vi.mock('#renderer/platform/desktop/first-drawing.ts', () => ({
  afterFirstDrawing(work: () => void) {
    work();
    return () => {};
  },
}));

const scope = { runtimeId: 'r', generation: 1 };
const admission = { userId: 'ann', orgId: null, passed: true, contextKey: '' };

beforeEach(() => {
  localStorage.clear();
  const views = { 'background-task': () => null, chat: () => null, 'new-chat': () => null };
  onTestFinished(contributionRegistry.register({ id: 'workbench.contrib.test', views }));
  onTestFinished(() => history.replaceState(null, '', '#'));
});

async function open(
  procedures: TestProcedures,
  capabilities: Partial<CloudCapabilities> = {},
  localProjectId?: string,
) {
  const page = await renderScreen(
    <Provider>
      <MentionSkill />
      <NewTaskView view={{ type: 'new-chat', localProjectId }} />
    </Provider>,
    {
      'agent.listModels': () => ({ models: [{ key: 'standard', displayName: 'Standard' }] }),
      'localProjects.list': () => ({ items: [] }),
      'cloudTasks.contextChanges': async function* () {
        const place = { kind: 'this-computer' as const };
        yield { ready: true, scope, place, admission, ...capabilities };
      },
      'cloudTasks.createAttempts': () => ({ scope, items: [], nextCursor: null }),
      'cloudTasks.models': () => [
        { mode: 'own', name: 'Own model', is_default: true },
        { mode: 'small', name: 'Small model' },
      ],
      ...procedures,
    },
  );
  const { user } = page;
  const choosePlace = async (): Promise<void> => {
    // The menu joins those in "+" once the service has answered.
    await waitFor(async () => {
      await user.click(screen.getByRole('button', { name: 'Attach files and more' }));
      screen.getByRole('menuitem', { name: 'Where the task runs' }).focus();
    });
    await user.keyboard('{ArrowRight}');
  };
  const box = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
  return { ...page, choosePlace, box };
}

/** Does what the menu of skills does. */
function MentionSkill() {
  const [, setDraft] = useDraft(newTaskDraft);
  const mentions = [{ label: '@diary', token: '@[skill:diary]' }];
  const mention = () => setDraft((now) => ({ ...now, text: 'Use @diary', mentions }));
  return <button onClick={mention}>Mention a skill</button>;
}

it('starts a task in the background with the chosen model, and opens it', async () => {
  const createTask = vi.fn<(input: object) => object>(() => ({
    taskId: 't',
    delivery: { state: 'accepted' },
  }));
  const { user, choosePlace, box } = await open({ 'cloudTasks.createTask': createTask });
  await choosePlace();
  await user.click(await screen.findByRole('menuitemcheckbox', { name: /^In the background/ }));
  await user.click(await screen.findByRole('button', { name: /^Model.*Own model/ }));
  await user.click(await screen.findByRole('menuitemcheckbox', { name: /^Small/ }));
  // Such a task has neither a folder nor permissions of this computer.
  expect(screen.queryByRole('button', { name: /^(Task folder|Permissions)/ })).toBeNull();
  await user.type(box, 'Sum up the news{Enter}');
  await waitFor(() =>
    expect(mainNavigation.getCurrent()).toEqual({ type: 'background-task', taskId: 't' }),
  );
  expect(createTask.mock.lastCall?.[0]).toMatchObject({ text: 'Sum up the news', modeId: 'small' });
});

it('offers to run a task here, in its project, that needs a skill of this computer', async () => {
  const begin = vi.fn<(input: object) => object>(() => ({}));
  const project = { id: 'party', name: 'Party', rootPaths: ['/party'] };
  const procedures = {
    'localProjects.list': () => ({ items: [project] }),
    'chats.getOrCreateSessionDraft': () => ({ chatId: 'chat', subChatId: 'sub' }),
    'chats.submitSessionDraftFirstTurn': begin,
    'chats.get': () => ({ id: 'chat', subChats: [] }),
  };
  const { user, choosePlace, box } = await open(procedures, {}, project.id);
  await choosePlace();
  await user.click(await screen.findByRole('menuitemcheckbox', { name: /^In the background/ }));
  await user.click(screen.getByRole('button', { name: 'Mention a skill' }));
  await user.type(box, '{Enter}');
  await user.click(await screen.findByRole('button', { name: 'Cancel' }));
  await waitFor(() => expect(box.value).toBe('Use @diary'));
  await user.type(box, '{Enter}');
  await user.click(await screen.findByRole('button', { name: 'Run it here' }));
  await waitFor(() => expect(begin).toHaveBeenCalledOnce());
  expect(begin.mock.lastCall?.[0]).toMatchObject({ cwd: '/party', localProjectId: 'party' });
});

it('keeps the project in which the task was begun', async () => {
  const createTask = vi.fn<(input: object) => object>(() => ({
    taskId: 't',
    delivery: { state: 'accepted' },
  }));
  const projects = [
    { id: 'garden', name: 'Garden', rootPaths: ['/garden'] },
    { id: 'house', name: 'House', rootPaths: [] },
  ];
  const { user, choosePlace, box } = await open({
    'localProjects.list': () => ({ items: projects }),
    'cloudTasks.createTask': createTask,
  });
  await user.click(await screen.findByRole('button', { name: /^Task folder/ }));
  await user.click(await screen.findByRole('menuitemcheckbox', { name: /^Garden/ }));
  await choosePlace();
  await user.click(await screen.findByRole('menuitemcheckbox', { name: /^In the background/ }));
  await screen.findByRole('button', { name: 'Project: Garden' });
  await user.type(box, 'Sum up the news{Enter}');
  await waitFor(() => expect(createTask).toHaveBeenCalledOnce());
  expect(createTask.mock.lastCall?.[0]).toMatchObject({ projectId: 'garden' });
});

describe('another computer', () => {
  const desk = { deviceId: 'desk', name: 'Desk', isOnline: true };
  const shed = { deviceId: 'shed', name: 'Shed', isOnline: false };
  const nothing = { tasks: [], projects: [], hasMore: false };
  const directory: TestProcedures = {
    'desktopMetadata.changes': async function* () {
      yield { contextId: 'c', computers: [desk, shed] };
      await new Promise(() => {});
    },
    'desktopMetadata.page': () => nothing,
  };

  it('runs a new task also where this one has neither a model nor a sandbox', async () => {
    const createTask = vi.fn<(input: object) => object>(() => ({
      taskId: 't',
      delivery: { state: 'accepted' },
    }));
    const { user, choosePlace, box } = await open(
      { ...directory, 'cloudTasks.createTask': createTask },
      { obstacle: 'no-sandbox' },
    );
    await choosePlace();
    const off = await screen.findByRole('menuitemcheckbox', { name: 'Shed is off' });
    expect(off.getAttribute('aria-disabled')).toBe('true');
    await user.click(screen.getByRole('menuitemcheckbox', { name: /^On Desk/ }));
    expect(screen.queryByRole('button', { name: /^(Task folder|Permissions|Model)/ })).toBeNull();
    await user.type(box, 'Sum up the news{Enter}');
    await waitFor(() =>
      expect(mainNavigation.getCurrent()).toEqual({ type: 'background-task', taskId: 't' }),
    );
    expect(createTask.mock.lastCall?.[0]).toMatchObject({
      text: 'Sum up the news',
      computerId: 'desk',
    });
  });

  it('is not given what only this one has', async () => {
    const { user, choosePlace, box } = await open(directory);
    await choosePlace();
    await user.click(await screen.findByRole('menuitemcheckbox', { name: /^On Desk/ }));
    await user.click(screen.getByRole('button', { name: 'Mention a skill' }));
    await user.type(box, '{Enter}');
    await screen.findByText(/^Desk cannot use them/);
    await user.click(screen.getByRole('button', { name: 'Cancel' }));
    await waitFor(() => expect(box.value).toBe('Use @diary'));
  });
});

it('says why no task can run in the background', async () => {
  const { choosePlace } = await open({}, { obstacle: 'no-model' });
  await choosePlace();
  const entry = await screen.findByRole('menuitemcheckbox', { name: /Add a model first/ });
  expect(entry.getAttribute('aria-disabled')).toBe('true');
  await screen.findByRole('menuitem', { name: 'Add a model…' });
});

it('says that the models could not be read, and reads them again', async () => {
  let answer: () => object[] = () => {
    throw new Error('The service does not answer');
  };
  const { user, choosePlace } = await open({ 'cloudTasks.models': () => answer() });
  await choosePlace();
  await user.click(await screen.findByRole('menuitemcheckbox', { name: /^In the background/ }));
  const alert = await screen.findByRole('alert');
  const retry = within(alert).getByRole('button', { name: 'Try again' });
  await user.click(retry);
  await waitFor(() => expect(retry.getAttribute('aria-busy')).toBeNull());
  answer = () => [{ mode: 'own', name: 'Own model', is_default: true }];
  await user.click(retry);
  await screen.findByRole('button', { name: /^Model.*Own model/ });
  expect(screen.queryByRole('alert')).toBeNull();
});

it('lets a model of the user work in the background, and chooses that', async () => {
  const allow = vi.fn<(input: object) => object>(() => ({}));
  const { user, choosePlace } = await open(
    {
      'customModels.list': () => [{ key: 'own', model: 'Own model' }],
      'customModels.setForBackgroundTasks': allow,
    },
    { obstacle: 'no-model' },
  );
  await choosePlace();
  await screen.findByRole('menuitemcheckbox', { name: /None of your models may be used/ });
  await user.click(screen.getByRole('menuitem', { name: 'Allow Own model…' }));
  await user.click(await screen.findByRole('button', { name: 'Allow' }));
  await screen.findByRole('button', { name: 'Where the task runs: In the background' });
  expect(allow).toHaveBeenCalledWith({ key: 'own', isUsed: true }, expect.anything());
});

it('gives a message back to the task that it was for', async () => {
  const draft = { text: 'Shorter, please', draftRevision: 0 };
  const delivery = { state: 'failed' as const, operation: 'continue' as const, taskId: 't' };
  const { user, box } = await open({
    'cloudTasks.createAttempts': () => ({ items: [{ attemptId: 'a', draft, delivery }] }),
    'cloudTasks.dismissCreateAttempt': () => ({ scope, removed: true }),
  });
  await user.click(await screen.findByRole('button', { name: 'Edit the message' }));
  expect(mainNavigation.getCurrent()).toEqual({ type: 'background-task', taskId: 't' });
  expect(box.value).toBe('');
  expect(readPrivate('draft:t/t/elsewhere', z.unknown())).toMatchObject({ text: draft.text });
});

it('gives a message back with which no task could be started later', async () => {
  const dismiss = vi.fn<(input: object) => object>(() => ({ scope, removed: true }));
  const draft = { text: 'Plan the party', draftRevision: 0 };
  const { user, box } = await open({
    'cloudTasks.createAttempts': () => ({
      items: dismiss.mock.lastCall
        ? []
        : [{ attemptId: 'a', draft, delivery: { state: 'failed' as const } }],
    }),
    'cloudTasks.dismissCreateAttempt': dismiss,
  });
  await user.click(await screen.findByRole('button', { name: 'Edit the message' }));
  expect(box.value).toBe('Plan the party');
  await waitFor(() => expect(screen.queryByText(/could not be started/)).toBeNull());
  expect(dismiss).toHaveBeenCalledWith(
    { scope, attemptId: 'a', draftRevision: 0 },
    expect.anything(),
  );
});
