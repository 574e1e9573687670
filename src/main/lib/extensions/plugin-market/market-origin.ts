import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { isRecord } from '#shared/json.ts';
import { packageSignature } from '../plugins/fingerprints.ts';
import { pluginMcpFileName, readPluginMcpFile } from '../plugins/package/connectors.ts';
import {
  findPluginManifest,
  readPluginManifest,
  writeManifest,
} from '../plugins/package/manifest.ts';
import { byproductNames } from '../skills/skill-directories.ts';

/** Records in a staged plugin which market plugin it is, and how its connectors were shipped. */
export async function writeMarketOrigin(staged: string, pluginId: string): Promise<void> {
  const file = await findPluginManifest(staged);
  const manifest = await readPluginManifest(staged);
  const servers = (await readPluginMcpFile(staged))?.mcpServers ?? {};
  const serverDigests = Object.fromEntries(
    Object.entries(servers).map(([name, entry]) => [name, canonicalJsonDigest(entry)]),
  );
  const contentDigest = await digestContent(staged);
  const dovriMarket = { pluginId, serverDigests, contentDigest };
  await writeManifest(file!, { ...manifest, dovriMarket }, '\n');
}

/** Returns whether the plugin's files are as they were installed. The manifest and the connectors do not count. */
export async function isUnchangedMarketPlugin(installed: string): Promise<boolean> {
  const { dovriMarket } = await readPluginManifest(installed).catch(() => ({ dovriMarket: null }));
  const recorded = isRecord(dovriMarket) ? dovriMarket.contentDigest : undefined;
  return recorded !== undefined && recorded === (await digestContent(installed));
}

/** Returns whether two versions of a plugin have the same files. The manifest and the connectors do not count. */
export async function haveSameFiles(version: string, other: string): Promise<boolean> {
  const digests = await Promise.all([version, other].map(digestContent));
  return digests[0] === digests[1];
}

/** The application rewrites manifests, and an update keeps the user's connector settings. */
function digestContent(directory: string): Promise<string> {
  return packageSignature(directory, ['plugin.json', pluginMcpFileName, ...byproductNames]);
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
