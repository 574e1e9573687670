import { existsSync } from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'vitest';

const packages = path.resolve(import.meta.dirname, '../../test-programs/node_modules');

/**
 * Returns the path of a file in one of the packages of `test-programs/`. When it is not installed, the test is
 * skipped with a hint, except under CI, where it fails.
 */
export function requireTestProgram(file: string, { skip }: Pick<TestContext, 'skip'>): string {
  const program = path.join(packages, file);
  if (existsSync(program)) return program;
  const hint = `${file} is missing. Run "npm ci" in test-programs/.`;
  if (process.env.CI) throw new Error(hint);
  return skip(hint);
}

/** Returns the path of a program that a system package installs. It skips or fails like `requireTestProgram`. */
export function requireSystemProgram(name: string, { skip }: Pick<TestContext, 'skip'>): string {
  const directories = (process.env.PATH ?? '').split(path.delimiter);
  const program = directories.map((directory) => path.join(directory, name)).find(existsSync);
  if (program) return program;
  const hint = `${name} is missing. Install the system package of that name.`;
  if (process.env.CI) throw new Error(hint);
  return skip(hint);
}
