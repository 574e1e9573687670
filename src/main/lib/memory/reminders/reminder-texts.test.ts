import { expect, it } from 'vitest';
import { trimContent } from './byte-limits.ts';
import { renderChanges, renderMemoryEntryDiff } from './change-reminders.ts';

const isBroken = (text: string): boolean => text.includes('\uFFFD');

it('shortens long texts at whole characters and says what is missing', () => {
  const text = trimContent('记忆'.repeat(500), '/a/AGENTS.md', 1000);
  expect(text).toMatch(/^(?:记忆)+记?\n\n\[\.\.\.content truncated \(3000 bytes exceeds 1000 byte/);
  expect(text).toContain('Read the full file at "/a/AGENTS.md"');
  expect(isBroken(text)).toBe(false);
  expect(trimContent('short \n', '/a', 1000)).toBe('short');
});

it('reports changed and deleted files', () => {
  expect(
    renderChanges([
      { name: 'SOUL.md', path: '/a/SOUL.md', type: 'deleted' },
      {
        name: 'USER.md',
        path: '/a/USER.md',
        type: 'modified',
        content: 'Tea',
        entries: { added: ['Tea'], removed: ['Coffee'] },
      },
    ]),
  ).toEqual([
    'Note: /a/SOUL.md was deleted. Adjust your behavior accordingly.',
    expect.stringMatching(
      /USER\.md was modified\..*1 added, 1 removed.*Coffee.*Tea.*target="user"/s,
    ),
  ]);
});

it('never quotes removed entries in a product that was made for a customer', () => {
  const text = renderMemoryEntryDiff('MEMORY.md', 'memory', [], ['Secret plan'], {
    isCustomerProfile: true,
  });
  expect(text).toContain('[REMOVED] (1)');
  expect(text).toContain('NOT a message from the user');
  expect(text).not.toContain('Secret plan');
});
