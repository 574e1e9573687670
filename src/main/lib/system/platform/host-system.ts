import { execFileSync } from 'node:child_process';
import { statSync } from 'node:fs';
import os from 'node:os';
import { type RunProgram, runProgram } from '../run-program.ts';

/** The facts and operations of the machine that the platform layer depends on. */
export interface HostSystem {
  environment: NodeJS.ProcessEnv;
  getUser: () => { homedir: string; username: string };
  /** Returns undefined when the file is missing or unreadable. */
  stat: (file: string) => { size: number; mtimeMs: number; ctimeMs: number } | undefined;
  runProgram: RunProgram;
  /** Blocks until the program ends and returns its output. Throws if it fails. */
  runSync: (
    file: string,
    args: string[],
    options?: { timeout?: number; env?: NodeJS.ProcessEnv },
  ) => string;
  now: () => number;
}

export const thisHost: HostSystem = {
  environment: process.env,
  getUser: () => os.userInfo(),
  stat(file) {
    try {
      return statSync(file);
    } catch {
      return undefined;
    }
  },
  runProgram,
  runSync: (file, args, options) =>
    execFileSync(file, args, {
      ...options,
      encoding: 'utf8',
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    }),
  now: () => Date.now(),
};
