import { expect, it } from 'vitest';
import {
  type DropPosition,
  materializeSidebarTaskOrder,
  moveSidebarTaskOrder,
  type SectionItem,
  type TaskSortMode,
} from './task-order.ts';

/** The items are in order of activity, the most recently used first. */
const items: SectionItem[] = ['a', 'b', 'c', 'd', 'e'].map((id, index) => ({
  id,
  name: id === 'e' ? null : `Task ${10 - index}`,
  createdAt: new Date(index === 2 ? 9000 : 0),
  activityAt: new Date(5000 - index * 1000),
}));

it.each<[TaskSortMode, string]>([
  ['recency', 'abcde'],
  ['created', 'cabde'],
  ['name', 'edcba'],
  ['manual', 'dabce'],
])('sorts by %s', (mode, expected) => {
  const shown = materializeSidebarTaskOrder(items.toReversed(), mode, ['gone', 'd', 'a', 'd']);
  expect(shown.map(({ id }) => id).join('')).toBe(expected);
});

interface Move {
  order?: string;
  task: string;
  target: DropPosition;
  shown: string;
  stored: string;
}

it.each<Move>([
  { task: 'c', target: { edge: 'start' }, shown: 'cabde', stored: 'cab' },
  { task: 'a', target: { edge: 'after', anchorId: 'c' }, shown: 'bcade', stored: 'bca' },
  { task: 'b', target: { edge: 'end' }, shown: 'acdeb', stored: 'acdeb' },
  // X and Y are not shown at the moment.
  { order: 'XdYa', task: 'a', target: { edge: 'start' }, shown: 'adbce', stored: 'XaYd' },
  { order: 'dX', task: 'b', target: { edge: 'start' }, shown: 'bdace', stored: 'bXda' },
  // Nothing moves, so nothing is stored.
  { order: 'X', task: 'b', target: { edge: 'after', anchorId: 'a' }, shown: 'abcde', stored: 'X' },
  {
    order: 'd',
    task: 'b',
    target: { edge: 'after', anchorId: 'gone' },
    shown: 'dabce',
    stored: 'd',
  },
  { order: 'd', task: 'gone', target: { edge: 'start' }, shown: 'dabce', stored: 'd' },
])('moves $task from $order to $shown', ({ order = '', task, target, ...expected }) => {
  const { changed, orderedTaskIds, persistedOrder } = moveSidebarTaskOrder({
    items,
    mode: 'manual',
    persistedOrder: order.split(''),
    taskId: task,
    target,
  });
  expect({ shown: orderedTaskIds.join(''), stored: persistedOrder.join('') }).toEqual(expected);
  expect(changed).toBe(expected.stored !== order);
});

it('stores the order down to an unmoved task when forced to', () => {
  const target = { edge: 'after', anchorId: 'a' } as const;
  const move = { items, mode: 'manual', persistedOrder: [], taskId: 'b', target } as const;
  expect(moveSidebarTaskOrder({ ...move, forcePersist: true })).toMatchObject({
    changed: true,
    persistedOrder: ['a', 'b'],
  });
});
