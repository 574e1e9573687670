import path from 'node:path';
import { inspectEntry } from '../files.ts';

const nativeExtensions = ['.COM', '.EXE', '.BAT', '.CMD'];
const commandName = /(?:^|[;|&({\n"'])[^\S\n]*([a-z][\w-]*)(?=[\s;|)}"']|$)/gi;

/** Finds the programs that a PowerShell command names. PowerShell cannot list `PATH` inside the sandbox. */
export function resolveVzxPowerShellNativeCommandAliases(
  command: string,
  directories: readonly string[],
  pathExt = '',
): { name: string; path: string }[] {
  const listed = pathExt
    .split(';')
    .map((entry) => entry.trim().toUpperCase())
    .filter((entry) => nativeExtensions.includes(entry));
  const extensions = (listed.length > 0 ? listed : nativeExtensions).map((extension) =>
    extension.toLowerCase(),
  );
  const names = new Set(Array.from(command.matchAll(commandName), (match) => match[1]!));
  return [...names].flatMap((name) => {
    const found = directories
      .flatMap((directory) => extensions.map((extension) => path.join(directory, name + extension)))
      .find((file) => {
        const stats = inspectEntry(file);
        return stats?.isFile() || stats?.isSymbolicLink();
      });
    return found ? { name, path: found } : [];
  });
}
