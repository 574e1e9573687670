import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { expect, onTestFinished, test, vi } from 'vitest';
import { isRunning } from '#test/processes.ts';
import { createWindowsCliProcessControl } from './process-control.ts';
import { type CliRunOptions, runCli } from './run-cli.ts';

const run = async (script: string, options: Partial<CliRunOptions> = {}) => {
  const env = { PATH: process.env.PATH };
  const { stdout, stderr, ...rest } = await runCli('bash', ['-c', script], { env, ...options });
  return { ...rest, stdout: stdout.toString(), stderr: stderr.toString() };
};

test('a tool that misbehaves neither blocks its caller nor leaves a process behind', async () => {
  const ended = { exitCode: 0, stdout: 'x\n', truncated: false };
  // It leaves a program in the background.
  const left = await run('sleep 60 & echo $!');
  expect(left).toMatchObject({ exitCode: 0 });
  expect(left.error).toBeUndefined();
  expect(isRunning(Number(left.stdout))).toBe(false);
  // It starts a daemon, which keeps the output open.
  const daemon = await run(`read -r < <(setsid sh -c 'echo; exec sleep 20 >&2'); echo x`);
  expect(daemon).toMatchObject({ ...ended, error: 'CLI_OUTPUT_CLOSE_FAILED' });
  // It waits for a terminal.
  expect(await run('read -r line; [ -t 0 ] || echo x')).toMatchObject(ended);
  // It writes without end.
  const flood = await run('head -c 100000000 /dev/zero', { maxOutput: 1000 });
  expect(flood).toMatchObject({ exitCode: 0, truncated: true });
  expect(flood.stdout).toHaveLength(1000);
  // It ignores the request to end.
  const stopped = new AbortController();
  const stubborn = await run('trap "" TERM; echo x; while :; do sleep 1; done', {
    signal: stopped.signal,
    onOutput: () => stopped.abort(),
  });
  expect(stubborn).toMatchObject({ exitCode: 137, stdout: 'x\n', error: 'CLI_CANCELLED' });
  for (const script of ['sleep 60', 'trap "exit 0" TERM; sleep 60 & wait']) {
    expect(await run(script, { timeoutMs: 500 })).toMatchObject({
      exitCode: 143,
      error: 'CLI_TIMEOUT',
    });
  }
});

test('a tool that cannot start is reported, and one whose caller has gone does not start', async () => {
  const env = {};
  expect(await runCli('/missing/tool', [], { env })).toMatchObject({
    exitCode: 127,
    error: 'CLI_START_FAILED',
  });
  expect(await run('echo x', { signal: AbortSignal.abort() })).toMatchObject({
    exitCode: 143,
    stdout: '',
    error: 'CLI_CANCELLED',
  });
});

test('on Windows, a process tree that does not end is reported once, and its root is killed', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const output = { destroy: vi.fn<() => void>() };
  const child = Object.assign(new EventEmitter(), {
    pid: 1,
    exitCode: null,
    signalCode: null,
    stdout: output,
    stderr: output,
    kill: vi.fn<() => boolean>(),
  });
  const failures: unknown[] = [];
  const control = createWindowsCliProcessControl(
    child as unknown as ChildProcess,
    (...failure) => failures.push(failure),
    () => new Promise(() => {}),
  );
  control.stop();
  control.stop();
  await vi.advanceTimersByTimeAsync(3000);
  expect(failures).toEqual([['CLI_TERMINATION_FAILED', true]]);
  expect(child.kill).toHaveBeenCalledOnce();
  control.exited();
  await vi.advanceTimersByTimeAsync(1000);
  expect(failures).toHaveLength(2);
  expect(output.destroy).toHaveBeenCalledTimes(2);
  await control.closed();
});
