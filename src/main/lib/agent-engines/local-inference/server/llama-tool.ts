import { spawn } from 'node:child_process';
import { SupervisedProcess } from '#main/lib/system/lifecycle/child-process.ts';
import { DeadlineError, waitAtMost, withDeadline } from '#shared/async/deadline.ts';
import { CodedError } from '#shared/errors.ts';
import type { SpawnProgram } from './llama-runtime.ts';
import { drainDiagnostics } from './runtime-diagnostics.ts';

export interface ToolOptions {
  environment: Readonly<Record<string, string | undefined>>;
  timeoutMs: number;
  signal?: AbortSignal | undefined;
  spawn?: SpawnProgram | undefined;
  /** Called when a program that could not be ended in time has ended after all. */
  onLateExit?: () => void;
}

/** More than any listing or plan needs. The callers refuse what exceeds their own limits. */
const maxOutputLength = 128 * 1024;
const killTimeoutMs = 3000;

/**
 * Runs a program of the installed runtime and returns its output. Throws if it fails, and
 * `LOCAL_VULKAN_FIT_HELPER_STILL_RUNNING` if it outlives the time limit or an abort.
 */
export async function runLlamaTool(
  file: string,
  args: string[],
  { environment, timeoutMs, signal, spawn: start = spawn, onLateExit }: ToolOptions,
): Promise<{ stdout: string; stderr: string }> {
  signal?.throwIfAborted();
  const program = new SupervisedProcess(file, args, {
    env: environment,
    stdio: ['ignore', 'pipe', 'pipe'],
    spawn: start,
  });
  const output = { stdout: '', stderr: '' };
  const drains = (['stdout', 'stderr'] as const).map((channel) =>
    drainDiagnostics(program.child[channel], channel, (from, line) => {
      if (output[from].length < maxOutputLength) output[from] += `${line}\n`;
    }),
  );
  try {
    await program.started;
    const { code, signal: killedBy } = await withDeadline(timeoutMs, () => program.exited, {
      ...(signal && { signal }),
      what: 'A program of the local runtime',
    });
    for (const drain of drains) drain?.flush();
    if (code === 0) return output;
    const reason = output.stderr.trim().split('\n').at(-1) ?? '';
    throw new Error(`A program of the local runtime failed (${code ?? killedBy}): ${reason}`);
  } catch (error) {
    if (signal?.aborted || error instanceof DeadlineError) {
      program.kill();
      let hasExited = false;
      const exited = program.exited.then(() => (hasExited = true));
      await waitAtMost(killTimeoutMs, exited);
      if (!hasExited) {
        void exited.then(onLateExit);
        throw new CodedError('LOCAL_VULKAN_FIT_HELPER_STILL_RUNNING', { cause: error });
      }
    }
    throw error;
  } finally {
    for (const drain of drains) drain?.dispose();
  }
}
