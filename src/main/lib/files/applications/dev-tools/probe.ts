import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { runProgram, type RunProgram } from '#main/lib/system/run-program.ts';

/** What discovery needs from the computer. */
export interface ProbeHost {
  env: NodeJS.ProcessEnv;
  home: string;
  runProgram: RunProgram;
  exists: (file: string) => boolean;
  listDirectory: (directory: string) => Promise<string[]>;
}

export function createProbeHost(): ProbeHost {
  return {
    env: process.env,
    home: homedir(),
    runProgram,
    exists: existsSync,
    listDirectory: (directory) => readdir(directory).catch(() => []),
  };
}

/** Returns a program's output, or null if it is missing, fails or takes too long. */
export async function execFileProbe(
  host: Pick<ProbeHost, 'runProgram'>,
  program: string,
  args: string[],
  maxOutput = 1024 * 1024,
): Promise<string | null> {
  const { exitCode, stdout } = await host.runProgram(program, args, { timeout: 5000, maxOutput });
  return exitCode === 0 ? stdout : null;
}
