import { readdir } from 'node:fs/promises';
import path from 'node:path';
import type { PluginFileTreeEntry } from '#shared/plugins/plugin-records.ts';
import { isSystemEntry } from './package-content.ts';

/** Lists the directories and regular files below the root, sorted by path. */
export async function buildPluginFileTree(root: string): Promise<PluginFileTreeEntry[]> {
  const entries: PluginFileTreeEntry[] = [];
  const visit = async (relative: string): Promise<void> => {
    for (const entry of await readdir(path.join(root, relative), { withFileTypes: true })) {
      if (isSystemEntry(entry.name)) continue;
      const entryPath = path.posix.join(relative, entry.name);
      if (entry.isFile()) entries.push({ path: entryPath, type: 'file' });
      if (!entry.isDirectory()) continue;
      entries.push({ path: entryPath, type: 'directory' });
      await visit(entryPath);
    }
  };
  await visit('');
  return entries.toSorted((a, b) => a.path.localeCompare(b.path));
}
