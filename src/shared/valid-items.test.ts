import { expect, test } from 'vitest';
import { pageOf, spaceSchema } from './spaces/records.ts';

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
