import { spawn } from 'node:child_process';
import { homedir } from 'node:os';
import { killProcessTree } from '#platform/system/process-tree.ts';
import { errorMessage } from '#shared/errors.ts';

export type HealthCheckResult = { ok: true } | { ok: false; error: string };

interface Options {
  platform?: string;
  timeoutMs?: number;
}

const maxErrorLength = 2048;
const defaultTimeoutMs = 15_000;
/** A background process that the program has started may hold its error stream open for as long as it runs. */
const lastOutputMs = 500;

/** Runs an installed program once and returns whether it exits with 0. Never throws. */
export function runHealthCheck(
  command: string,
  args: readonly string[],
  { platform = process.platform, timeoutMs = defaultTimeoutMs }: Options = {},
): Promise<HealthCheckResult> {
  const home = homedir();
  const env = {
    PATH: process.env.PATH ?? '',
    HOME: home,
    ...(platform === 'win32' && { USERPROFILE: home }),
  };
  return new Promise((resolve) => {
    const cannotStart = (error: unknown): void =>
      resolve({ ok: false, error: `health check could not start: ${errorMessage(error)}` });
    try {
      const child = spawn(command, args, {
        env,
        stdio: ['ignore', 'ignore', 'pipe'],
        windowsHide: true,
        // A process group of its own lets the time limit end the program's children too.
        detached: platform !== 'win32',
      });
      const timer = setTimeout(() => killProcessTree(child.pid), timeoutMs);
      let tail = '';
      child.stderr.setEncoding('utf8').on('data', (text: string) => {
        tail = (tail + text).slice(-maxErrorLength);
      });
      child.once('error', (error) => {
        clearTimeout(timer);
        cannotStart(error);
      });
      child.once('exit', (code, signal) => {
        clearTimeout(timer);
        const outputTimer = setTimeout(() => child.stderr.destroy(), code === 0 ? 0 : lastOutputMs);
        child.once('close', () => {
          clearTimeout(outputTimer);
          if (code === 0) return resolve({ ok: true });
          const end = signal ? `signal ${signal}` : `code ${code}`;
          const output = tail.trim();
          const error = `health check exited with ${end}${output && `: ${output}`}`;
          return resolve({ ok: false, error });
        });
      });
    } catch (error) {
      cannotStart(error);
    }
  });
}
