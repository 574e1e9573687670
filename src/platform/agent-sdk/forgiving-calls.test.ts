import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { McpServer } from '@modelcontextprotocol/server';
import { expect, test } from 'vitest';
import * as z from 'zod';
import { temporaryDirectory } from '#test/temporary.ts';
import { startModelServer } from './test/model-server.ts';
import { openSession } from './test/open-session.ts';

test('numbers and lists that a model has put into quotes are understood', async () => {
  const todos = JSON.stringify([{ content: 'Read the offer', status: 'pending' }]);
  const server = await startModelServer([
    {
      calls: [
        { name: 'Read', input: { file_path: 'offer.txt', offset: '2', limit: '1' } },
        { name: 'TodoWrite', input: { todos } },
      ],
    },
    { text: 'Done.' },
  ]);
  const session = await openSession(temporaryDirectory(), server.baseUrl);
  writeFileSync(path.join(session.cwd, 'offer.txt'), 'To Ostwind\n48,200 EUR\nBest wishes\n');
  await session.turn('What does it cost?');
  expect(server.received.at(-1)?.text).toContain('48,200 EUR');
  expect(server.received.at(-1)?.text).not.toContain('does not fit');
});

test('everybody sees the input as the tool gets it', async () => {
  const server = await startModelServer([
    { calls: [{ name: 'Read', input: { path: 'offer.txt', offset: '0' } }] },
    { text: 'Done.' },
  ]);
  const session = await openSession(temporaryDirectory(), server.baseUrl);
  writeFileSync(path.join(session.cwd, 'offer.txt'), '48,200 EUR\n');
  await session.turn('What does it cost?');
  expect(server.received.at(-1)?.text).toContain('48,200 EUR');
  const input = { file_path: 'offer.txt', offset: 0 };
  expect(session.messages).toContainEqual(
    expect.objectContaining({
      type: 'assistant',
      message: expect.objectContaining({ content: [expect.objectContaining({ input })] }),
    }),
  );
});

test('a tool may be called by the last part of its name, and is known to all by the whole', async () => {
  const mcp = new McpServer({ name: 'notes', version: '1' });
  const inputSchema = z.object({ count: z.number() });
  mcp.registerTool('memory_search', { inputSchema }, async ({ count }) => ({
    content: [{ type: 'text', text: `${count + 1} notes` }],
  }));
  mcp.registerTool('memory_read_latest', {}, async () => ({
    content: [{ type: 'text', text: 'The latest note' }],
  }));
  const server = await startModelServer([
    { calls: [{ name: 'memory_search', input: { count: '6' } }] },
    { calls: [{ name: 'memory_serch', input: {} }] },
    { calls: [{ name: 'read_latest', input: {} }] },
    { text: 'Done.' },
  ]);
  const asked: string[] = [];
  const session = await openSession(temporaryDirectory(), server.baseUrl, {
    mcpServers: { notes: { type: 'in-process', server: mcp } },
    canUseTool: async (name) => {
      asked.push(name);
      return { behavior: 'allow' };
    },
  });
  await session.turn('What do you know?');
  expect(server.received.at(-1)?.text).toContain('7 notes');
  expect(server.received.at(-1)?.text).toContain(
    'There is no tool memory_serch. Similar names: mcp__notes__memory_search',
  );
  expect(server.received.at(-1)?.text).toContain('The latest note');
  expect(asked).toEqual(['mcp__notes__memory_search', 'mcp__notes__memory_read_latest']);
});

test('a built-in tool may be called as other programs name it', async () => {
  const server = await startModelServer([
    { calls: [{ name: 'list_dir', input: { path: '.' } }] },
    { calls: [{ name: 'read_file', input: { path: 'offer.txt', start_line: 1, end_line: 9 } }] },
    { calls: [{ name: 'write_file', input: { path: 'offer.txt', content: '47,000 EUR' } }] },
    { calls: [{ name: 'run_command', input: { cmd: 'wc -c offer.txt', cwd: '.' } }] },
    { calls: [{ name: 'search_files', input: { path: '.', regex: '47', file_pattern: '*' } }] },
    { text: 'Done.' },
  ]);
  const session = await openSession(temporaryDirectory(), server.baseUrl);
  writeFileSync(path.join(session.cwd, 'offer.txt'), '48,200 EUR\n');
  await session.turn('Make it cheaper');
  const results = session.messages.flatMap((each) =>
    each.type === 'user' ? [JSON.stringify(each.message.content)] : [],
  );
  const expected = ['offer.txt', '48,200 EUR', 'offer.txt', '10 offer.txt', 'offer.txt'];
  expect(results).toEqual(expected.map((text) => expect.stringContaining(text)));
  expect(results.join()).not.toContain('is_error');
});

test('a model that looks at the same file again and again is told so once', async () => {
  const look = { calls: [{ name: 'Read', input: { file_path: 'offer.txt' } }] };
  const server = await startModelServer([look, look, look, look, { text: 'Done.' }]);
  const session = await openSession(temporaryDirectory(), server.baseUrl);
  writeFileSync(path.join(session.cwd, 'offer.txt'), '48,200 EUR\n');
  await session.turn('What does it cost?');
  const hints = server.received.map(({ text }) => text.split('same call three times').length - 1);
  expect(hints).toEqual([0, 0, 0, 1, 1]);
});

test.each([
  { name: 'Edit', input: { old_string: '48,200', new_string: '47,000' } },
  { name: 'Write', input: { content: '47,000 EUR' } },
])('the user is not asked about an $name that is refused anyway', async ({ name, input }) => {
  const server = await startModelServer([
    { calls: [{ name, input: { file_path: 'offer.txt', ...input } }] },
    { text: 'Sorry.' },
  ]);
  const asked: string[] = [];
  const session = await openSession(temporaryDirectory(), server.baseUrl, {
    canUseTool: async (tool) => {
      asked.push(tool);
      return { behavior: 'allow' };
    },
  });
  writeFileSync(path.join(session.cwd, 'offer.txt'), '48,200 EUR\n');
  await session.turn('Make it cheaper');
  expect(server.received.at(-1)?.text).toContain('Read the file before you change it');
  expect(asked).toEqual([]);
});
