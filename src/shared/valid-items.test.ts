import { expect, test } from 'vitest';
import { pageOf, readPages, spaceSchema } from './spaces/records.ts';

test('an entry that a server gets wrong does not hide the others', () => {
  const space = {
    id: 'a',
    name: 'Team',
    description: '',
    kind: 'team',
    owner_id: 'o',
    conversation_id: 'c',
    has_icon: false,
    member_count: 1,
    role: 'owner',
    created_at: '',
    updated_at: '',
  };
  const items = [{ ...space, role: 'guest' }, null, space];
  expect(pageOf(spaceSchema).parse({ items, next_cursor: null }).items).toEqual([space]);
  expect(() => pageOf(spaceSchema).parse({ items: {}, next_cursor: null })).toThrow('items');
});

test('a list whose service repeats a cursor ends', async () => {
  const queries: string[] = [];
  const items = await readPages(async (query) => {
    queries.push(query);
    return { items: [queries.length], next_cursor: 'a&b' };
  });
  expect([queries, items]).toEqual([
    ['', 'cursor=a%26b'],
    [1, 2],
  ]);
});
