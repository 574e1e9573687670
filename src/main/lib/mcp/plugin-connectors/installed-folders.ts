import { readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import {
  getPluginDirectories,
  type PluginDirectories,
  pluginManagementDirectories,
} from '#main/lib/extensions/plugins/plugin-roots.ts';
import { errorCode } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

/**
 * Returns the folder names of all installed plugins, including the organisation's. Throws if a directory cannot be
 * read, because its plugins would otherwise count as removed.
 */
export async function listInstalledPluginFolders(
  scope: LocalIdentityScope,
  directories: PluginDirectories = getPluginDirectories(),
): Promise<ReadonlySet<string>> {
  const { custom, market } = directories.personalRoots(scope);
  const extensions = path.dirname(directories.extensionPath(scope, 'plugin'));
  const [own, organization, fromMarket] = await Promise.all(
    [custom, extensions, market].map(listFolders),
  );
  const managed = new Set(pluginManagementDirectories);
  return new Set([...own!, ...organization!, ...fromMarket!.filter((name) => !managed.has(name))]);
}

async function listFolders(root: string): Promise<string[]> {
  const names = await readdir(root).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  });
  const folders = await Promise.all(
    names.map(async (name) => {
      if (name.startsWith('.')) return [];
      const found = await stat(path.join(root, name)).catch(() => undefined);
      return found?.isDirectory() ? [name] : [];
    }),
  );
  return folders.flat();
}
