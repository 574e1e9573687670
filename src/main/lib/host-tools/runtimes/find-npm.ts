import path from 'node:path';
import { pathExists } from '#main/lib/system/path-exists.ts';

interface Environment {
  environment: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  exists?: (file: string) => Promise<boolean>;
}

/** Returns the program and the first arguments that start npm, or undefined if it is not installed. */
export async function findNpm({
  environment,
  platform = process.platform,
  exists = pathExists,
}: Environment): Promise<string[] | undefined> {
  const isWindows = platform === 'win32';
  const rules = isWindows ? path.win32 : path.posix;
  const [, directories = ''] =
    Object.entries(environment).findLast(([name]) => name.toUpperCase() === 'PATH') ?? [];
  for (const directory of directories.split(rules.delimiter)) {
    if (!rules.isAbsolute(directory)) continue;
    // Windows starts command scripts only through a shell, so the script's own program is used there.
    const command = isWindows
      ? [
          rules.join(directory, 'node.exe'),
          rules.join(directory, 'node_modules/npm/bin/npm-cli.js'),
        ]
      : [rules.join(directory, 'npm')];
    const found = await Promise.all(command.map(exists));
    if (found.every(Boolean)) return command;
  }
  return undefined;
}
