import path from 'node:path';
import type { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import { isPathInside } from '#platform/system/path-inside.ts';

/** Plain words, and no option with which "ls" follows links by itself. */
const look = /^\s*(?:pwd|cd [\w.][\w./-]*|ls(?: -[a-zA-KM-Z]+| [\w.][\w./-]*)*)\s*$/;
const maxPlaces = 20;

/** Whether it is one like "cd reports && ls -l", which leads nowhere but further down in the task's folder. */
export async function isReadOnly(
  command: string,
  { directory, taskFolder, files }: { directory: string; taskFolder: string; files: FileAccess },
): Promise<boolean> {
  const parts = command.split(/&&|;|\n/);
  if (command.includes('..') || !parts.every((part) => look.test(part))) return false;
  // Where a "cd" fails, what follows runs in the place before.
  const places = new Set([directory]);
  for (const part of parts) {
    const [program, ...words] = part.trim().split(/ +/);
    for (const word of words.filter((each) => !each.startsWith('-'))) {
      const targets = await Promise.all(
        Array.from(places, (place) => files.resolve(path.resolve(place, word)).catch(() => '/')),
      );
      if (!targets.every((target) => isPathInside(taskFolder, target))) return false;
      if (program === 'cd') for (const target of targets) places.add(target);
      if (places.size > maxPlaces) return false;
    }
  }
  return isPathInside(taskFolder, directory);
}
