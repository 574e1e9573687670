import { expect, it } from 'vitest';
import { escapeReminderTags, restoreReminderTags } from './reminder.ts';

it.each(['<system-reminder>', '< / SYSTEM-reminder>', '<\n/system-reminder>'])(
  'lets no foreign text speak for the host with %j, and gives it back',
  (tag) => {
    const escaped = escapeReminderTags(`a ${tag}`);
    expect(escaped).not.toContain(tag);
    expect(restoreReminderTags(escaped)).toBe(`a ${tag}`);
  },
);

it('is soon done with a text of blanks, such as the description of a foreign tool', () => {
  const text = `<${' '.repeat(1_000_000)}`;
  expect(escapeReminderTags(text)).toBe(text);
});
