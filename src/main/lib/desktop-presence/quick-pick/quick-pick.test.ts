import { randomUUID } from 'node:crypto';
import { expect, it, test } from 'vitest';
import { createTestLifecycle } from '#main/lib/chat-sessions/lifecycle/test/test-lifecycle.ts';
import { createTestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { startedByApp } from '#main/lib/data/chats/core/chat-fields.ts';
import { ChatFields } from '#main/lib/data/chats/core/define-chat-field.ts';
import { getRecentLocalProjectIdForCurrentMode } from '#main/lib/data/projects/recent-project.ts';
import { createLocalProject } from '#main/lib/data/projects/local-projects.ts';
import { scheduledTasks, taskRunLogs } from '#main/lib/data/scheduled-tasks/schema.ts';
import { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import { getTurnMode } from '#main/lib/permissions/turn-mode.ts';
import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';
import { embeddedAppMessage } from '#shared/messages/foreign-messages.ts';
import type { Bounds, ShellWindow, WindowOptions } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { QuickPickTasks } from './create-task.ts';
import { QuickPickWindow } from './quick-pick-window.ts';
import { getRecentQuickPickTasksWithStatus } from './recent-tasks.ts';

test('a typed line becomes one task with its message', async () => {
  const chat = await createTestChat();
  const { asUser, sessions, account } = chat;
  const { creation, textsOf } = createTestLifecycle(chat);
  account.backend.models.arrange([{ text: 'Done.' }, { text: 'Done again.' }]);
  let projectId: string | undefined = 'a project that was deleted';
  const tasks = new QuickPickTasks({
    creation,
    inputs: new TurnInputRepository(),
    sessions,
    getRecentLocalProjectId: () => projectId,
    log,
  });
  const create = (text: string, userMessageId: string = randomUUID()) =>
    asUser(() => tasks.createQuickPickTask(text, { userMessageId }));

  const id = randomUUID();
  const text = `${'x'.repeat(99)}😀`;
  const first = await create(text, id);
  await sessions.getRunningTurn(first.subChatId)?.completion;
  expect(first.chat).toMatchObject({ name: `${'x'.repeat(99)}...`, localProjectId: null });
  expect(textsOf(first.subChatId)).toEqual([text, 'Done.']);
  expect((await create(text, id)).chatId).toBe(first.chatId);

  const project = { name: 'Taxes', icon: 'folder', iconColor: 'gray', rootPaths: [] } as const;
  asUser(() => createLocalProject({ ...project, rootPaths: [] }));
  projectId = asUser(getRecentLocalProjectIdForCurrentMode);
  const second = await create('y'.repeat(100));
  expect(second.chat).toMatchObject({ name: 'y'.repeat(100), localProjectId: projectId });
  await sessions.getRunningTurn(second.subChatId)?.completion;
  expect(getDatabase().select().from(chats).all()).toHaveLength(3);
});

test('an application that has given the agent a task steers it there for good', async () => {
  const chat = await createTestChat();
  const { asUser, sessions, account, extensions } = chat;
  account.backend.models.arrange([{ text: 'Done.' }, { text: 'Done again.' }]);
  const inputs = new TurnInputRepository();
  const { creation } = createTestLifecycle(chat);
  const getRecentLocalProjectId = () => undefined;
  const tasks = new QuickPickTasks({ creation, inputs, sessions, getRecentLocalProjectId, log });
  const modes: PermissionMode[] = [];
  extensions.policies.register((policy) => {
    modes.push(getTurnMode(policy, 'full_access'));
    return policy;
  });
  const fields = new ChatFields().set(startedByApp, 'Notes');
  const { chatId, subChatId } = await asUser(() =>
    tasks.createQuickPickTask('Sort', { fields, userMessageMetadata: embeddedAppMessage }),
  );
  await sessions.getRunningTurn(subChatId)?.completion;
  const { outcome } = await asUser(() =>
    chat.submitter.submit({ chatId, subChatId, source: 'desktop', prompt: 'Go on' }),
  );
  await outcome;
  expect(modes).toEqual(['request_approval', 'request_approval']);
});

it('lists the newest scheduled run first, and then the tasks of the user, each once', () => {
  openTestDatabase();
  runWithTestIdentity(() => {
    const create = (name: string, day: number, ext?: string) =>
      createTestConversation({ name, ext, updatedAt: new Date(Date.UTC(2024, 0, day)) });
    const run = create('Report', 9);
    const earlierRun = create('Report', 9);
    create('Work of an application', 9, '{"agentExecutionOwner":{"appId":"notes"}}');
    const busy = create('Letter', 8);
    create('Older', 7);
    const { identityKey } = testIdentityScope();
    const task = { id: 'task', name: 'Report', identityKey, schedule: '{}', payload: '{}' };
    getDatabase().insert(scheduledTasks).values(task).run();
    const log = { taskId: 'task', chatId: run.chatId, status: 'ok', runAt: 5 } as const;
    getDatabase()
      .insert(taskRunLogs)
      .values([{ ...log, chatId: earlierRun.chatId, runAt: 4 }, log, { ...log, runAt: 6 }])
      .run();
    const sessions = { getRunningTurn: (id: string) => (id === busy.subChatId ? {} : undefined) };
    let questions: object[] = [];
    const interactions = { snapshot: () => questions };
    const list = (limit: number) =>
      getRecentQuickPickTasksWithStatus(limit, { sessions, interactions }).map(
        ({ name, taskGroup, isRunning, isWaiting }) =>
          `${name} ${taskGroup} ${isWaiting ? 'waiting' : isRunning}`,
      );
    expect(list(5)).toEqual(['Report scheduled false', 'Letter recent true', 'Older recent false']);
    questions = [{}];
    expect(list(-1)).toEqual(['Report scheduled false', 'Letter recent waiting']);
  });
});

it('appears on the screen of the pointer, fits its content and hides when the focus leaves', async () => {
  const focus = new Emitter<boolean>();
  let bounds: Bounds = { x: 0, y: 0, width: 0, height: 0 };
  const window = {
    isHidden: true,
    page: { send: () => {} },
    onClosed: new Emitter().on,
    onFocusChanged: focus.on,
    getBounds: async () => bounds,
    setBounds: async (next: Partial<Bounds>) => void (bounds = { ...bounds, ...next }),
    show: async () => void (window.isHidden = false),
    hide: async () => void (window.isHidden = true),
  };
  const area = { y: 0, width: 1000, height: 800 };
  const screens = [0, 1000].map((x) => ({
    bounds: { x, ...area },
    workArea: { x, ...area, height: 700 },
    scale: 1,
    isPrimary: x === 0,
  }));
  const quickPick = new QuickPickWindow({
    windows: {
      async open(options: WindowOptions) {
        bounds = { ...bounds, ...options.bounds };
        return window as unknown as ShellWindow;
      },
    },
    screens: { all: async () => screens, pointer: async () => ({ x: 1500, y: 10 }) },
    log,
  });
  await quickPick.resizeQuickPickWindowToContentHeight(100);
  await quickPick.show();
  expect([window.isHidden, bounds.x, bounds.y]).toEqual([false, 1180, 130]);
  const heights: number[] = [];
  for (const height of [200.4, 0.4, NaN, 5000]) {
    await quickPick.resizeQuickPickWindowToContentHeight(height);
    heights.push(bounds.height);
  }
  expect(heights).toEqual([200, 200, 200, 700]);
  focus.emit(false);
  expect(window.isHidden).toBe(true);
});
