import {
  type ChildProcess,
  type ChildProcessWithoutNullStreams,
  spawn,
  type SpawnOptions,
} from 'node:child_process';
import { once } from 'node:events';
import type { Readable } from 'node:stream';
import { killProcessTree } from '#platform/system/process-tree.ts';
import { delay } from '#shared/async/abort.ts';
import { type OrphanWatchdog, orphanWatchdog } from '../orphan-watchdog.ts';
import { type ProcessRole, registerTaskChildProcess } from '../platform/task-process-roles.ts';
import { forceKillProcessTree } from './force-kill.ts';

interface Options extends Pick<SpawnOptions, 'cwd' | 'env' | 'stdio' | 'serialization'> {
  watchdog?: Pick<OrphanWatchdog, 'prepare' | 'add' | 'drop'>;
  /** Lists the program in the task manager. */
  role?: ProcessRole;
  /** True if the processes that the program leaves behind are watched until `release` instead of killed. */
  keepsGroup?: boolean;
  /** Replaces Node's own function, which does not find the scripts of Windows. */
  spawn?: (file: string, args: string[], options: SpawnOptions) => ChildProcess;
}

export interface ProcessExit {
  code: number | null;
  signal: string | null;
}

/** How long a program gets to exit after its input closes, and again after SIGTERM. */
const exitGraceMs = 700;
/** Another process may hold the pipes open, so the last output is awaited only this long. */
const outputDrainMs = 300;
const maxErrorTextLength = 2000;
const errorTextPauseMs = 5;

/**
 * Runs a program in a process group of its own. The group also ends if this process is killed. `Child` tells which
 * streams the program has.
 */
export class SupervisedProcess<Child extends ChildProcess = ChildProcessWithoutNullStreams> {
  readonly child: Child;
  /** Rejects with the system's error if the program cannot be started. */
  readonly started: Promise<unknown>;
  /** Resolves when the program has exited and its output has arrived, or if it could not be started. */
  readonly exited: Promise<ProcessExit>;
  readonly #watchdog: Pick<OrphanWatchdog, 'drop'>;
  #errorText = '';

  constructor(
    file: string,
    args: string[],
    {
      env = process.env,
      watchdog = orphanWatchdog,
      role,
      keepsGroup = false,
      spawn: start = spawn,
      ...options
    }: Options = {},
  ) {
    const child = start(file, [...fatalReportArguments(file), ...args], {
      ...options,
      env: { ...env, ...watchdog.prepare() },
      detached: process.platform !== 'win32',
      windowsHide: true,
    });
    this.child = child as Child;
    this.#watchdog = watchdog;
    if (child.pid !== undefined) watchdog.add(child.pid);
    if (role) registerTaskChildProcess(child, role);
    this.started = once(child, 'spawn');
    this.exited = new Promise((resolve) => {
      child.once('close', (code, signal) => resolve({ code, signal }));
      child.once('exit', (code, signal) => {
        if (!keepsGroup) this.#endGroup();
        setTimeout(resolve, outputDrainMs, { code, signal });
      });
      this.started.catch(() => resolve({ code: null, signal: null }));
    });
    // A failure is reported by `started` or `exited`, and input that a program did not read is lost with it.
    child.on('error', () => {});
    child.stdin?.on('error', () => {});
  }

  /** The end of the error output, from the first call of `collectErrorText` on. */
  get errorText(): string {
    return this.#errorText.trim();
  }

  /** Reads the error output and keeps its end. A program that floods it is slowed down. */
  collectErrorText(): void {
    const output = this.child.stderr as Readable | null;
    output?.setEncoding('utf8').on('data', (text: string) => {
      this.#errorText = (this.#errorText + text).slice(-maxErrorTextLength);
      output.pause();
      setTimeout(() => output.resume(), errorTextPauseMs);
    });
  }

  /** Closes the program's input, then asks its group to end, and then kills it. */
  async end(reason: string): Promise<void> {
    const { pid, stdin } = this.child;
    stdin?.end();
    if (await this.#exitsInTime()) return;
    killProcessTree(pid, 'SIGTERM');
    if (await this.#exitsInTime()) return;
    if (await forceKillProcessTree(pid, reason)) await this.exited;
  }

  /** Kills the program and its descendants at once. */
  kill(): void {
    const { pid, exitCode, signalCode } = this.child;
    // The id of an exited process may belong to another one.
    if (exitCode === null && signalCode === null) killProcessTree(pid);
  }

  /** Leaves the rest of the group alone from now on. */
  release(): void {
    if (this.child.pid !== undefined) this.#watchdog.drop(this.child.pid);
  }

  #endGroup(): void {
    // Its child processes may still be running. Windows has no groups, and may have used the id again.
    if (process.platform !== 'win32') killProcessTree(this.child.pid);
    this.release();
  }

  #exitsInTime(): Promise<boolean> {
    return Promise.race([this.exited.then(() => true), delay(exitGraceMs).then(() => false)]);
  }
}

/** Lets a child that runs on Node write a report when it runs out of memory, if this process does so too. */
function fatalReportArguments(file: string): string[] {
  const { reportOnFatalError, directory } = process.report;
  if (file !== process.execPath || !reportOnFatalError) return [];
  return ['--report-on-fatalerror', '--report-exclude-network', `--report-directory=${directory}`];
}
