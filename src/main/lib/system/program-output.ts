import type { RunOptions, RunProgram } from './run-program.ts';

/** Returns a program's standard output. Throws if the program is missing, fails or times out. */
export async function readProgramOutput(
  runProgram: RunProgram,
  file: string,
  args: string[],
  options?: RunOptions,
): Promise<string> {
  const { exitCode, stdout, stderr, timedOut } = await runProgram(file, args, options);
  if (exitCode === 0) return stdout;
  throw new Error(timedOut ? `${file} timed out` : `${file} failed: ${stderr.trim()}`);
}
