import { expect, it } from 'vitest';
import { buildRemoteTaskRows } from './cloud-rows.ts';

const scope = { runtimeId: 'r', generation: 3 };
const at = (hour: number) => `2026-05-20T${String(hour).padStart(2, '0')}:00:00Z`;
const row = (id: string, hour?: number, more: object = {}) => ({
  scope,
  task: {
    ref: { id },
    title: id,
    status: 'idle' as const,
    isPinned: false,
    unreadCount: 0,
    createdAt: at(0),
    updatedAt: hour === undefined ? undefined : at(hour),
    ...more,
  },
});
const onLaptop = (source: ReturnType<typeof row>) => ({
  deviceId: 'laptop',
  name: 'Laptop',
  row: source,
});

it('finds tasks by their titles and lists the newest run of each schedule', () => {
  const daily = { schedulerTaskId: 'x' };
  const cloud = [
    row('Undated'),
    row('Run 1', 8, daily),
    row('Run 2', 9, daily),
    row('On mail', 7, { automationId: 'x' }),
    row('Übersicht', 10),
  ];
  const remote = [onLaptop(row('Run 3', 6, daily)), onLaptop(row('Übersicht', 10))];
  const namesOf = (query: string) =>
    buildRemoteTaskRows(remote, query, cloud).map(({ chatName }) => chatName);
  expect(namesOf('  ')).toEqual(['Übersicht', 'Übersicht', 'Run 2', 'On mail', 'Run 3', 'Undated']);
  expect(namesOf(' übersicht')).toHaveLength(2);
  expect(namesOf('nothing')).toEqual([]);
  expect(buildRemoteTaskRows(remote, 'Übersicht', cloud).map(({ chatId }) => chatId)).toEqual([
    '["cloud","r",3,null,"Übersicht"]',
    '["remote","r",3,"laptop","Übersicht"]',
  ]);
});
