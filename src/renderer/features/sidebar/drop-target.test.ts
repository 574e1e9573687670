import { expect, it } from 'vitest';
import type { SidebarLayout } from '#shared/sidebar/sidebar-records.ts';
import { findDropTarget, findStep, type MovableRow } from './drop-target.ts';
import { buildSidebarRows } from './sidebar-rows.ts';
import { testContent, testProject, testTask } from './test-content.ts';

const tasks = [
  testTask('recent', 1),
  testTask('older', 2),
  testTask('pinned'),
  testTask('bill', 1, { localProjectId: 'taxes' }),
  testTask('older bill', 2, { localProjectId: 'taxes' }),
];
const projects = [testProject('taxes'), testProject('house')];

function sidebar(recent: SidebarLayout['sort']['recent'] = 'recency') {
  const sort = { pinned: 'recency', projects: 'recency', recent } as const;
  const content = testContent(tasks, projects, { sort, pinnedTaskIds: ['pinned'] });
  const view = { closedKeys: [], unfoldedIds: [], now: new Date(2026, 4, 20) };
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
  const { rowOf, layout } = sidebar();
  const target = findDropTarget(rowOf(dragged) as MovableRow, rowOf(over), 'after', layout);
  expect(target?.move).toMatchObject(move);
});

it.each([
  ['recent', 'older'],
  ['bill', 'taxes'],
  ['house', 'recent'],
])(
  'offers nothing for %s on %s: it is there already, or can have no place there',
  (dragged, over) => {
    const { rowOf, layout } = sidebar();
    expect(
      findDropTarget(rowOf(dragged) as MovableRow, rowOf(over), 'after', layout),
    ).toBeUndefined();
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
