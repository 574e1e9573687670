import { appendFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { RunResult } from '#main/lib/system/run-program.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createLayout, createTestMachine } from '../test/test-machine.ts';
import { MacVmDriver } from './mac-driver.ts';
import { detectArchMismatch } from './machine-arch.ts';
import { ensurePtySpawnHelpersExecutable } from './pseudo-terminal.ts';
import { WindowsVmDriver } from './windows-driver.ts';

const delay = async (): Promise<void> => {};

function result(stdout: string, exitCode = 0): RunResult {
  return { exitCode, stdout, stderr: '', timedOut: false, truncated: false };
}

function createWindows({ services = ['vmcompute', 'hns'], freeMb = 8000, commitMb = 8000 } = {}) {
  const layout = createLayout('win32');
  const serviceLog = layout.getLogPath('rirod-service.log');
  mkdirSync(layout.getLogDir());
  writeFileSync(serviceLog, 'old: 0x80070005\n');
  const driver = new WindowsVmDriver({
    layout,
    memory: { freemem: () => freeMb * 1024 ** 2, totalmem: () => 2 ** 34 },
    getElevatorPath: () => 'elevator',
    async runProgram(file, [action, name = '']) {
      if (file === 'powershell.exe') return result(`{"FreeVirtualMemory":${commitMb * 1024}}`);
      if (file === 'elevator') services.push(name);
      if (action === 'start') appendFileSync(serviceLog, 'hello\n hcs operation failed \nbye\n');
      return action === 'query' && services.includes(name)
        ? result('SERVICE_NAME STOPPED')
        : result('', 1);
    },
    delay,
    log,
  });
  return { layout, driver };
}

test.each([
  [{ services: ['hns'] }, 'hyperv_missing', 'vmcompute'],
  [{ freeMb: 100 }, 'insufficient_memory', 'physical_memory'],
  [{ commitMb: 100 }, 'insufficient_memory', 'commit_memory'],
  [{}, 'vm_start_failed', /start: hcs operation failed$/],
])('Windows with %j reports %s', async (computer, errorKey, message) => {
  const { host, events } = await createTestMachine(createWindows(computer));
  await expect(host.ensureRunning()).rejects.toThrow(message);
  expect(events.at(-1)).toMatchObject({ status: 'stopped', errorKey });
});

test('the service is installed only where Hyper-V is on', async () => {
  expect(await createWindows().driver.setUp()).toBeUndefined();
  expect(await createWindows({ services: [] }).driver.setUp()).toMatchObject({
    hypervStatus: { enabled: false },
    serviceInstalled: false,
  });
});

test('a failed MCP pipe is reported once, and not after a stop', async () => {
  const mcp = { start: () => Promise.reject(new Error('busy')), stop() {} };
  const { host, events } = await createTestMachine({ ...createWindows(), mcp });
  await expect(host.ensureRunning()).rejects.toThrow('VM MCP pipe could not be started');
  expect(events).toMatchObject([{ status: 'starting' }, { errorKey: 'vm_start_failed' }]);
  await host.stop();
  expect(await host.prepareWindowsVmMcpPipe(0)).toBe(true);
});

test('a stop during the start leaves no machine but a later one, and a crash is noticed', async () => {
  const { host, driver, status } = await createTestMachine({ healthCheckIntervalMs: 5 });
  const launch = driver.launch.bind(driver);
  driver.launch = (request) => host.stop().then(() => launch(request));
  await expect(host.ensureRunning()).rejects.toThrow('stopped while starting');
  expect(await driver.isVirtualHostRunning()).toBe(false);

  let restarted: Promise<void> | undefined;
  driver.launch = async (request) => {
    driver.launch = launch;
    void host.stop();
    restarted = host.ensureRunning();
    await launch(request);
  };
  await expect(host.ensureRunning()).rejects.toThrow('stopped while starting');
  await restarted;
  expect(await driver.isVirtualHostRunning()).toBe(true);
  await driver.stop();
  await expect.poll(() => status.getLastVmStatus(), { timeout: 20_000 }).toBe('stopped');
});

test('boot output reaches the windows and the diagnostic files', async () => {
  const { status, layout, events } = await createTestMachine();
  status.appendBootLog('Linux version');
  expect(events).toEqual(['Linux version']);
  const readAll = () => layout.getDiagnosticFiles().map((file) => readFileSync(file, 'utf8'));
  await expect.poll(readAll).toEqual([expect.stringMatching(/Z Linux version\n$/)]);
});

test('macOS signals only processes whose executable is the VM program', async () => {
  const layout = createLayout();
  const program = layout.getProgramPath();
  const signals: unknown[] = [];
  await new MacVmDriver({
    layout,
    runProgram: async () => result(`  11 ${program}\n  12 ${program}-helper\n  13 /usr/bin/vim\n`),
    spawnInTerminal: () => Promise.reject(new Error('unused')),
    kill: (...call) => signals.push(call.join(' ')),
    delay,
    log,
  }).stop();
  expect(signals).toEqual(['11 SIGTERM', '11 SIGKILL']);
});

test.each([
  ['win32', 'x64', 'x86_64', true, 'arm64', true],
  ['win32', 'arm64', 'unknown', false, 'arm64', false],
  ['darwin', 'x64', 'x86_64', true, 'arm64', true],
  ['linux', 'arm64', 'aarch64', false, 'arm64', false],
])('%s/%s on %s (translated: %s)', async (platform, arch, name, is, hardwareArch, mismatch) => {
  const facts = { platform, arch, env: {}, getMachine: () => name, isTranslated: async () => is };
  expect(await detectArchMismatch(facts, log)).toMatchObject({ hardwareArch, mismatch });
});

test('a spawn helper without execute bits is repaired if that is allowed', async () => {
  const options = { platform: 'darwin', arch: 'x64', packageDir: temporaryDirectory() } as const;
  const check = (repair: boolean) => ensurePtySpawnHelpersExecutable({ ...options, repair });
  await expect(check(true)).rejects.toThrow('darwin-x64');
  const directory = path.join(options.packageDir, 'build/Release');
  mkdirSync(directory, { recursive: true });
  writeFileSync(path.join(directory, 'spawn-helper'), '', { mode: 0o644 });
  await expect(check(false)).rejects.toMatchObject({ code: 'EACCES' });
  expect(await check(true)).toMatchObject([{ repaired: true }]);
  expect(await check(false)).toMatchObject([{ mode: 0o755, repaired: false }]);
});
