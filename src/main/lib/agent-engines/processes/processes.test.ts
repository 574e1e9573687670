import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { type RunProgram, runProgram } from '#main/lib/system/run-program.ts';
import { silentLogger } from '#shared/logger.ts';
import { isRunning } from '#test/processes.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { EngineDiagnosticRouter } from './engine-diagnostics.ts';
import { resolveLaunchConfig } from './launch-config.ts';
import { EngineProcessRegistry } from './lease-registry.ts';
import { assertReservedEnvironmentPrefixes } from './process-environment.ts';
import { inspectProcess } from './process-inspection.ts';
import {
  type EngineProcessDescriptor,
  isTrustedLease,
  matchesLeaseFingerprint,
} from './process-lease.ts';
import { openProcessTelemetry } from './process-telemetry.ts';
import { stderrRedactor } from './stderr-redactor.ts';
import {
  isProcessAlive,
  isProcessTreeAlive,
  terminateEngineProcessTree,
} from './terminate-process-tree.ts';

const platform = { isWindows: false };
const windows = { isWindows: true };

async function startProcess(script = ''): Promise<number> {
  const child = spawn(
    process.execPath,
    ['-e', `${script}; console.log(); setInterval(() => {}, 1000)`],
    { detached: true },
  );
  onTestFinished(() => void child.kill('SIGKILL'));
  await once(child.stdout, 'data');
  return child.pid!;
}

it('kills a process that ignores the request to end', { timeout: 20_000 }, async () => {
  const pid = await startProcess("process.on('SIGTERM', () => {})");
  const attempts: unknown[] = [];
  const onDiagnostic = (_message: string, detail: object) => attempts.push(detail);

  expect(await terminateEngineProcessTree({ pid, platform, onDiagnostic })).toBe(true);
  expect(attempts).toMatchObject([
    { attempt: 'graceful', result: 'timed-out' },
    { attempt: 'forced', result: 'succeeded' },
  ]);
  expect(
    await terminateEngineProcessTree({
      pid,
      platform,
      signalProcessTree() {},
      waitForExit: async () => false,
    }),
  ).toBe(false);
});

describe('leases', () => {
  it(
    'ends only the orphans that are still the leased, trusted program',
    { timeout: 20_000 },
    async () => {
      const leasePath = path.join(temporaryDirectory(), 'leases.json');
      const deadOwner = 2 ** 22 + 1;
      const lease = async (resourceId: string, fields = {}): Promise<EngineProcessDescriptor> => ({
        pid: await startProcess(),
        ownerPid: deadOwner,
        engineId: 'codex',
        binaryPath: process.execPath,
        startedAtMs: Date.now(),
        resourceId,
        ...fields,
      });
      const leases = [
        await lease('orphan'),
        await lease('reused-id', { startedAtMs: 0 }),
        await lease('unknown-program', { engineId: 'zid' }),
        await lease('owned', { ownerPid: process.ppid }),
        await lease('unreadable'),
      ];
      writeFileSync(leasePath, JSON.stringify([...leases, { pid: 0 }]));
      const manifest = new Map([
        ['codex', { engineId: 'codex', binaryPath: process.execPath, args: [] }],
      ]);
      const released: unknown[] = [];
      const registry = new EngineProcessRegistry({
        leasePath,
        ownerPid: process.pid,
        isProcessAlive,
        isProcessTreeAlive: (pid) => isProcessTreeAlive(pid, platform),
        inspectProcess: (pid) =>
          pid === leases[4]?.pid
            ? Promise.reject(new Error('denied'))
            : inspectProcess(pid, { platform, runProgram, isProcessAlive }),
        isTrustedLease: (each) => isTrustedLease(each, () => manifest),
        releaseResource: async ({ resourceId }) => released.push(resourceId) > 0,
        terminateProcessTree: (pid) => terminateEngineProcessTree({ pid, platform }),
        onDiagnostic() {},
      });
      const own = await lease('own');
      const releaseOwn = registry.register(own);

      await registry.sweep();

      expect([...leases, own].map(({ pid }) => isRunning(pid))).toEqual([
        false,
        true,
        true,
        true,
        true,
        true,
      ]);
      await releaseOwn();
      expect(released).toEqual(['orphan', 'reused-id', 'unknown-program', 'own']);
      expect(JSON.parse(readFileSync(leasePath, 'utf8'))).toEqual(leases.slice(3));
    },
  );

  it('recognises a process on Windows', async () => {
    const lease = {
      pid: 7,
      ownerPid: 1,
      engineId: 'opencode',
      binaryPath: String.raw`C:\Apps\OpenCode.exe`,
      startedAtMs: 1000,
    };
    const inspect = (stdout: string) => {
      const run: RunProgram = async () => ({
        exitCode: 0,
        stdout,
        stderr: '',
        timedOut: false,
        truncated: false,
      });
      return inspectProcess(7, { platform: windows, runProgram: run, isProcessAlive: () => true });
    };
    const found = {
      ProcessId: 7,
      StartedAtMs: 900,
      ExecutablePath: null,
      CommandLine: String.raw`"c:\apps\opencode.exe" acp`,
    };
    const snapshot = (await inspect(JSON.stringify(found)))!;

    expect(matchesLeaseFingerprint(lease, snapshot, windows)).toBe(true);
    expect(
      matchesLeaseFingerprint(lease, { ...snapshot, executablePath: 'C:/other.exe' }, windows),
    ).toBe(false);
    expect(isTrustedLease(lease, () => new Map(), windows)).toBe(true);
    expect([
      await inspect(' \n'),
      await inspect(JSON.stringify({ ...found, ProcessId: 8 })),
    ]).toEqual([undefined, undefined]);
  });
});

it('resolves how an engine is started', () => {
  const manifest = () =>
    new Map([['opencode', { engineId: 'opencode', binaryPath: '/opt/oc', args: [] }]]);
  expect(resolveLaunchConfig('opencode', manifest)).toMatchObject({
    binaryPath: '/opt/oc',
    args: ['acp'],
  });
  expect(() => resolveLaunchConfig('other', manifest)).toThrow(
    'cannot find any mode for engineId=other (available: ',
  );
  expect(resolveLaunchConfig('dovri-cli', () => expect.unreachable()).binaryPath).toBe(
    '<dovri-cli-sdk-managed>',
  );
});

it("lets a reserved variable have only the host's value", () => {
  const check = (environment: Record<string, string>, caseInsensitive: boolean) => () =>
    assertReservedEnvironmentPrefixes(
      'codex',
      environment,
      { OTEL_A: '1' },
      ['OTEL_'],
      caseInsensitive,
    );
  expect(check({ OTEL_A: '1', otel_b: '2' }, false)).not.toThrow();
  expect(check({ otel_a: '1' }, true)).not.toThrow();
  expect(check({ otel_a: '2' }, true)).toThrow('reserved host variable prefix for otel_a in codex');
});

it('goes on without telemetry that comes too late, and closes it', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const handle = { environment: {}, reservedPrefixes: [], close: vi.fn<() => void>() };
  const onDiagnostic = vi.fn<() => void>();
  const provider = {
    openProcess: () => new Promise<typeof handle>((resolve) => setTimeout(resolve, 5000, handle)),
  };
  const opening = openProcessTelemetry(provider, 'epoch', undefined, onDiagnostic);
  await vi.advanceTimersByTimeAsync(5000);

  expect(await opening).toBeUndefined();
  expect(handle.close).toHaveBeenCalledOnce();
  expect(onDiagnostic.mock.calls).toMatchObject([
    ['engine telemetry unavailable', { reason: 'timeout' }],
  ]);
});

it('redacts a private key that spans lines of standard error', () => {
  stderrRedactor({ pid: 5 }, false).redact('-----BEGIN RSA PRIVATE KEY-----');
  const lines = [
    'MIIEowIBAAKCAQEAu1SU1LfVLPHC',
    '-----END RSA PRIVATE KEY-----',
    'cannot open /var/lib/engine/state.db',
  ];
  expect(lines.map((line) => stderrRedactor({ pid: 5 }).redact(line))).toEqual([
    '[REDACTED]',
    lines[1],
    lines[2],
  ]);
});

it('records every diagnostic, and logs only failures and starts', () => {
  const logged: string[] = [];
  const write = (message: string) => void logged.push(message);
  const router = new EngineDiagnosticRouter({ log: { ...silentLogger, info: write, warn: write } });
  for (const message of ['engine stderr', 'engine run failed', 'odd'])
    router.route(message, { level: 'warn' });
  for (const message of ['routine', 'Engine resident transport']) router.route(message, {});

  expect(logged).toEqual(['engine run failed', 'odd', 'Engine resident transport']);
  expect(router.records).toHaveLength(5);
});
