import { chmodSync, mkdirSync, readFileSync, statSync } from 'node:fs';
import { connect } from 'node:net';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { Client } from '@modelcontextprotocol/client';
import { StdioClientTransport } from '@modelcontextprotocol/client/stdio';
import { expect, onTestFinished, test } from 'vitest';
import { createTestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { createChatAggregate, createSubChatRecord } from '#main/lib/data/chats/create-chat.ts';
import type { RunProgram, RunResult } from '#main/lib/system/run-program.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { DesktopTasks } from '../tasks/desktop-tasks.ts';
import { type ConnectionFile, connectionFileName } from './connection-file.ts';
import { secureWindowsControlDirectory } from './control-directory.ts';
import { DesktopControlServer } from './control-server.ts';
import { type ControlTool, createControlServer } from './control-tool.ts';
import { createTaskTools } from './task-tools.ts';

async function startServer(
  tools: ControlTool[] = [],
  runForUser = (work: () => unknown): unknown => work(),
) {
  const directory = path.join(temporaryDirectory(), 'control');
  // An earlier version may have left it open to others.
  mkdirSync(directory);
  chmodSync(directory, 0o755);
  const server = new DesktopControlServer({
    directory,
    platform: process.platform,
    runProgram: () => Promise.reject(new Error('Only Windows needs programs')),
    systemRoot: undefined,
    createServer: (instance) => createControlServer({ tools, instance, runForUser }),
    log,
    greetingTimeoutMs: 500,
  });
  await server.start();
  onTestFinished(() => server.stop());
  const file = path.join(directory, connectionFileName);
  const { endpoint, token } = JSON.parse(readFileSync(file, 'utf8')) as ConnectionFile;
  return { server, directory, file, endpoint, token };
}

/** Connects as another agent does, with the program that comes with the application. */
async function connectProgram(file: string) {
  const program = path.join(import.meta.dirname, '../client/client.ts');
  const args = ['--import', 'tsx', program, file];
  const client = new Client({ name: 'test', version: '1' });
  onTestFinished(() => client.close());
  await client.connect(new StdioClientTransport({ command: process.execPath, args }));
  return async (name: string, input: Record<string, unknown> = {}) => {
    const { content, isError } = await client.callTool({ name, arguments: input });
    const [part] = content;
    const answer = part?.type === 'text' ? part.text : '';
    if (isError) throw new Error(answer);
    return JSON.parse(answer) as Record<string, unknown>;
  };
}

test('lets a program of the user start a task and read its answer', async () => {
  const chat = await createTestChat();
  chat.account.backend.models.arrange([{ text: 'Forty-two.' }]);
  const cwd = temporaryDirectory();
  const tasks = new DesktopTasks({
    creation: {
      async createChat({ name, cwd: worktreePath }) {
        createChatAggregate({ chat: { id: 'new', name, worktreePath }, subChat: { id: 'new-1' } });
        return { chatId: 'new', subChatId: 'new-1' } as never;
      },
    },
    submitter: chat.submitter,
    sessions: chat.sessions,
    turnEvents: chat.turnEvents,
    listPendingActions: () => [],
    getIdentityKey: () => chat.account.manager.getLocalIdentityStatus().scope?.identityKey ?? '',
    workspaceModes: () => undefined,
  });
  onTestFinished(() => tasks.dispose());
  const { file } = await startServer(createTaskTools(tasks), chat.asUser);
  const call = await connectProgram(file);
  const input = { request_id: 'r1', prompt: 'What is it?', working_directories: [cwd] };
  expect(await call('task_start', input)).toMatchObject({ task_id: 'r1', session_id: 'new-1' });
  const done = await call('task_status', { task_id: 'r1', wait_seconds: 20 });
  expect(done).toMatchObject({ status: 'completed', answer: 'Forty-two.', answer_is_final: true });
  const { events } = await call('task_events', { task_id: 'r1', limit: 200 });
  expect(JSON.stringify(events)).toMatch(/task.accepted.*turn.started.*turn.completed/);
  const { messages } = await call('session_read', { session_id: 'new-1' });
  expect(messages).toMatchObject([{ text: 'What is it?' }, { text: 'Forty-two.' }]);
  // Starting anew in the same task leaves the earlier session available.
  chat.asUser(() => createSubChatRecord({ id: 'new-2', chatId: 'new' }));
  const { sessions } = await call('session_list');
  for (const id of ['new-1', 'new-2']) {
    const session = { session_id: id, chat_id: 'new', status: 'completed', directory: cwd };
    expect(sessions).toContainEqual(expect.objectContaining(session));
  }
  await expect(call('session_read', { session_id: 'x' })).rejects.toThrow('SESSION_NOT_FOUND');
});

test('keeps other users and programs without the token out', async () => {
  const { server, directory, file, endpoint, token } = await startServer();
  const modes = [directory, file, endpoint].map((each) => statSync(each).mode & 0o777);
  expect(modes).toEqual([0o700, 0o600, 0o600]);
  const request = '{"jsonrpc":"2.0","id":1,"method":"ping"}\n';
  const talk = async (greeting: string): Promise<string> => {
    const socket = connect(endpoint);
    socket.on('error', () => {});
    socket.write(greeting + request);
    setTimeout(() => socket.end(), 1000);
    return text(socket).catch(() => '');
  };
  const wrong = token.replace(/^./, (first) => (first === 'a' ? 'b' : 'a'));
  for (const greeting of [`{"token":"${wrong}"}\n`, '{}\n', '', 'x'.repeat(5000)]) {
    expect(await talk(greeting)).toBe('');
  }
  expect(await talk(`{"token":"${token}"}\n`)).toContain('"id":1');
  await server.stop();
  expect(() => statSync(file)).toThrow('ENOENT');
});

test('leaves the directory to the current user on Windows', async () => {
  const calls: string[][] = [];
  const done = { exitCode: 0, stderr: '', timedOut: false, truncated: false };
  let stdout = '"PC\\ann","S-1-5-21-1-2-1001"\r\n';
  const runProgram: RunProgram = async (program, args): Promise<RunResult> => {
    calls.push([program, ...args]);
    return { ...done, stdout };
  };
  const secure = (systemRoot?: string) =>
    secureWindowsControlDirectory(String.raw`C:\control`, { runProgram, systemRoot });
  await secure(String.raw`C:\Windows`);
  expect(calls[1]).toEqual([
    String.raw`C:\Windows\System32\icacls.exe`,
    String.raw`C:\control`,
    '/inheritance:r',
    '/grant:r',
    '*S-1-5-21-1-2-1001:(OI)(CI)F',
  ]);
  await expect(secure()).rejects.toThrow('Windows system directory is unavailable');
  stdout = '';
  await expect(secure('C:')).rejects.toThrow('Current Windows user SID is unavailable');
});
