import { constants } from 'node:fs';
import { access, realpath, stat } from 'node:fs/promises';
import { posix } from 'node:path';
import { type RunProgram, runProgram } from '#main/lib/system/run-program.ts';
import { toHostPath } from './matching.ts';
import { type HostProgramPlatform, pathRules } from './preferences.ts';

interface Lookup {
  platform: HostProgramPlatform;
  cwd: string;
  env: Readonly<Record<string, string | undefined>>;
  /** Returns the real path of a file that may be executed. */
  findRunnable?: (candidate: string) => Promise<string | undefined>;
}

/** Finds the program that a command word names, as a shell would. Throws if there is none. */
export async function resolveExecutable(
  commandWord: string,
  { platform, cwd, env, findRunnable = findRunnableFile }: Lookup,
): Promise<{ executable: string; invocation: string }> {
  const rules = pathRules(platform);
  const word = toHostPath(commandWord, platform);
  const searchPath = Object.entries(env).find(([name]) => name.toUpperCase() === 'PATH')?.[1] ?? '';
  const directories = /[\\/]/.test(word) ? [''] : searchPath.split(rules.delimiter);
  const candidates = directories
    .map((directory) => rules.resolve(cwd, directory, word))
    .flatMap((file) =>
      platform === 'win32' && !rules.extname(file) ? [file, `${file}.exe`] : file,
    );
  for (const invocation of candidates) {
    const executable = await findRunnable(invocation);
    if (executable) return { executable, invocation };
  }
  throw new Error('Executable not found');
}

async function findRunnableFile(candidate: string): Promise<string | undefined> {
  try {
    const file = await realpath(candidate);
    // Windows has no execute permission; there this tests only that the file exists.
    await access(file, constants.X_OK);
    return (await stat(file)).isFile() ? file : undefined;
  } catch {
    return undefined;
  }
}

/** Returns the executable inside an application bundle that the user has picked, or any other path unchanged. */
export async function resolveMacHostProgramSelection(
  selected: string,
  run: RunProgram = runProgram,
): Promise<string> {
  if (!selected.endsWith('.app')) return selected;
  const contents = posix.join(selected, 'Contents');
  const { exitCode, stdout } = await run(
    '/usr/libexec/PlistBuddy',
    ['-c', 'Print :CFBundleExecutable', posix.join(contents, 'Info.plist')],
    { timeout: 5000, maxOutput: 8192 },
  );
  const name = stdout.trim();
  if (exitCode !== 0 || /^\.{0,2}$|[/\\\0]/.test(name))
    throw new Error('Invalid application executable');
  return posix.join(contents, 'MacOS', name);
}
