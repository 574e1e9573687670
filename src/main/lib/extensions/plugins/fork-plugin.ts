import { existsSync } from 'node:fs';
import { cp, readFile } from 'node:fs/promises';
import path from 'node:path';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { CodedError } from '#shared/errors.ts';
import type { JsonValue } from '#shared/json.ts';
import { placePlugin, type PlaceOptions } from './install-package.ts';
import { writeCustomizedPluginOrigin } from './origin-metadata.ts';
import { findPluginManifest, parseManifest, writeManifest } from './package/manifest.ts';
import { convertToSourceLayout } from './plugin-format.ts';
import type { PluginDirectory } from './plugin-roots.ts';

export interface ForkOptions extends Omit<PlaceOptions, 'folderName' | 'approvalSource'> {
  displayName: string;
  setupState?: JsonValue;
}

/** The blocks of a manifest that tie a plugin to its source, which would update or withdraw the copy. */
const originKeys = ['dovriMarket', 'dovriShare'];

/** Makes a copy that the user can change, and returns its folder name. */
export function copyPluginForCustomization(
  { directory, source }: PluginDirectory,
  { displayName, setupState, ...options }: ForkOptions,
): Promise<string> {
  // A copy would outlive the organisation's permission to use the plugin.
  if (source === 'enterprise') throw new CodedError('PLUGIN_MANAGED_BY_ORGANIZATION');
  return withTemporaryDirectory('plugin-copy-', async (temporary) => {
    const folderName = path.basename(directory);
    const copyName = findFreeName(options.root, folderName);
    const staged = path.join(temporary, copyName);
    await cp(directory, staged, { recursive: true, dereference: true });
    await convertToSourceLayout(staged);
    await renamePackage(staged, copyName);
    await writeCustomizedPluginOrigin(
      staged,
      { displayName, folderName },
      { setupState, clearVersion: true },
    );
    return placePlugin(staged, { ...options, folderName: copyName, approvalSource: 'market' });
  });
}

/** Commands are invoked by the package's name, so the copy needs its own. */
async function renamePackage(pluginDir: string, name: string): Promise<void> {
  const file = await findPluginManifest(pluginDir);
  const manifest = file && parseManifest(await readFile(file, 'utf8'));
  if (!manifest) throw new Error('Invalid plugin.json format');
  const kept = Object.entries(manifest).filter(([key]) => !originKeys.includes(key));
  await writeManifest(file, { ...Object.fromEntries(kept), name });
}

function findFreeName(root: string, folderName: string): string {
  const base = `${folderName}-custom`;
  for (let number = 1; ; number++) {
    const name = number === 1 ? base : `${base}-${number}`;
    if (!existsSync(path.join(root, name))) return name;
  }
}
