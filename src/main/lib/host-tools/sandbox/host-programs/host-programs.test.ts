import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { runPlainShellCommand } from '#platform/agent-sdk/tools/shell-command.ts';
import { writeStoredSetting } from '#main/lib/data/settings/settings.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { openTestDatabase } from '#test/database.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { SandboxRequest } from '../../shell/sandbox-backend.ts';
import { startHostProgramBroker } from './broker.ts';
import { resolveExecutable, resolveMacHostProgramSelection } from './executables.ts';
import { addHostProgram, listHostPrograms } from './host-programs.ts';
import { isTrustedWindowsHostProgramTarget, matchHostPrograms } from './matching.ts';
import { type HostProgramEntry, hostProgramSettings } from './preferences.ts';
import { HostProgramRouting } from './routing.ts';
import {
  getStandaloneHostProgramArguments,
  rewriteHostProgramCommand,
  superviseHostProgramBackgroundCommands,
  takeHostProgramBackgroundCommand,
} from './shell-rewriting.ts';
import { spawnWindowsHookHostProgram } from './windows-hook.ts';

const user = { id: 'a', source: 'user', enabled: true } as const;
const byPath = (executablePath: string) =>
  ({ ...user, platform: 'win32', match: 'path', executablePath }) as const;
const byName = (executableName: string) =>
  ({ ...user, platform: 'darwin', match: 'name', executableName }) as const;

function writeProgram(directory: string, name: string, script: string): string {
  writeFileSync(path.join(directory, name), `#!/bin/bash\n${script}`, { mode: 0o755 });
  return path.join(directory, name);
}

test('invalid preferences are rejected whole, and built-in programs can be switched off', () => {
  openTestDatabase();
  expect(() => hostProgramSettings.parse({ schemaVersion: 2 })).toThrow(
    'Invalid host program preferences',
  );
  expect(() => hostProgramSettings.update(() => ({ entries: [byPath('a.exe')] }))).toThrow(
    'Invalid host program entry',
  );
  hostProgramSettings.setEntryEnabled('curl-windows', false);
  const { entries } = hostProgramSettings.snapshot();
  expect(matchHostPrograms(entries, 'win32', 'C:\\Windows\\curl.exe')).toEqual([]);
  expect(matchHostPrograms(entries, 'win32', 'C:\\x\\MSEdge.exe')).toMatchObject([
    { id: 'edge-windows' },
  ]);
});

test('unreadable preferences keep every program in the sandbox until they are reset', async () => {
  openTestDatabase();
  const entries = [{ ...byName('app'), platform: 'beos' }];
  writeStoredSetting('__vzxHostPrograms', { ...hostProgramSettings.parse(null), entries });
  const routing = new HostProgramRouting({
    platform: 'darwin',
    environments: { get: () => 'vzx' },
    isAllowedByPolicy: () => true,
    settings: hostProgramSettings,
  });
  const launch = vi.fn<() => Promise<{ exitCode: number }>>().mockResolvedValue({ exitCode: 0 });
  await routing.run({ command: 'ls' } as SandboxRequest, launch);
  expect(launch).toHaveBeenCalledOnce();
  expect(listHostPrograms('darwin')).toMatchObject({ enabled: false, isUnreadable: true });
  hostProgramSettings.reset();
  hostProgramSettings.update(() => ({ enabled: true }));
  expect(listHostPrograms('darwin')).toMatchObject({ enabled: true, isUnreadable: false });
});

test('a Windows program that users can change is refused', () => {
  openTestDatabase();
  vi.stubEnv('ProgramFiles', 'C:\\Program Files');
  onTestFinished(() => void vi.unstubAllEnvs());
  const own = 'C:\\Users\\Ann\\app.exe';
  expect(() => addHostProgram('win32', own)).toThrow('HOST_PROGRAM_UNTRUSTED');
  addHostProgram('win32', 'C:\\Program Files\\App\\app.exe');
  // An earlier version took any program.
  hostProgramSettings.update(({ entries }) => ({ entries: [...entries, byPath(own)] }));
  const added = listHostPrograms('win32')?.programs.filter(({ isBuiltin }) => !isBuiltin);
  expect(added?.map(({ isRefused }) => isRefused)).toEqual([false, true]);
});

test.each([
  ['C:\\Windows\\System32\\CURL.exe', 'builtin', true],
  ['C:\\Program Files\\curl.exe', 'builtin', false],
  ['C:\\Program Files\\Tool\\a.exe', 'path', true],
  ['C:\\Program Files\\Tool\\a.bat', 'path', false],
  ['C:\\Program Files\\..\\Users\\a.exe', 'path', false],
])('%s is trusted by a %s entry: %s', (target, kind, expected) => {
  const builtin: HostProgramEntry = {
    ...byName('curl.exe'),
    id: 'curl-windows',
    source: 'builtin',
  };
  const env = { ProgramFiles: 'C:\\Program Files', SystemRoot: 'C:\\Windows' };
  expect(
    isTrustedWindowsHostProgramTarget(target, [kind === 'path' ? byPath(target) : builtin], env),
  ).toBe(expected);
});

test('executables are found as on their own system', async () => {
  const findRunnable = async (file: string) =>
    file === 'C:\\b\\tool.exe' ? 'C:\\real.exe' : undefined;
  const lookup = {
    platform: 'win32' as const,
    cwd: 'C:\\',
    env: { Path: 'C:\\a;b' },
    findRunnable,
  };
  expect(await resolveExecutable('tool', lookup)).toEqual({
    executable: 'C:\\real.exe',
    invocation: 'C:\\b\\tool.exe',
  });
  await expect(resolveExecutable('./tool', lookup)).rejects.toThrow('Executable not found');
  const select = (stdout: string) =>
    resolveMacHostProgramSelection('/A.app', async () => ({
      exitCode: 0,
      stdout,
      stderr: '',
      timedOut: false,
      truncated: false,
    }));
  expect(await select('A\n')).toBe('/A.app/Contents/MacOS/A');
  await expect(select('../B')).rejects.toThrow('Invalid application executable');
});

test.each([
  ['echo 表; "app" x | exec app', 'echo 表; X x | exec X', undefined, undefined],
  ['command -v app; $app', 'command -v app; $app', undefined, undefined],
  ['app "a b"', 'X "a b"', undefined, ['app', 'a b']],
  ['app "a b" &', 'X "a b" &', 'app "a b" ', undefined],
  ['app & ls', 'X & ls', 'app & ls', undefined],
  ['app & wait', 'X & wait', undefined, undefined],
  ['app *.txt', 'X *.txt', undefined, undefined],
  ['app "', 'app "', undefined, undefined],
])('%j is rewritten, taken and split', (command, rewritten, taken, words) => {
  expect(rewriteHostProgramCommand(command, (word) => (word === 'app' ? 'X' : undefined))).toBe(
    rewritten,
  );
  expect(takeHostProgramBackgroundCommand(command, (word) => word === 'app')).toBe(taken);
  expect(getStandaloneHostProgramArguments(command)).toEqual(words);
});

test('a program in the background keeps its status, unless a here-document follows', () => {
  const supervise = (command: string) =>
    superviseHostProgramBackgroundCommands(command, (word) => word === 'app');
  const wrapped = supervise('(app a & ls) & wait $!; app b');
  expect(wrapped).toMatch(/^{\n\(\n\(app a & ls\) \n\)\n[^]*} & wait \$!; app b$/);
  expect(
    execFileSync('bash', ['-c', `${supervise('app() { exit 3; }\napp &')}\nwait $!; echo $?`]),
  ).toEqual(Buffer.from('3\n'));
  expect(supervise('app <<EOF &\ntext\nEOF')).toBe('app <<EOF &\ntext\nEOF');
});

test('the broker runs a listed program, but not one that the agent could have written', async () => {
  const [programs, cwd] = [temporaryDirectory(), temporaryDirectory()];
  writeProgram(programs, 'app', 'echo "host $1|$INJECTED"; exit 4');
  writeProgram(cwd, 'app', 'echo planted');
  vi.stubEnv('PATH', `${programs}:${process.env.PATH}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  const routing = new HostProgramRouting({
    platform: 'darwin',
    environments: { get: () => 'vzx' },
    isAllowedByPolicy: () => true,
    settings: { snapshot: () => ({ enabled: true, entries: [byName('app')] }) },
  });
  let output = '';
  const policy = { readwritePaths: [cwd], readonlyPaths: [], sensitivePaths: [], deniedPaths: [] };
  const request = {
    command: 'app "a b" & wait $!; echo $?; ./app',
    cwd,
    env: { PATH: '/usr/bin:/bin', INJECTED: 'x' },
    signal: new AbortController().signal,
    onOutput: (text: string) => void (output += text),
    policy: { ...policy, strictReadControl: false, homeDirectory: '/home/u' },
  };
  const { exitCode } = await routing.run(
    request as unknown as SandboxRequest,
    runPlainShellCommand,
  );
  expect(output).toMatch(/^host a b\|\n4\n.*app is not a program that the user lets run/);
  expect(exitCode).toBe(126);
  output = '';
  const asGuest = { ...request, command: 'app "a b"', isForOthers: true };
  await routing.run(asGuest as unknown as SandboxRequest, runPlainShellCommand);
  expect(output).not.toContain('host');
  expect(routing.resolveHostProgramBackgroundCommand('app &', 'a')).toBe('app ');
});

test('the broker runs nothing for a program that does not know its token', async () => {
  const run = vi.fn<RunProgram>();
  const entry = byName('bash');
  const { signal } = new AbortController();
  const options = { platform: 'darwin', entries: [entry], isAgentWritable: () => false } as const;
  const broker = await startHostProgramBroker({ ...options, signal, run });
  onTestFinished(broker.close);
  const ask = async (request: string): Promise<string> => {
    const socket = connect(broker.port, '127.0.0.1');
    socket.write(request);
    return text(socket);
  };
  const call = ['/', '1', 'bash', ''].join('\0');
  for (const request of [
    `guess\0${call}`,
    `\0${call}`,
    `${broker.token.toUpperCase()}\0${call}`,
    // Nobody waits for the rest of it.
    'x'.repeat(100),
  ]) {
    expect(await ask(request)).toBe('');
  }
  expect(run).not.toHaveBeenCalled();
  run.mockResolvedValue({ exitCode: 0, stdout: 'ran' } as Awaited<ReturnType<RunProgram>>);
  expect(await ask(`${broker.token}\0${call}`)).toMatch(/^0\nran/);
});

test.each([
  [String.raw`\0\0\0\0\x07\x01\0\0`, { pid: 263 }],
  [String.raw`\x05\0\0\0\0\0\0\0`, { win32Error: 5 }],
  [String.raw`\0\0\0`, { win32Error: 1114 }],
])('the start report %s reads as %j', async (bytes, expected) => {
  const launcher = writeProgram(temporaryDirectory(), 'launcher', `printf '${bytes}' >&3`);
  const { started } = spawnWindowsHookHostProgram(
    'a.exe',
    { commandLine: 'a', mergeStderr: true },
    {},
    launcher,
  );
  expect(await started).toEqual(expected);
});
