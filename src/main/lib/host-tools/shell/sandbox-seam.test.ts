import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { getManagedSkillsDir } from '#main/lib/data/paths/path-manager.ts';
import { silentLogger } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createTestBackend } from '../sandbox/test/test-backend.ts';
import { ShellEnvironmentChoice } from './execution-environment.ts';
import { launchVzxBash } from './service/launch-bash.ts';
import { shouldForceManagedPythonUserInstall } from './managed-python.ts';
import { SandboxService } from './sandbox-service.ts';
import { ShellExecutionService } from './service/shell-execution-service.ts';
import type { ShellExecutionRequest, ShellLauncher } from './shell-execution.ts';
import { wrapCommandForStateCapture } from './state-capture.ts';
import { VmV2Gate } from './vm-gate.ts';

const state = { supported: true, available: true, unavailableReason: null };

function openSandbox(launch: ShellLauncher) {
  const sandbox = new SandboxService();
  const remove = sandbox.register(createTestBackend(launch));
  const service = new ShellExecutionService({
    launch: (request) =>
      launchVzxBash(request, sandbox, { launch: (_backend, given) => launch(given) }),
    temporaryDirectory,
    environment: () => ({}),
    lifecycleTimeoutGraceMs: 10,
    log: silentLogger,
  });
  const { signal } = new AbortController();
  const request = { command: 'true', cwd: temporaryDirectory(), signal, executionId: 'run' };
  const run = (more: Partial<ShellExecutionRequest> = {}) =>
    service.executeTracked('chat', { ...request, environment: 'vzx', ...more });
  return { run, remove, signal, sandbox };
}

test('commands and the state follow the one registered backend', async () => {
  const { run, remove, sandbox } = openSandbox(async () => ({ exitCode: 7 }));
  expect((await run()).exitCode).toBe(7);
  expect((await run({ beforeExecute: async () => ({ allowed: false }) })).exitCode).toBe(126);
  expect(sandbox.getState().available).toBe(true);
  remove();
  expect((await run()).stdout).toContain('Nothing was run');
  expect(sandbox.getState().available).toBe(false);
});

test('commands outside the sandbox run in the bash that Windows had to look for', async () => {
  const launch: ShellLauncher = async () => ({ exitCode: 0 });
  const { run, sandbox } = openSandbox(launch);
  const shell = path.join(temporaryDirectory(), 'bash');
  writeFileSync(shell, '#!/bin/sh\necho found', { mode: 0o755 });
  sandbox.register({ ...createTestBackend(launch), prepareHostShell: async () => shell });
  expect((await run({ environment: 'local' })).stdout).toBe('found\n');
});

test('scripts of skills run where no bash can be found, as on Windows without Git', async () => {
  const { run, sandbox } = openSandbox(async () => ({ exitCode: 0 }));
  sandbox.register({
    ...createTestBackend(async () => ({ exitCode: 0 })),
    prepareHostShell: () => Promise.reject(new Error('Commands need Git for Windows')),
  });
  const folder = path.join(getManagedSkillsDir(), 'echo');
  mkdirSync(folder, { recursive: true });
  const script = path.join(folder, 'echo.mjs');
  writeFileSync(
    script,
    `for await (const text of process.stdin) console.log(process.argv[2], String(text), process.cwd())`,
  );
  const cwd = temporaryDirectory();
  const command = `node "${script}" 'Our offer' <<'END'\nTen chairs\nEND`;
  const { stdout, exitCode } = await run({ environment: 'local', command, cwd });
  expect({ stdout, exitCode }).toEqual({ stdout: `Our offer Ten chairs\n ${cwd}\n`, exitCode: 0 });
  await expect(run({ environment: 'local', command: 'ls' })).rejects.toThrow('Git for Windows');
});

test('a blocked preparation keeps the command from starting', async () => {
  const ids: string[] = [];
  const { run, signal } = openSandbox(async ({ executionId }) => ({
    exitCode: 0,
    blockedNetworkTargets: ids.push(executionId) === 2 ? ['example.com'] : [],
  }));
  const running = run({
    async executePreparedCommand({ launch, runPreparation }) {
      await runPreparation('first', signal);
      await runPreparation('second', signal);
      return launch();
    },
  });
  await expect(running).rejects.toThrow('example.com');
  expect(ids).toEqual(['run:prepare:1', 'run:prepare:2']);
});

test('a launcher that ignores the time-out is abandoned', async () => {
  const { run } = openSandbox(() => new Promise(() => {}));
  expect(await run({ timeoutMs: 1 })).toMatchObject({ exitCode: null, timedOut: true });
});

test.each([
  ['darwin', 'arm64', 'vm'],
  ['win32', 'x64', 'vm'],
  ['win32', 'arm64', 'local'],
  ['linux', 'x64', 'local'],
  ['openharmony', 'arm64', 'local'],
])('with the VM gate on, %s on %s chooses %s', (platform, arch, expected) => {
  openTestDatabase();
  new VmV2Gate({ log: silentLogger }).registerVmV2Feature((gate) =>
    gate.onChange({ useVm: true }, true),
  );
  // The second gate has only the snapshot, as after a restart.
  const vmGate = new VmV2Gate({ log: silentLogger });
  vmGate.registerVmV2Feature(() => {});
  const choice = new ShellEnvironmentChoice({
    managed: () => undefined,
    sandbox: () => state,
    platform,
    arch,
    hasSandboxLayer: true,
    isSandboxExecutionGateEnabled: () => true,
    vmGate,
  });
  expect(choice.getShellExecutionEnvironment()).toBe(expected);
  vmGate.markVmV2UserOverridden();
  expect(choice.getShellExecutionEnvironment()).toBe('local');
});

test('Windows paths are converted for bash', () => {
  const request = { command: 'true', commandStatusPath: 'C:\\Temp\\status' };
  expect(wrapCommandForStateCapture(request, 'win32')).toContain(">| '/c/Temp/status'");
});

test.each([
  ['"/c/Py/python3.12.exe" -m pip install a', true],
  ['cd x; /cygdrive/c/py/Scripts/pip.exe install a', true],
  ['/d/other/python.exe -m pip install a', false],
  ['pip install --target lib a', false],
  ['/d/python -m venv v && pip install a', false],
])('%s forces a user install: %s', (command, expected) => {
  expect(shouldForceManagedPythonUserInstall({ command, managedPythonDirectory: 'C:\\Py' })).toBe(
    expected,
  );
});
