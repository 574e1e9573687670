import path from 'node:path';
import type { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import { isPathInside } from '#platform/system/path-inside.ts';

/** Matches pwd, cd and ls with plain arguments. "ls -L" is excluded because it follows links. */
const listingCommand = /^\s*(?:pwd|cd [\w.][\w./-]*|ls(?: -[a-zA-KM-Z]+| [\w.][\w./-]*)*)\s*$/;
const maxFolders = 20;

/** Returns whether a command such as "cd reports && ls -l" only lists files inside the task's folder. */
export async function isReadOnly(
  command: string,
  { directory, taskFolder, files }: { directory: string; taskFolder: string; files: FileAccess },
): Promise<boolean> {
  const parts = command.split(/&&|;|\n/);
  if (command.includes('..') || !parts.every((part) => listingCommand.test(part))) return false;
  // If a "cd" fails, the rest runs in the previous folder, so every possible folder is checked.
  const folders = new Set([directory]);
  for (const part of parts) {
    const [program, ...words] = part.trim().split(/ +/);
    for (const word of words.filter((each) => !each.startsWith('-'))) {
      const targets = await Promise.all(
        Array.from(folders, (place) => files.resolve(path.resolve(place, word)).catch(() => '/')),
      );
      if (!targets.every((target) => isPathInside(taskFolder, target))) return false;
      if (program === 'cd') for (const target of targets) folders.add(target);
      if (folders.size > maxFolders) return false;
    }
  }
  return isPathInside(taskFolder, directory);
}
