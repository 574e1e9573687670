import { expect, it } from 'vitest';
import type { SidebarLayout } from '#shared/sidebar/sidebar-records.ts';
import { findDropTarget, findStep, type MovableRow } from './drop-target.ts';
import { toBackgroundTask } from '#renderer/platform/cloud-tasks/background-task.ts';
import { buildSidebarRows, type SidebarView } from './sidebar-rows.ts';
import { testContent, testProject, testTask } from './test-content.ts';

const tasks = [
  testTask('recent', 1),
  testTask('older', 2),
  testTask('pinned'),
  testTask('bill', 1, { localProjectId: 'taxes' }),
  testTask('older bill', 2, { localProjectId: 'taxes' }),
];
const projects = [testProject('taxes'), testProject('house')];
const computer = { deviceId: 'desk', name: 'Desk', isOnline: true };

function sidebar(
  recent: SidebarLayout['sort']['recent'] = 'recency',
  elsewhere?: Pick<SidebarView, 'backgroundTasks' | 'remoteProjects'>,
) {
  const sort = { pinned: 'recency', projects: 'recency', recent } as const;
  const content = testContent(tasks, projects, { sort, pinnedTaskIds: ['pinned'] });
  const view = { closedKeys: [], unfoldedIds: [], now: new Date(2026, 4, 20), ...elsewhere };
  const rows = buildSidebarRows(content, view);
  return { rows, rowOf: (key: string) => rows.find((row) => row.key === key)!, ...content };
}

it.each([
  ['recent', 'taxes', { container: { type: 'project', projectId: 'taxes' } }],
  ['recent', 'older bill', { position: { edge: 'after', anchorId: 'older bill' } }],
  ['recent', 'pinned', { position: { edge: 'after', anchorId: 'task:pinned' } }],
  ['bill', 'section:pinned', { container: { type: 'pinned' } }],
  ['bill', 'older', { container: { type: 'recent' }, position: undefined }],
  ['pinned', 'section:recent', { container: { type: 'recent' } }],
  ['house', 'taxes', { section: 'projects', position: { edge: 'after', anchorId: 'taxes' } }],
  ['house', 'section:pinned', { section: 'pinned' }],
])('dropping %s on %s does what it looks like', (dragged, over, move) => {
  const { rowOf, ...arrangement } = sidebar();
  const target = findDropTarget(rowOf(dragged) as MovableRow, rowOf(over), 'after', arrangement);
  expect(target?.move).toMatchObject(move);
});

it.each([
  ['recent', 'older'],
  ['bill', 'taxes'],
  ['house', 'recent'],
])(
  'offers nothing for %s on %s: it is there already, or can have no place there',
  (dragged, over) => {
    const { rowOf, ...arrangement } = sidebar();
    const target = findDropTarget(rowOf(dragged) as MovableRow, rowOf(over), 'after', arrangement);
    expect(target).toBeUndefined();
  },
);

it('moves one place up or down only where there is an order by hand', () => {
  const step = (key: string, mode: 'recency' | 'manual') => {
    const { rows, rowOf, layout } = sidebar(mode);
    return findStep(rows, rowOf(key) as MovableRow, 1, layout)?.move;
  };
  expect(step('recent', 'recency')).toBeUndefined();
  const afterOlder = { position: { edge: 'after', anchorId: 'older' } };
  expect(step('recent', 'manual')).toMatchObject(afterOlder);
  expect(step('older', 'manual')).toBeUndefined();
  expect(step('bill', 'recency')).toMatchObject({
    position: { edge: 'after', anchorId: 'older bill' },
  });
});

it('reorders a list together with the entries of other computers', () => {
  const { createdAt } = testTask('', 1.5);
  const status = { status: 'idle', isPinned: false, unreadCount: 0 } as const;
  const task = { ref: { id: 'remote' }, title: 'Remote', createdAt: createdAt.toISOString() };
  const backgroundTasks = [toBackgroundTask({ ...task, ...status, computer })];
  const remoteProjects = [{ ...testProject('garden'), computer, isPinned: false }];
  const { rowOf, ...arrangement } = sidebar('manual', { backgroundTasks, remoteProjects });
  const drop = (dragged: string, over: string) =>
    findDropTarget(rowOf(dragged) as MovableRow, rowOf(over), 'after', arrangement)?.move;
  expect(drop('recent', 'remote')).toEqual({
    type: 'entry',
    list: { type: 'recent' },
    entryId: 'recent',
    shownIds: ['recent', 'remote', 'older'],
    position: { edge: 'after', anchorId: 'remote' },
  });
  expect(drop('garden', 'taxes')).toMatchObject({ list: { type: 'projects' }, entryId: 'garden' });
  expect([drop('remote', 'taxes'), drop('remote', 'pinned')]).toEqual([undefined, undefined]);
  const step = findStep(arrangement.rows, rowOf('remote') as MovableRow, 1, arrangement.layout);
  expect(step?.move).toMatchObject({ position: { edge: 'after', anchorId: 'older' } });
});
