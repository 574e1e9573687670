import { spawn } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { spawnMacSupervisor } from './mac-supervisor.ts';

function createSupervisor() {
  const directory = temporaryDirectory();
  const updaterBinaryPath = path.join(directory, "the user's updater");
  const result = path.join(directory, 'result');
  writeFileSync(
    updaterBinaryPath,
    `#!/bin/sh\necho says hello\nprintf '%s' "$1" > '${result}'\nexit 3\n`,
    {
      mode: 0o755,
    },
  );
  const application = spawn('/bin/sleep', ['60']);
  onTestFinished(() => void application.kill());
  const configJson = `{"install_root":"/Applications/It's $HOME"}`;
  const logPath = path.join(directory, 'updater/2026-03-01/launcher.log');
  const start = (change: Partial<Parameters<typeof spawnMacSupervisor>[2]>): boolean =>
    spawnMacSupervisor({ kind: 'finalize', updaterBinaryPath, configJson }, 'finalize', {
      isPackaged: true,
      logsDirectory: directory,
      log: silentLogger,
      platform: 'darwin',
      oldPid: application.pid!,
      now: new Date(2026, 2, 1),
      ...change,
    });
  const readLog = (): string => (existsSync(logPath) ? readFileSync(logPath, 'utf8') : '');
  return { start, application, result, configJson, readLog };
}

it('activates the update when the application has ended', async () => {
  const { start, application, result, configJson, readLog } = createSupervisor();
  expect(start({})).toBe(true);
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(existsSync(result)).toBe(false);
  application.kill();
  await expect.poll(readLog).toContain('finalize updater exited: rc=3');
  expect(readLog()).toMatch(/old process gone, running staged-only finalize\nsays hello/);
  expect(readFileSync(result, 'utf8')).toBe(configJson);
});

it('gives up when the application goes on, and does nothing elsewhere', async () => {
  const { start, result, readLog } = createSupervisor();
  expect([start({ platform: 'linux' }), start({ isPackaged: false })]).toEqual([false, false]);
  expect(readLog()).toBe('');
  expect(start({ waitLimitSeconds: 1 })).toBe(true);
  await expect.poll(readLog).toContain('aborting finalize to stay safe');
  expect(existsSync(result)).toBe(false);
});
