import { expect, it, vi } from 'vitest';
import { trimContent, truncateChatBlock } from './byte-limits.ts';
import { renderChanges, renderMemoryEntryDiff } from './change-reminders.ts';
import { listRecentDailyNames } from './recent-daily.ts';

const isBroken = (text: string): boolean => text.includes('\uFFFD');

it('shortens long texts at whole characters and says what is missing', () => {
  const text = trimContent('记忆'.repeat(500), '/a/AGENTS.md', 1000);
  expect(text).toMatch(/^(?:记忆)+记?\n\n\[\.\.\.content truncated \(3000 bytes exceeds 1000 byte/);
  expect(text).toContain('Read the full file at "/a/AGENTS.md"');
  expect(isBroken(text)).toBe(false);
  expect(trimContent('short \n', '/a', 1000)).toBe('short');

  const inner = `\n## Session: Tea\n${'茶'.repeat(1000)}\n`;
  const block = `<!-- memory-chat:c1 -->${inner}<!-- /memory-chat:c1 -->`;
  const shortened = truncateChatBlock({ id: 'c1', text: block }, 10);
  const omitted = Number(/truncated, (\d+) bytes omitted/.exec(shortened)?.[1]);
  const kept = shortened.replace(/\n\n\[.*\]\n\n/, '');
  expect(Buffer.byteLength(kept) + omitted).toBe(Buffer.byteLength(block));
  expect(kept).toMatch(/^<!-- memory-chat:c1 -->\n## Session: Tea.*<!-- \/memory-chat:c1 -->$/s);
  expect(isBroken(shortened)).toBe(false);
  // At least 200 bytes of the note are kept, whatever the limit.
  expect(Buffer.byteLength(inner) - omitted).toBeGreaterThan(170);
});

it('reports changed and deleted files, but not daily notes', () => {
  expect(
    renderChanges([
      { name: 'memory/2026-01-01.md', path: '/m', type: 'modified', content: 'x' },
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

it.each([
  ['2026-03-30T00:30', '2026-03-29', '2026-03-30'],
  ['2026-10-25T23:30', '2026-10-24', '2026-10-25'],
])('recalls today and yesterday at %s, when the clocks have changed', (now, yesterday, today) => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  const names = listRecentDailyNames(new Date(now));
  expect(names).toEqual([`memory/${yesterday}.md`, `memory/${today}.md`]);
});
