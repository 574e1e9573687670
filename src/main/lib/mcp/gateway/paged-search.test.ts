import { expect, test } from 'vitest';
import { searchPage } from './paged-search.ts';
import type { CatalogEntry } from './tool-catalog.ts';

const entries = Array.from({ length: 7 }, (_, index) => ({
  adaptorToolName: `mail__send_${index}`,
  upstreamName: 'mail',
  tool: { name: `send_${index}`, description: 'Delivers a letter' },
})) as CatalogEntry[];
const servers = [
  { name: 'calendar', status: 'failed', tools: [] },
  { name: 'team-calendar', status: 'authenticating', tools: [] },
  { name: 'wiki', status: 'needs-auth', tools: [] },
] as const;
const search = (input: Record<string, unknown>) => searchPage(input, { entries, servers });

test('pages through the matches with a cursor that cannot be forged', () => {
  const { tools, nextCursor: cursor } = search({ query: 'letter' });
  expect(tools).toHaveLength(5);
  const last = search({ query: 'letter', cursor });
  expect(last.tools.map(({ toolName }) => toolName)).toEqual(['mail__send_5', 'mail__send_6']);
  expect(last.nextCursor).toBeUndefined();
  for (const forged of [`${cursor}.x`, `A${cursor}`, cursor!.slice(0, -1)]) {
    expect(() => search({ query: 'letter', cursor: forged })).toThrow('INVALID_CURSOR');
  }
  expect(() => search({ query: ' ' })).toThrow('INVALID_QUERY');
  expect(() => search({ query: 'letter', limit: 11 })).toThrow('INVALID_LIMIT');
});

const officeTools = Object.entries({
  browser_close: 'Close the browser and all open tabs.',
  browser_resize: 'Resize the browser window.',
  move_file: 'Move or rename files and directories.',
  convert_time: 'Convert a time between time zones.',
  contact_remove: 'Removes a contact.',
  mail_send: 'Sends an e-mail.',
  mail_delete: 'Deletes an e-mail.',
  kalender: 'Trägt einen Termin ein. 创建日程',
}).map(([name, description]) => ({
  adaptorToolName: name,
  upstreamName: 'tools',
  tool: { name, description },
})) as CatalogEntry[];

test.each([
  ['rename a file', ['move_file']],
  ['delete a contact', ['contact_remove', 'mail_delete']],
  ['send an email to Ann', ['mail_send']],
  ['bitte einen Termin für mich', ['kalender']],
  ['请帮我创建一个日程', ['kalender']],
  ['convert currency', []],
  ['open a website', []],
])('"%s" finds %j', (query, names) => {
  const { tools } = searchPage({ query }, { entries: officeTools, servers });
  expect(tools.map(({ toolName }) => toolName)).toEqual(names);
});

test('a wish that only a failed connector could grant finds no other tool', () => {
  const meetings = {
    name: 'calendar',
    displayName: 'Meetings',
    status: 'failed',
    tools: [],
  } as const;
  const catalog = { entries: officeTools, servers: [meetings] };
  const answer = searchPage({ query: 'book a meeting' }, catalog);
  expect(answer).toEqual({ status: 'unavailable', tools: [] });
});

test('a market decides how much of its tools’ descriptions is shown', () => {
  const getToolDescriptionMaxChars = (name: string) => (name === 'mail' ? 8 : undefined);
  const catalog = { entries, servers, getToolDescriptionMaxChars };
  expect(searchPage({ query: 'letter' }, catalog).tools[0]?.description).toBe('Delivers');
});

test.each([
  ['calendar', 'not_ready'],
  ['wiki', 'unavailable'],
  ['weather', 'no_match'],
])('says why "%s" finds nothing', (query, status) => expect(search({ query }).status).toBe(status));
