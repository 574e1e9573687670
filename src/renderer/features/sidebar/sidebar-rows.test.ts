import { expect, it } from 'vitest';
import { toBackgroundTask } from '#renderer/platform/cloud-tasks/background-task.ts';
import { buildSidebarRows } from './sidebar-rows.ts';
import { testContent, testProject, testTask } from './test-content.ts';

const view = { closedKeys: [], unfoldedIds: [], now: new Date(2026, 4, 20) };

it('puts each task where it belongs', () => {
  const inTaxes = Array.from({ length: 8 }, (_, index) =>
    testTask(`bill ${index}`, index, { localProjectId: 'taxes' }),
  );
  const tasks = [
    ...inTaxes,
    testTask('today', 1),
    testTask('pinned', 5, { localProjectId: 'taxes' }),
    testTask('late yesterday', 13),
    testTask('last week', 24 * 6),
    testTask('in April', 24 * 32),
    testTask('of a project that is gone', 24 * 33, { localProjectId: 'gone' }),
  ];
  const projects = [testProject('taxes'), testProject('house')];
  const content = testContent(tasks, projects, { pinnedTaskIds: ['pinned', 'deleted'] });
  const keysOf = (changes = {}) =>
    buildSidebarRows(content, { ...view, ...changes }).map(({ key }) => key);

  expect(keysOf()).toEqual([
    'section:pinned',
    'pinned',
    'section:projects',
    'house',
    'taxes',
    'bill 0',
    'bill 1',
    'bill 2',
    'bill 3',
    'bill 4',
    'rest:taxes',
    'section:recent',
    'today',
    'day:yesterday:',
    'late yesterday',
    'day:lastWeek:',
    'last week',
    `day:month:${+new Date(2026, 3)}`,
    'in April',
    'of a project that is gone',
  ]);
  expect(keysOf({ unfoldedIds: ['taxes'] })).toContain('bill 7');
  expect(keysOf({ closedKeys: ['taxes', 'section:recent'] })).toEqual([
    'section:pinned',
    'pinned',
    'section:projects',
    'house',
    'taxes',
    'section:recent',
  ]);
});

it('sorts the entries of other computers among those of this one', () => {
  const computer = { deviceId: 'desk', name: 'Desk', isOnline: true };
  const time = new Date(2026, 4, 1);
  const there = (id: string, more: object = {}) =>
    toBackgroundTask({
      ref: { id },
      title: id,
      status: 'idle',
      isPinned: false,
      unreadCount: 0,
      createdAt: time.toISOString(),
      computer,
      ...more,
    });
  const remoteProjects = [{ ...testProject('prj_house'), computer, isPinned: false }];
  const backgroundTasks = [
    there('letter'),
    there('roof', { projectId: 'prj_house' }),
    there('garden', { projectId: 'prj_house', isPinned: true }),
  ];
  const content = testContent([testTask('old', 99), testTask('new', 1)], [testProject('taxes')]);
  const { layout } = content;
  const sort = { ...layout.sort, projects: 'manual' as const, recent: 'manual' as const };
  const orders = {
    ...layout.orders,
    recent: ['old', 'letter', 'new'],
    projects: ['prj_house', 'taxes'],
  };
  const arranged = { ...content, layout: { ...layout, sort, orders } };
  const rows = buildSidebarRows(arranged, { ...view, backgroundTasks, remoteProjects });
  expect(rows.map(({ key }) => key)).toEqual([
    'section:pinned',
    'garden',
    'section:projects',
    'prj_house',
    'roof',
    'taxes',
    'section:recent',
    'old',
    'letter',
    'new',
  ]);
});

it('lists the conversations of chat apps with the tasks that they have started', () => {
  const chat = (id: string, more: object = {}) => ({
    chatId: id,
    name: id,
    boundTo: null,
    task: testTask(id),
    startedTasks: [],
    ...more,
  });
  const imChats = new Map([
    ['slack', [chat('Ann', { startedTasks: [testTask('Report')] })]],
    ['weixin', Array.from({ length: 7 }, (_, index) => chat(`friend ${index}`))],
  ]);
  const keysOf = (changes = {}) =>
    buildSidebarRows(testContent([]), { ...view, imChats, requestCount: 2, ...changes })
      .map(({ key }) => key)
      .filter((key) => key !== 'section:projects');

  expect(keysOf().slice(0, -2)).toEqual([
    'section:channels',
    'requests',
    'channel:slack',
    'Ann',
    'Report',
    'channel:weixin',
    ...[0, 1, 2, 3, 4].map((index) => `friend ${index}`),
    'rest:channel:weixin',
  ]);
  const closedKeys = ['section:channels'];
  expect(keysOf({ closedKeys }).slice(0, 3)).toEqual([
    'section:channels',
    'requests',
    'section:recent',
  ]);
  expect(keysOf({ imChats: new Map(), requestCount: 0 })).not.toContain('section:channels');
});

it('lists the conversations of applications, which can be collapsed and pinned', () => {
  const tasks = Array.from({ length: 7 }, (_, index) => testTask(`draft ${index}`, index));
  const app = { appId: 'notes', name: 'Notes', available: true, application: null, tasks };
  const keysOf = (closedKeys: readonly string[], pinnedTaskIds: string[] = []) =>
    buildSidebarRows(testContent([], [], { pinnedTaskIds }), {
      ...view,
      closedKeys,
      appTasks: [app],
    })
      .map(({ key }) => key)
      .slice(1, -2);
  const shown = ['section:apps', 'app:notes', ...tasks.slice(0, 5).map(({ id }) => id)];
  expect(keysOf([])).toEqual([...shown, 'rest:app:notes']);
  expect(keysOf(['app:notes'])).toEqual(shown.slice(0, 2));
  expect(keysOf(['section:apps'])).toEqual(shown.slice(0, 1));
  expect(keysOf(['app:notes'], ['draft 6', 'gone'])).toEqual([
    'draft 6',
    'section:projects',
    'section:apps',
    'app:notes',
  ]);
});

it('lists tasks in the background among the others, and the runs of a schedule together', () => {
  const inBackground = (id: string, hour: number, more: object = {}) =>
    toBackgroundTask({
      ref: { id },
      title: id,
      status: 'running',
      isPinned: false,
      unreadCount: 0,
      createdAt: new Date(2026, 4, 20, hour).toISOString(),
      ...more,
    });
  const daily = { title: 'Daily', schedulerTaskId: 'daily' };
  const backgroundTasks = [
    inBackground('report', 11, { status: 'action_required', unreadCount: 1 }),
    inBackground('kept', 3, { isPinned: true }),
    inBackground('first run', 7, daily),
    inBackground('second run', 8, daily),
  ];
  const content = testContent([testTask('letter', 2)]);
  const rows = buildSidebarRows(content, { ...view, backgroundTasks });
  expect(rows.map(({ type, key }) => `${type} ${key}`)).toEqual([
    'section section:pinned',
    'background background:kept',
    'section section:projects',
    'section section:recent',
    'background background:report',
    'task letter',
    'group background-schedule:daily',
    'background background:second run',
    'background background:first run',
  ]);
  expect(rows[4]).toMatchObject({ task: { state: 'waiting', isUnread: true } });
});
