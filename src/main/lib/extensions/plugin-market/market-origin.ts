import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { isRecord } from '#shared/json.ts';
import { readPluginMcpFile } from '../plugins/package/connectors.ts';
import {
  findPluginManifest,
  readPluginManifest,
  writeManifest,
} from '../plugins/package/manifest.ts';

/** Records in a staged plugin which market plugin it is, and how its connectors were shipped. */
export async function writeMarketOrigin(staged: string, pluginId: string): Promise<void> {
  const file = await findPluginManifest(staged);
  const manifest = await readPluginManifest(staged);
  const servers = (await readPluginMcpFile(staged))?.mcpServers ?? {};
  const serverDigests = Object.fromEntries(
    Object.entries(servers).map(([name, entry]) => [name, canonicalJsonDigest(entry)]),
  );
  await writeManifest(file!, { ...manifest, dovriMarket: { pluginId, serverDigests } }, '\n');
}

/**
 * Returns the connector entries of an installed plugin that differ from those it was shipped with. An entry that
 * nobody has changed follows the new version.
 */
export async function readChangedServers(
  installed: string,
): Promise<Readonly<Record<string, unknown>> | undefined> {
  const servers = (await readPluginMcpFile(installed))?.mcpServers;
  if (!servers) return undefined;
  // An installation also repairs a plugin whose manifest is damaged.
  const { dovriMarket } = await readPluginManifest(installed).catch(() => ({ dovriMarket: null }));
  const recorded = isRecord(dovriMarket) ? dovriMarket.serverDigests : undefined;
  const digests = isRecord(recorded) ? recorded : {};
  return Object.fromEntries(
    Object.entries(servers).filter(([name, entry]) => digests[name] !== canonicalJsonDigest(entry)),
  );
}
