import path from 'node:path';
import { readMarketPluginId, listMarketFolders } from './installed-plugins.ts';
import { type PluginManifest, readPluginManifest } from './package/manifest.ts';

export interface IndexedPlugin {
  folderName: string;
  pluginDir: string;
  meta: PluginManifest;
}

/** Finds installed market plugins by their market id, the key of their name, and their folder. */
export interface InstalledMarketPluginIndex {
  byMarketId: Map<string, IndexedPlugin>;
  byIdentityKey: Map<string, IndexedPlugin>;
  byFolderName: Map<string, IndexedPlugin>;
}

/** Returns the key under which spellings of one plugin name are the same, or undefined for a name without any. */
export function toPluginIdentityKey(name: unknown): string | undefined {
  if (typeof name !== 'string') return undefined;
  return (
    name
      .normalize('NFKC')
      .toLowerCase()
      .replaceAll(/[\s_-]+/g, '') || undefined
  );
}

export async function buildMarketPluginIndex(
  marketRoot: string,
): Promise<InstalledMarketPluginIndex> {
  const index: InstalledMarketPluginIndex = {
    byMarketId: new Map(),
    byIdentityKey: new Map(),
    byFolderName: new Map(),
  };
  for (const folderName of await listMarketFolders(marketRoot)) {
    const pluginDir = path.join(marketRoot, folderName);
    const meta = await readPluginManifest(pluginDir).catch(() => undefined);
    if (!meta) continue;
    const plugin = { folderName, pluginDir, meta };
    index.byFolderName.set(folderName, plugin);
    const marketId = readMarketPluginId(meta);
    if (marketId !== undefined) index.byMarketId.set(marketId, plugin);
    const key = toPluginIdentityKey(meta.name);
    if (key !== undefined && !index.byIdentityKey.has(key)) index.byIdentityKey.set(key, plugin);
  }
  return index;
}
