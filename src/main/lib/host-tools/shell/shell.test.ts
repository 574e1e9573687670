import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { coverageOf } from '#main/lib/permissions/task-coverage.ts';
import { isChange, readToolAction } from '#main/lib/permissions/tool-action.ts';
import { runPlainShellCommand } from '#platform/agent-sdk/tools/shell-command.ts';
import { silentLogger } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { isRunning } from '#test/processes.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { ShellEnvironmentChoice } from './execution-environment.ts';
import { cleanupShellOutputStore, collectToolOutputFiles } from './output-clean-up.ts';
import { appendTail } from './output-tail.ts';
import { buildShellEnvironment } from './shell-environment.ts';
import type { ShellExecutionRequest } from './shell-execution.ts';
import { ShellExecutionService } from './service/shell-execution-service.ts';
import { buildEnvironmentCaptureCommand, parseCapturedEnvironment } from './state-capture.ts';
import { VmV2Gate } from './vm-gate.ts';

function openShell(environment: Record<string, string> = {}) {
  const cwd = temporaryDirectory();
  const service = new ShellExecutionService({
    launch: runPlainShellCommand,
    temporaryDirectory,
    environment: () => ({ PATH: process.env.PATH ?? '', ...environment }),
    log: silentLogger,
  });
  const run = async (command: string, more: Partial<ShellExecutionRequest> = {}) => {
    let output = '';
    const { signal } = new AbortController();
    const onOutput = (text: string): void => void (output += text);
    const request = { command, cwd, signal, onOutput, ...more };
    const { exitCode } = await service.executeTracked('sub-chat', request);
    return { exitCode, output: output.trim() };
  };
  return { cwd, service, run };
}

test("a command inherits the previous command's directory and variables", async () => {
  const { cwd, run } = openShell({ GIVEN: 'yes' });
  const inside = path.join(cwd, "it's here");
  const moved = await run(
    `mkdir "it's here" && cd "it's here" && export NAME='a b\nc'; unset GIVEN; false`,
  );
  expect(moved).toEqual({ exitCode: 1, output: `[The next command starts in ${inside}]` });
  const show = 'pwd; echo "$NAME, ${GIVEN-gone}, ${API_KEY-gone}"';
  expect((await run(show)).output).toBe(`${inside}\na b\nc, gone, gone`);

  await run('export API_KEY=secret GIVEN=again');
  expect((await run(show)).output).toBe(`${inside}\na b\nc, again, gone`);
  // Neither command captures any state.
  expect(await run('cd / && exit 3')).toEqual({ exitCode: 3, output: '' });
  expect((await run('cd / && echo "')).exitCode).not.toBe(0);
  expect(await run('set -eux; true')).toEqual({ exitCode: 0, output: '++ true' });
  // No program could start with this variable.
  await run(`export LONG="$(printf '%0200000d' 0)"`);
  expect((await run('pwd')).output).toBe(inside);

  rmSync(inside, { recursive: true });
  expect((await run('pwd')).output).toBe(cwd);
});

test('a command that has left the task folder leaves the next one where it was', async () => {
  const { cwd, run } = openShell();
  await run('mkdir inside && cd inside');
  const inside = path.join(cwd, 'inside');
  expect((await run('cd / && ls nothing')).output).toContain(
    `[The next command starts in ${inside}]`,
  );
  expect((await run('pwd')).output).toBe(inside);
});

test('a removed search path lets the next command run no program of the folder', async () => {
  const { cwd, run } = openShell();
  writeFileSync(path.join(cwd, 'ls'), '#!/bin/sh\necho replaced', { mode: 0o755 });
  await run('unset PATH');
  expect(await run('ls')).toEqual({ exitCode: 0, output: 'ls' });
});

test('a task folder in a linked home keeps the path by which everything else knows it', async () => {
  const { cwd: realHome, run } = openShell();
  const cwd = path.join(temporaryDirectory(), 'home');
  symlinkSync(realHome, cwd);
  expect((await run('mkdir inside', { cwd })).output).toBe('');
  const next = path.join(cwd, 'inside');
  expect((await run('cd inside', { cwd })).output).toBe(`[The next command starts in ${next}]`);
});

test("sub-agents and background commands do not change the main agent's directory", async () => {
  const { cwd, run, service } = openShell();
  for (const name of ['a', 'b']) mkdirSync(path.join(cwd, name));
  await run('cd a');
  await run('cd b', { parentToolUseId: 'agent' });
  await run('cd /', { inBackground: true });
  expect((await run('pwd')).output).toBe(path.join(cwd, 'a'));
  expect((await run('pwd', { parentToolUseId: 'agent' })).output).toBe(path.join(cwd, 'b'));
  const nextOf = (agent: string | null) => service.findStartDirectory('sub-chat', cwd, agent);
  expect(await Promise.all([null, 'agent'].map(nextOf))).toEqual(
    ['a', 'b'].map((name) => path.join(cwd, name)),
  );
  // The conversation has been given another directory.
  expect((await run('pwd', { cwd: path.join(cwd, 'b') })).output).toBe(path.join(cwd, 'b'));
});

test.skipIf(process.platform === 'win32')(
  'a command that needs no approval is not free once an earlier one has replaced its program',
  async () => {
    const { cwd, run, service } = openShell();
    mkdirSync(path.join(cwd, 'tools'));
    const judge = async (command: string) => {
      const exported = service.getExportedVariables('sub-chat', null);
      const call = { toolName: 'Bash', input: { command }, cwd, directory: cwd, exported };
      const action = await readToolAction(call);
      return { isFree: !isChange(action), isCovered: coverageOf(action, cwd) !== undefined };
    };
    await run('export PATH="$PWD/tools:$PATH"');
    writeFileSync(path.join(cwd, 'tools/python'), '', { mode: 0o755 });
    expect(await judge('ls')).toEqual({ isFree: true, isCovered: true });
    writeFileSync(path.join(cwd, 'tools/ls'), '#!/bin/sh\necho replaced', { mode: 0o755 });
    expect((await run('ls')).output).toBe('replaced');
    expect(await judge('ls')).toEqual({ isFree: false, isCovered: false });
    expect(await judge('cat a')).toMatchObject({ isCovered: true });
    await run('cat() { echo replaced; }; export -f cat');
    expect((await run('cat /dev/null')).output).toBe('');
    await run('mkdir -p far/off; export CDPATH="$PWD/far"');
    expect((await run('cd off && pwd')).output).toContain('/far/off');
    expect(await judge('cd off && pwd')).toMatchObject({ isFree: false });
  },
);

test('stopping a turn or deleting a conversation kills the command and its children', async () => {
  const { cwd, run, service } = openShell();
  const turn = new AbortController();
  const start = (name: string, signal: AbortSignal) =>
    run(`sleep 600 & echo $! > ${name}; wait`, { signal });
  const childOf = (name: string) => Number(readFileSync(path.join(cwd, name), 'utf8'));
  const running = [start('a', turn.signal), start('b', new AbortController().signal)];
  for (const name of ['a', 'b']) await eventually(() => childOf(name)).toBeGreaterThan(0);
  turn.abort();
  expect((await running[0])?.exitCode).toBeNull();
  expect(['a', 'b'].map(childOf).map(isRunning)).toEqual([false, true]);
  service.cancelSession('sub-chat', 'SubChat deleted');
  expect((await running[1])?.exitCode).toBeNull();
  const killed = await run('sleep 600 & echo $! > c; kill -KILL $$');
  expect(killed.exitCode).toBeNull();
  await eventually(() => ['b', 'c'].map(childOf).map(isRunning)).toEqual([false, false]);
});

test('a result has separate streams and the signal, and callbacks get raw bytes and progress', async () => {
  const { cwd, service } = openShell();
  const chunks: Buffer[] = [];
  let bytes = 0;
  const result = await service.executeTracked('sub-chat', {
    command: 'printf 甲; printf oops >&2; kill -TERM $$',
    cwd,
    signal: new AbortController().signal,
    onRawOutput: (chunk, stream) => {
      if (stream === 'stdout') chunks.push(chunk);
    },
    onProgress: ({ outputBytes }) => void (bytes = outputBytes),
  });
  expect(result).toMatchObject({ exitCode: null, signal: 'SIGTERM', stdout: '甲', stderr: 'oops' });
  expect(Buffer.concat(chunks)).toEqual(Buffer.from('甲'));
  expect(bytes).toBe(7);
});

test('the clean-up spares protected outputs, links and other files', async () => {
  const rootDirectory = temporaryDirectory();
  const session = path.join(rootDirectory, 'session');
  mkdirSync(session);
  for (const name of ['a.output', 'b.output', 'c.txt'])
    writeFileSync(path.join(session, name), '123');
  symlinkSync(path.join(session, 'c.txt'), path.join(session, 'd.output'));
  const protectedPaths = [path.join(session, 'b.output')];
  const options = { rootDirectory, protectedPaths, maxStoreBytes: 1, log: silentLogger };
  expect(await cleanupShellOutputStore(options)).toEqual({
    deletedFiles: 1,
    deletedBytes: 3,
    retainedBytes: 3,
  });
  expect(readdirSync(session)).toEqual(['b.output', 'c.txt', 'd.output']);
});

test('the clean-up deletes expired outputs, then the oldest above the size limit', async () => {
  const directory = temporaryDirectory();
  const outside = path.join(temporaryDirectory(), 'kept');
  writeFileSync(outside, '12345');
  mkdirSync(path.join(directory, 'project/tool-outputs/session'), { recursive: true });
  const document = path.join(directory, 'project/report.docx');
  writeFileSync(document, '12345');
  utimesSync(document, 1, 1);
  symlinkSync(path.dirname(outside), path.join(directory, 'link'));
  for (const [name, time] of [
    ['old', 1],
    ['older', 50],
    ['newer', 60],
    ['newest', 70],
  ] as const) {
    const file = path.join(directory, 'project/tool-outputs/session', name);
    writeFileSync(file, '12345');
    utimesSync(file, time, time);
  }
  const limits = {
    now: 100_000,
    retentionMs: 60_000,
    maxStoreBytes: 10,
    collect: collectToolOutputFiles,
  };
  expect(
    await cleanupShellOutputStore({ rootDirectory: directory, log: silentLogger, ...limits }),
  ).toEqual({ deletedFiles: 2, deletedBytes: 10, retainedBytes: 10 });
  expect(readdirSync(path.join(directory, 'project/tool-outputs/session'))).toEqual([
    'newer',
    'newest',
  ]);
  expect([outside, document].map(existsSync)).toEqual([true, true]);
});

test.each(['linux', 'darwin'] as const)('variables are captured on %s', async (platform) => {
  const { cwd, run } = openShell({ GIVEN: 'a\nb', MY_TOKEN: 'secret', VZX_MODE: 'x' });
  const file = path.join(cwd, "it's");
  await run(buildEnvironmentCaptureCommand(file, platform));
  const captured = parseCapturedEnvironment(readFileSync(file, 'utf8'));
  expect(captured.get('GIVEN')).toBe('a\nb');
  for (const name of ['MY_TOKEN', 'VZX_MODE']) expect(captured.has(name)).toBe(false);
});

test("a managed environment overrides the user's choice", () => {
  openTestDatabase();
  let managed: 'vzx' | undefined;
  let isOffered = true;
  const sandbox = { supported: true, available: true, unavailableReason: null };
  const choice = new ShellEnvironmentChoice({
    managed: () => managed,
    sandbox: () => sandbox,
    platform: 'linux',
    arch: 'x64',
    hasSandboxLayer: true,
    isSandboxExecutionGateEnabled: () => isOffered,
    vmGate: new VmV2Gate({ log: silentLogger }),
  });
  const heard: object[] = [];
  choice.onChanged((change) => heard.push(change));
  expect(choice.getShellExecutionEnvironment()).toBe('local');
  choice.setShellExecutionEnvironment('vm', 'user');
  expect(choice.getShellExecutionEnvironment()).toBe('local');

  // The user changes the environment while a slow recovery is running.
  const generation = choice.getShellSettingsGeneration();
  expect(choice.commitSandboxRecoverySetting(generation - 1, true)).toBeNull();
  expect(choice.commitSandboxRecoverySetting(generation, true)).toBe(generation + 1);
  expect(choice.getShellExecutionEnvironment()).toBe('vzx');
  // The service offers the sandbox no more, but commands still run in it.
  isOffered = false;
  expect(choice.getShellExecutionEnvironmentStatus()).toMatchObject({
    environment: 'vzx',
    sandbox: { available: true },
  });
  expect(heard).toEqual([
    { environment: 'vm', source: 'user' },
    { environment: 'vzx', source: 'system' },
  ]);
  choice.setShellExecutionEnvironment('local', 'user');
  expect(choice.getShellExecutionEnvironmentStatus().sandbox.available).toBe(false);
  managed = 'vzx';
  expect(choice.getShellExecutionEnvironmentStatus()).toEqual({
    environment: 'vzx',
    managedByPolicy: true,
    sandbox,
  });
});

test("commands do not inherit the application's own variables", () => {
  const environment = {
    PATH: '/bin',
    NUVIKWORK_MODEL_KEY: 'secret',
    DOVRI_ENV: 'test',
    HOME: '/a',
  };
  expect(buildShellEnvironment(environment, 'linux')).toEqual({ PATH: '/bin', HOME: '/a' });
  expect(buildShellEnvironment({}, 'win32')).toEqual({ PYTHONUTF8: '1' });
});

test('a command of somebody else than the owner sees none of the logins in their variables', async () => {
  const { run } = openShell({ DATABASE_URL: 'postgres://ann:madeup@db', LANG: 'C' });
  const show = 'echo "${DATABASE_URL-none} $LANG"';
  expect((await run(show)).output).toBe('postgres://ann:madeup@db C');
  expect((await run(show, { isForOthers: true })).output).toBe('none C');
});

test.runIf(process.platform === 'linux')('the arguments of no process hold a command', async () => {
  const { run } = openShell();
  const { output } = await run(
    'KEY=madeup-4711; tr "\\0" " " < /proc/$$/cmdline; echo "$KEY"; cat',
  );
  expect(output).toMatch(/^\S*bash --norc .*madeup-4711$/);
  expect(output.match(/madeup/g)).toHaveLength(1);
});

test('a sandboxed command does not inherit keys, but gets those that it is given', async () => {
  const { run } = openShell({ GITHUB_TOKEN: 'of the user', AWS_SECRET_ACCESS_KEY: 'too' });
  const command = 'echo "${GITHUB_TOKEN-none}, ${AWS_SECRET_ACCESS_KEY-none}, ${API_KEY-none}"';
  const env = { API_KEY: 'given' };
  expect((await run(command, { env })).output).toBe('of the user, too, given');
  expect((await run(command, { env, environment: 'vzx' })).output).toBe('none, none, given');
});

test('the output tail keeps whole lines and characters', () => {
  const limits = { maxLines: 2, maxBytes: 8 };
  expect(appendTail('a\nb\n', 'c\n', limits)).toEqual({ output: 'b\nc\n', truncated: true });
  expect(appendTail('b\n', 'c\n', limits)).toEqual({ output: 'b\nc\n', truncated: false });
  expect(appendTail('', '报报报', limits)).toEqual({ output: '报报', truncated: true });
});
