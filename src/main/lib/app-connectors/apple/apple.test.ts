import { Client, InMemoryTransport } from '@modelcontextprotocol/client';
import { Script } from 'node:vm';
import { afterEach, expect, test } from 'vitest';
import type { RunProgram, RunResult } from '#main/lib/system/run-program.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { createJxaRunner } from './jxa/execute-jxa.ts';
import { AppleCalendarMcpServer } from './servers/apple-calendar-server.ts';
import { AppleContactsMcpServer } from './servers/apple-contacts-server.ts';
import { AppleMailMcpServer } from './servers/apple-mail-server.ts';
import type { AppleMcpServer } from './servers/apple-mcp-server.ts';
import { AppleNotesMcpServer } from './servers/apple-notes-server.ts';
import { AppleRemindersMcpServer } from './servers/apple-reminders-server.ts';
import { createNotes, createReminders } from './test/fake-applications.ts';

const log = createCategoryLogger('AppleTest');
const hostile = 'Tom\'s "plan" \\ \n ${1+1} `x` </b> \u2028 "); throw new Error("injected"); ("';
const done = { exitCode: 0, stdout: '', stderr: '', timedOut: false, truncated: false };
const clients: Client[] = [];

afterEach(() => Promise.all(clients.splice(0).map((client) => client.close())));

/** Runs scripts as `osascript` does, with applications that exist only here. */
function runWith(applications: Record<string, unknown>): RunProgram {
  return async (file, args): Promise<RunResult> => {
    expect([file, ...args.slice(0, 3)]).toEqual(['osascript', '-l', 'JavaScript', '-e']);
    const Application = (name: string) => applications[name];
    try {
      const output: unknown = new Script(args[3]!).runInNewContext({ Application });
      return { ...done, stdout: `${String(output)}\n` };
    } catch (error) {
      return { ...done, exitCode: 1, stderr: (error as Error).message };
    }
  };
}

async function connect(server: AppleMcpServer) {
  const client = new Client({ name: 'test', version: '1' });
  clients.push(client);
  const [ours, theirs] = InMemoryTransport.createLinkedPair();
  await server.connectTransport(theirs);
  await client.connect(ours);
  return async (name: string, input: Record<string, unknown> = {}): Promise<string> => {
    const { content, isError } = await client.callTool({ name, arguments: input });
    const [item] = content;
    const text = item?.type === 'text' ? item.text : '';
    expect(text.startsWith('Error: ')).toBe(isError === true);
    return text;
  };
}

test('writes reminders exactly as they were given, to the right list', async () => {
  const { app, lists } = createReminders({ Reminders: [], Work: [hostile, hostile] });
  const executeJxa = createJxaRunner({ runProgram: runWith({ Reminders: app }), log });
  const call = await connect(new AppleRemindersMcpServer({ executeJxa, log }));

  expect(JSON.parse(await call('create_reminder', { name: hostile, notes: hostile }))).toEqual({
    success: true,
    name: hostile.trim(),
  });
  expect(lists.Reminders).toMatchObject([{ name: hostile.trim(), body: hostile }]);
  await call('create_reminder', { name: 'Pay', dueDate: '2026-03-01', priority: 1 });
  expect(new Date(lists.Reminders![1]!.dueDate as Date).getHours()).toBe(0);
  // In universal time, it would often be another day.
  expect(await call('get_reminder', { name: 'Pay' })).toContain('"dueDate": "2026-03-01T00:00:00"');

  const target = { name: hostile, listName: 'Work' };
  await call('complete_reminder', target);
  expect(lists.Work!.map(({ completed }) => completed)).toEqual([true, false]);
  // The completed one stays in its list. It must not be taken for the other one.
  await call('delete_reminder', target);
  expect(lists.Work).toMatchObject([{ completed: true }]);
  await call('create_reminder', target);
  await call('complete_reminder', target);
  expect(lists.Work!.map(({ completed }) => completed)).toEqual([true, true]);

  expect(await call('create_reminder', { name: 'x', listName: 'None' })).toContain(
    'List not found',
  );
  expect(await call('delete_reminder', { name: 'x"y' })).toContain('Reminder not found: x"y');
  expect(await call('empty_trash')).toBe('Error: Unknown tool: empty_trash');
  expect(await call('create_reminder', { name: 'x', dueDate: '1; quit()' })).toContain('ISO date');
});

test('reads reminder lists anew only after a change', async () => {
  const { app } = createReminders({ Reminders: ['Pay'] });
  let runs = 0;
  const run = runWith({ Reminders: app });
  const runProgram: RunProgram = (...call) => (runs++, run(...call));
  const executeJxa = createJxaRunner({ runProgram, log });
  const call = await connect(new AppleRemindersMcpServer({ executeJxa, log }));
  const read = async () => {
    await call('list_lists');
    return JSON.parse(await call('list_reminders')) as unknown[];
  };
  await read();
  expect([await read(), runs]).toMatchObject([[{ name: 'Pay' }], 2]);
  await call('create_reminder', { name: 'Call' });
  expect([await read(), runs]).toMatchObject([[{ name: 'Pay' }, { name: 'Call' }], 4]);
});

test('forgets what was read while a change was under way', async () => {
  const { app } = createReminders({ Reminders: [] });
  const run = runWith({ Reminders: app });
  let change = (): void => {};
  const mayChange = new Promise<void>((resolve) => (change = resolve));
  const runProgram: RunProgram = async (file, args, options) => {
    if (args[3]!.includes('.push(')) await mayChange;
    return run(file, args, options);
  };
  const executeJxa = createJxaRunner({ runProgram, log });
  const call = await connect(new AppleRemindersMcpServer({ executeJxa, log }));
  const created = call('create_reminder', { name: 'Call' });
  expect(await call('list_reminders')).toBe('[]');
  change();
  await created;
  expect(await call('list_reminders')).toContain('"name": "Call"');
});

test('finds a name that ends with a blank', async () => {
  const { app, lists } = createReminders({ Reminders: ['Milk '] });
  const executeJxa = createJxaRunner({ runProgram: runWith({ Reminders: app }), log });
  const call = await connect(new AppleRemindersMcpServer({ executeJxa, log }));
  const [{ name }] = JSON.parse(await call('list_reminders')) as [{ name: string }];
  await call('complete_reminder', { name });
  expect(lists.Reminders).toMatchObject([{ completed: true }]);
  expect(await call('complete_reminder', { name: ' ' })).toContain('Must not be empty');
});

test('writes notes as HTML into the folder with the id, else with the name', async () => {
  const { app, folders } = createNotes(['f1', 'Notes'], ['f2', 'f3'], ['f3', 'Ideas']);
  const executeJxa = createJxaRunner({ runProgram: runWith({ Notes: app }), log });
  const call = await connect(new AppleNotesMcpServer({ executeJxa, log }));
  const body = '- **one** <script>\n- [x] `two`';
  const result = await call('create_note', { title: 'A & "B"', body });
  expect(result).toBe('{"success":true,"title":"A & \\"B\\""}');
  expect(folders.f1).toEqual([
    '<h1>A &amp; &quot;B&quot;</h1><br><ul><li><b>one</b> &lt;script&gt;</li><li>☑ <tt>two</tt></li></ul>',
  ]);
  await call('create_note', { title: 'By id', folderName: 'f3' });
  await call('create_note', { title: 'By name', folderName: 'Ideas' });
  expect(folders.f3).toEqual(['<h1>By id</h1>', '<h1>By name</h1>']);
  const missing = await call('create_note', { title: 'x', folderName: 'None' });
  expect(missing).toContain('Folder not found: None');
});

test('every tool makes a valid script, whatever its arguments hold', async () => {
  const date = '2026-03-01T10:00';
  const address = 'tom@example.com';
  const texts = Object.fromEntries(
    ['calendarName', 'eventTitle', 'title', 'location', 'notes', 'query', 'name', 'firstName']
      .concat('lastName', 'organization', 'jobTitle', 'phone', 'mailboxName', 'accountName')
      .concat('subject', 'sender', 'body', 'noteName', 'folderName', 'listName')
      .map((name) => [name, hostile]),
  );
  const values = { ...texts, startDate: date, endDate: date, eventDate: date, dueDate: date };
  const all: Record<string, unknown> = { ...values, email: address, to: [address], cc: [address] };
  const scripts: string[] = [];
  const runProgram: RunProgram = async (_file, args) => {
    scripts.push(args[3]!);
    return { ...done, stdout: '[]' };
  };
  const deps = { executeJxa: createJxaRunner({ runProgram, log }), log };
  const servers = [
    new AppleCalendarMcpServer(deps),
    new AppleContactsMcpServer(deps),
    new AppleMailMcpServer(deps),
    new AppleNotesMcpServer(deps),
    new AppleRemindersMcpServer(deps),
  ];
  for (const server of servers) {
    for (const { name, inputSchema } of server.listTools()) {
      const names = Object.keys(inputSchema.properties ?? {}).filter((key) => key in all);
      const required = names.filter((key) => inputSchema.required?.includes(key));
      for (const given of [names, required]) {
        await server.callTool(name, Object.fromEntries(given.map((key) => [key, all[key]])));
      }
    }
  }
  expect(scripts.length).toBeGreaterThanOrEqual(26);
  for (const script of scripts) expect(() => new Script(script)).not.toThrow();
});

test.for([
  [{ exitCode: 1, stderr: 'Not authorized to send Apple events to Mail. (-1743)' }, 'Automation'],
  [{ exitCode: null, timedOut: true, stderr: 'execution error (-1743)' }, 'Automation'],
  [{ exitCode: null, timedOut: true }, 'Script timed out after 5ms'],
  [{ exitCode: 1, stderr: 'Error: boom' }, 'Error: boom'],
  [{ exitCode: 3 }, 'osascript exited with code 3'],
  [{ truncated: true }, 'Script output exceeds 10 MiB'],
] as const)('reports %o as "%s"', async ([result, message]) => {
  const executeJxa = createJxaRunner({ runProgram: async () => ({ ...done, ...result }), log });
  await expect(executeJxa('1', { appName: 'Mail', timeoutMs: 5 })).rejects.toThrow(message);
});
