import { generateKeyPairSync, sign } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import type { ProcessRole } from '#main/lib/system/platform/task-process-roles.ts';
import { runProgram, type RunProgram } from '#main/lib/system/run-program.ts';
import type { ShellWindow, WindowOptions } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { activeChildRoles } from './child-roles.ts';
import { sanitize, splitCommand } from './command-line.ts';
import { ProcessRows } from './process-rows.ts';
import {
  buildProcessSubtree,
  ENUMERATE_RETRY,
  enumerateWindows,
  parseWindowsRows,
} from './process-tree.ts';
import { getSelfHealLogCandidates, openDebugProjectDataDir } from './self-diagnosis.ts';
import { TaskManagerWindow } from './task-manager-window.ts';
import {
  collectTaskPage,
  type DiagnosedPage,
  MAX_URL_LENGTH,
  openTaskPageDevTools,
  taskFrameId,
  workspacePageRoots,
} from './task-pages.ts';
import {
  parsePosixTaskProcessTable,
  parseWindowsTaskProcessTable,
  readWindowsTaskAncestors,
} from './task-table.ts';
import {
  checkTaskManagerToken,
  getTaskManagerPublicKey,
  TASK_MANAGER_TOKEN_CONTEXT,
  TASK_MANAGER_TOKEN_PREFIX,
} from './token.ts';
import { parseCimDate } from './windows-values.ts';

const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
const hourMs = 3_600_000;
const now = 495_000 * hourMs + 59 * 60_000;

function issue(hour: number | string): string {
  const message = Buffer.from(`${TASK_MANAGER_TOKEN_CONTEXT}${hour}`);
  const signature = sign('sha256', message, { key: privateKey, dsaEncoding: 'ieee-p1363' });
  return `${TASK_MANAGER_TOKEN_PREFIX}.${hour}.${signature.toString('base64url')}`;
}

/** Changes only bits of the last character that the signature does not use. */
function respell(token: string): string {
  const alphabet = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_';
  return token.slice(0, -1) + alphabet[alphabet.indexOf(token.at(-1)!) + 1];
}

it.each([
  ['this hour', issue(495_000), 'valid'],
  ['the hour before', issue(494_999), 'expired'],
  ['the hour after', issue(495_001), 'expired'],
  ['a leading zero', issue('0495000'), 'decrypt_failed'],
  [
    'another hour than the signed one',
    issue(494_999).replace('494999', '495000'),
    'decrypt_failed',
  ],
  ['another spelling of the signature', respell(issue(495_000)), 'decrypt_failed'],
  ['nothing', '', 'decrypt_failed'],
])('answers to a code for %s', (_what, token, state) => {
  expect(checkTaskManagerToken(token, now, publicKey)).toBe(state);
});

it('opens one window, for a valid code and only where there is a key', async () => {
  const closed = new Emitter();
  const show = vi.fn<() => Promise<void>>().mockResolvedValue();
  const open = vi.fn<(options: WindowOptions) => Promise<ShellWindow>>();
  open.mockResolvedValue({ onClosed: closed.on, show } as unknown as ShellWindow);
  const spki = publicKey.export({ format: 'der', type: 'spki' }).toString('base64');
  const variables: Record<string, string> = { TASK_MANAGER_PUBLIC_KEY: 'damaged' };
  const manager = new TaskManagerWindow({
    windows: () => ({ open }),
    getMainWorkspaceWindow: () => undefined,
    getPublicKey: () => getTaskManagerPublicKey(variables),
    now: () => now,
  });
  expect(manager.isAvailable()).toBe(false);
  await expect(manager.open(issue(495_000), undefined)).rejects.toThrow('TASK_MANAGER_UNAVAILABLE');
  variables.TASK_MANAGER_PUBLIC_KEY = spki;
  await expect(manager.open(issue(1), undefined)).rejects.toThrow('TASK_MANAGER_CODE_EXPIRED');
  await expect(manager.open('x', undefined)).rejects.toThrow('TASK_MANAGER_CODE_INVALID');
  expect(manager.getActiveTaskManager()).toBeUndefined();
  await manager.open(` ${issue(495_000)}\n`, undefined);
  await manager.open(issue(495_000), undefined);
  expect([open.mock.calls.length, show.mock.calls.length]).toEqual([1, 1]);
  closed.emit();
  expect(manager.getActiveTaskManager()).toBeUndefined();
});

it.each([
  ['node --port 1 server.js', 'node --port 1 server.js'],
  ['run --api-key -x1 --port 1', 'run --api-key [redacted] --port 1'],
  ['run --token=abc --port 1', 'run --token=[redacted] --port 1'],
  ['mysql -p -secret -u me', 'mysql -p [redacted] -u me'],
  [`run '{"a": "b c"}' [1, 2] x`, 'run [redacted] [redacted] x'],
  ['curl -H "Authorization: Bearer abc" -s', 'curl -H [redacted] -s'],
  ['curl Cookie: a=1 b=2', 'curl [redacted] [redacted] [redacted]'],
  ['get https://me:pw@host/a?token=1', 'get https://***@host/a?token=***'],
  ['connect -Password hunter2 -Name ann', 'connect -Password [redacted] -Name ann'],
  [
    "x --title Don't stop --api-key a1 --who Ann's b",
    "x --title Don't stop --api-key [redacted] --who Ann's b",
  ],
  ['C:\\App\\app.exe --flag "C:\\My Files"', 'C:\\App\\app.exe --flag "C:\\My Files"'],
])('shows the command %s without secrets', (line, shown) => {
  expect(sanitize(line, 1000, 1000)).toEqual({ commandLine: shown, truncated: false });
});

it('reads the commands of POSIX systems, which are listed without quotes', () => {
  const line = `x --title Don't {"a": "it's b"} --api-key a1 --who Ann's`;
  const shown = "x --title Don't [redacted] --api-key [redacted] --who Ann's";
  expect(sanitize(line, 1000, 1000, { isUnquoted: true }).commandLine).toBe(shown);
});

it('splits and cuts long commands', () => {
  expect(splitCommand(String.raw`a "b \" c" d'e f' {"x": [1, 2]} end`)).toEqual([
    'a',
    String.raw`"b \" c"`,
    `d'e f'`,
    '{"x": [1, 2]}',
    'end',
  ]);
  expect(sanitize('one two three', 7, 5)).toEqual({ commandLine: 'one t', truncated: true });
});

it('reads the process table of Windows', async () => {
  const row = { ProcessId: 5, ParentProcessId: null, Name: 'a.exe', CommandLine: null };
  const record = { pid: 5, ppid: 0, name: 'a.exe', command: 'a.exe' };
  expect(parseWindowsRows(`\uFEFF${JSON.stringify(row)}\r\n`, log)).toEqual([record]);
  expect(parseWindowsRows('{', log)).toEqual([]);
  expect(parseWindowsRows('[{"ProcessId":"5"},null]', log)).toEqual([]);
  const run = vi.fn<RunProgram>();
  run.mockResolvedValue({ exitCode: 1, stdout: '', stderr: '', timedOut: false, truncated: false });
  expect(await enumerateWindows({ runProgram: run, log })).toEqual([]);
  expect(run).toHaveBeenCalledTimes(ENUMERATE_RETRY + 1);
  const task = { ...row, ParentProcessId: 1, Name: '', WorkingSetSize: 10, KernelModeTime: 20_000 };
  expect(parseWindowsTaskProcessTable(JSON.stringify([task, row]))).toEqual([
    { pid: 5, parentPid: 1, executable: 'Process', cpuPercent: null, memoryBytes: 10 },
  ]);
  const date = Date.UTC(2026, 11, 27, 1, 15);
  for (const text of [`/Date(${date})/`, '2026-12-27T01:15:00Z', '20261227021500.000000+060']) {
    expect(parseCimDate(text)).toBe(date);
  }
});

it('walks to the main process, or asks for known processes in batches', async () => {
  const scripts: string[] = [];
  const query = async (script: string): Promise<string> => {
    scripts.push(script);
    return '{"ProcessId":9,"ParentProcessId":4}\r\n{"ProcessId":4,"ParentProcessId":1}\r\n';
  };
  expect((await readWindowsTaskAncestors(query, 9)).map(({ pid }) => pid)).toEqual([9, 4]);
  const known = Array.from({ length: 120 }, (_, index) => ({ pid: index + 1 }));
  await readWindowsTaskAncestors(query, 9, known);
  expect(scripts[0]).toContain('$seek = [uint32]9');
  const lines = scripts[1]!.split('\n');
  expect(lines.map((line) => line.match(/ProcessId = \d+/g)?.length)).toEqual([50, 50]);
});

it('reads the process table of macOS and Linux', () => {
  const output = [
    '   12     1 1-02:03:04 2048 Sat Dec 26 21:58:17 2026 /usr/bin/node server.js',
    '   13    12    0:01.50   10 Sun Dec  6 01:00:00 2026 /Applications/My App.app/Contents/MacOS/My App --x',
    'damaged',
  ];
  expect(parsePosixTaskProcessTable(output.join('\n'))).toMatchObject([
    { pid: 12, parentPid: 1, executable: 'node', memoryBytes: 2_097_152, cpuTimeMs: 93_784_000 },
    { pid: 13, executable: 'My App', cpuTimeMs: 1500 },
  ]);
});

it('lists each descendant once, even if the table has a loop', () => {
  const record = (pid: number, ppid: number) => ({ pid, ppid, name: '', command: '' });
  const records = [record(2, 1), record(3, 2), record(1, 3), record(4, 1), record(2, 3)];
  const nodes = buildProcessSubtree(1, records);
  expect(nodes.map(({ pid, depth, chain }) => [pid, depth, chain])).toEqual([
    [2, 1, [1, 2]],
    [4, 1, [1, 4]],
    [3, 2, [1, 2, 3]],
  ]);
});

it('lists this process and its children', async () => {
  let time = 0;
  const rows = new ProcessRows({
    platform: process.platform,
    runProgram,
    getBrowserProcesses: async () => [],
    now: () => (time += 1000),
    log,
  });
  const [first] = await rows.read();
  expect(first).toMatchObject({ pid: process.pid, depth: 0, cpuPercent: null });
  expect(first!.memoryBytes).toBeGreaterThan(1_000_000);
  const [second] = await rows.read();
  expect(second!.cpuPercent).toBeGreaterThanOrEqual(0);
});

it('knows the role of a process unless its id was used again', () => {
  const child = { type: 'ChildProcess' };
  const metrics = new Map([1, 2, 3, 4, 5].map((pid) => [pid, pid === 2 ? { type: 'GPU' } : child]));
  const created = new Map([1, 2, 3, 4].map((pid) => [pid, 5000]));
  const entry = (pid: number, role = 'connector', observedAt?: number) => ({
    pid,
    role,
    ...(observedAt !== undefined && { observedAt }),
  });
  const entries = [
    entry(1, 'connector', 4000),
    entry(2),
    entry(3, 'connector', 3999),
    entry(4),
    entry(4, 'engine'),
    entry(5, 'connector', 9000),
    entry(6),
  ];
  const roles = activeChildRoles(metrics, created, entries);
  expect(Array.from(roles)).toEqual<[number, ProcessRole[]][]>([[1, [{ role: 'connector' }]]]);
});

it('opens developer tools only for pages and frames of the watched workspace', async () => {
  const opened: number[] = [];
  const createPage = (id: number, changes: Partial<DiagnosedPage> = {}): DiagnosedPage => ({
    id,
    type: 'workspace',
    title: 'Tasks',
    url: '/index.html?token=1',
    isClosed: false,
    frames: [
      { id: 'main', url: '/index.html' },
      { id: 'inner', url: 'https://app.example/a' },
      { id: 'long', url: 'x'.repeat(MAX_URL_LENGTH + 1) },
    ],
    views: [],
    openDevTools: async () => void opened.push(id),
    ...changes,
  });
  const site = createPage(4, { title: 'see https://a.example' });
  const workspace = createPage(1, { views: [site] });
  const other = createPage(2);
  const manager = createPage(3);
  const roots = workspacePageRoots(workspace);
  const access = { isActive: true, taskManagerPageId: 3, frames: new Map<string, unknown>() };
  const frame = { id: taskFrameId(workspace.frames[1]!), url: 'https://app.example/a' };
  const rows = [workspace, other, manager, site].map((page) =>
    collectTaskPage(page, roots, access),
  );
  expect(rows).toMatchObject([
    { title: 'Tasks', url: '/index.html', canOpenDevTools: true, frames: [frame] },
    { title: 'Page 2', url: '', canOpenDevTools: false, frames: [] },
    { isTaskManager: true, canOpenDevTools: true },
    { title: 'Page 4' },
  ]);
  const open = async (page: DiagnosedPage, frameId?: string, change = {}) =>
    (await openTaskPageDevTools({ ...access, ...change }, workspace, page, frameId)).success;
  expect(await open(workspace)).toBe(true);
  expect(await open(workspace, frame.id)).toBe(true);
  expect(await open(manager)).toBe(true);
  expect(await open(other)).toBe(false);
  expect(await open(workspace, taskFrameId({ id: 'inner', url: 'https://other' }))).toBe(false);
  expect(await open(workspace, taskFrameId(workspace.frames[0]!))).toBe(false);
  expect(await open(workspace, undefined, { isActive: false })).toBe(false);
  expect(opened).toEqual([1, 1, 3]);
});

it('finds the folders that support staff ask for', async () => {
  const root = temporaryDirectory();
  const folder = path.join(root, 'logs');
  mkdirSync(folder);
  const candidates = getSelfHealLogCandidates({
    'app-session-log': () => {
      throw new Error('not started');
    },
    'app-log': () => folder,
    'cli-project': () => path.join(root, 'missing'),
    'cli-workspace': () => `${folder}/../logs`,
    'cli-projectless-task-folder': () => null,
  });
  expect(candidates).toEqual([{ label: 'app-log', path: folder }]);

  const opened: string[] = [];
  const deps = {
    readChat: (id: string) => (id === 'c' ? { worktreePath: '/a b/c', workspacePath: '/w' } : null),
    agentHome: root,
    openPath: async (target: string) => void opened.push(target),
  };
  await expect(openDebugProjectDataDir('c', deps)).rejects.toThrow(
    'LOCAL_IDENTITY_PHASE_RESTRICTED',
  );
  const shared = { ...deps, assertAllowed() {} };
  await expect(openDebugProjectDataDir('x', shared)).rejects.toThrow('DEBUG_CHAT_NOT_FOUND');
  expect(await openDebugProjectDataDir('c', shared)).toMatchObject({ fallback: true });
  mkdirSync(path.join(root, 'projects', '-a-b-c'));
  expect(await openDebugProjectDataDir('c', shared)).toMatchObject({ fallback: false });
  expect(opened).toEqual([path.join(root, 'projects'), path.join(root, 'projects', '-a-b-c')]);
});
