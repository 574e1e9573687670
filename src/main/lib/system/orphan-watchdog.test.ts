import { execFile } from 'node:child_process';
import { expect, test } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { isRunning } from '#test/processes.ts';

const crashWhileSpawning = `
  import { spawn } from 'node:child_process';
  import { writeSync } from 'node:fs';
  import { OrphanWatchdog } from ${JSON.stringify(new URL('./orphan-watchdog.ts', import.meta.url))};
  const env = { ...process.env, ...new OrphanWatchdog().prepare() };
  const child = spawn('sleep', ['60'], { env, detached: true, stdio: 'ignore' });
  writeSync(1, String(child.pid));
  process.kill(process.pid, 'SIGKILL');
`;

test.runIf(process.platform === 'linux')(
  'kills a child whose parent died before it could register it',
  async () => {
    const args = ['--import=tsx', '--input-type=module', '--eval', crashWhileSpawning];
    const pid = await new Promise<number>((resolve) =>
      execFile(process.execPath, args, (_killed, output) => resolve(Number(output))),
    );
    expect(pid).toBeGreaterThan(0);
    await eventually(() => isRunning(pid)).toBe(false);
  },
);
