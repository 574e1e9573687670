import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { findPluginManifest, pluginManifestLocations } from './manifest.ts';
import { invalidPackage } from './invalid-package.ts';

export interface PluginPackageRoot {
  pluginRoot: string;
  pluginJsonPath: string;
}

/** Finds the plugin in an unpacked archive: the directory itself, or one folder in it. Throws unless there is one. */
export async function findPluginPackageRoot(directory: string): Promise<PluginPackageRoot> {
  const entries = await readdir(directory, { withFileTypes: true });
  const folders = entries
    .filter(
      (entry) => entry.isDirectory() && !entry.name.startsWith('.') && entry.name !== '__MACOSX',
    )
    .map(({ name }) => path.join(directory, name));
  const found: PluginPackageRoot[] = [];
  for (const pluginRoot of [directory, ...folders]) {
    const pluginJsonPath = await findPluginManifest(pluginRoot);
    if (pluginJsonPath) found.push({ pluginRoot, pluginJsonPath });
  }
  if (found.length > 1) throw invalidPackage('Multiple plugin roots found in zip file');
  const [root] = found;
  if (!root) {
    const expected = pluginManifestLocations.join(' or ');
    const message = `Missing plugin.json in zip file. Expected ${expected}`;
    throw invalidPackage(message, 'PLUGIN_MANIFEST_MISSING');
  }
  return root;
}
