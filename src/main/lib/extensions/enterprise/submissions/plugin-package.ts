import { copyFile, mkdir, readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { unpackZip } from '#main/lib/system/unpack.ts';
import type {
  PluginCommandEntry,
  PluginConnectorRecord,
  PluginSkillEntry,
} from '#shared/plugins/plugin-records.ts';
import { findPluginPackageRoot } from '../../plugins/package/package-root.ts';
import { readPluginConnectors } from '../../plugins/package/connectors.ts';
import {
  legacyManifestDirectory,
  readPackageName,
  readPluginManifest,
  sourceManifestDirectory,
} from '../../plugins/package/manifest.ts';
import { scanPluginCommands, scanPluginSkills } from '../../plugins/package/package-content.ts';
import { copyPluginForOthers } from '../../plugins/package/published-copy.ts';
import { collectPackageFiles } from '../../plugins/package/package-files.ts';
import { readText } from '../market/records.ts';
import { listEntries, zipDirectory } from './zip-archive.ts';

/** What a plugin package contains and says of itself. */
export interface PluginInspection {
  packageName?: string;
  name: string;
  displayName?: string;
  displayNameCn?: string;
  displayNameEn?: string;
  description?: string;
  descriptionCn?: string;
  version?: string;
  readme?: string;
  readmeEn?: string;
  skills: PluginSkillEntry[];
  commands: PluginCommandEntry[];
  connectors: PluginConnectorRecord[];
}

const unpackLimits = { maxEntries: 4000, maxBytes: 128 * 1024 * 1024 };

/** Unpacks a zipped plugin into a temporary directory and inspects it. */
export function inspectLocalPackageFile(zipPath: string): Promise<PluginInspection> {
  return withTemporaryDirectory('enterprise-plugin-submission-', async (directory) => {
    const extracted = path.join(directory, 'extracted');
    await mkdir(extracted);
    await unpackZip(zipPath, extracted, unpackLimits);
    return inspectPluginPackage((await findPluginPackageRoot(extracted)).pluginRoot);
  });
}

export async function inspectPluginPackage(root: string): Promise<PluginInspection> {
  const manifest = await readPluginManifest(root);
  const [skills, commands, connectors, readme, readmeEn] = await Promise.all([
    scanPluginSkills(root),
    scanPluginCommands(root),
    readPluginConnectors(root, manifest),
    readDocument(path.join(root, 'README.md')),
    readDocument(path.join(root, 'README_EN.md')),
  ]);
  const read = (...names: string[]): string | undefined =>
    names.map((name) => readText(manifest[name])).find((text) => text !== undefined);
  return {
    packageName: readPackageName(manifest),
    name: manifest.name,
    displayName: read('displayName', 'display_name'),
    displayNameCn: read('displayNameCn', 'display_name_cn', 'name_zh'),
    displayNameEn: read('displayNameEn', 'display_name_en', 'name_en'),
    description: read('description'),
    descriptionCn: read('descriptionCn', 'descriptionZh', 'description_zh'),
    version: read('version'),
    readme,
    readmeEn,
    skills: skills.map(({ directory: _directory, ...skill }) => skill),
    commands,
    connectors,
  };
}

/** Zips an installed plugin without files that hold secrets or belong only to this computer. */
export function packPlugin(directory: string): Promise<Buffer> {
  return withTemporaryDirectory('enterprise-plugin-submission-', async (copy) => {
    await copyPluginForOthers(directory, copy);
    const entries = await Promise.all(
      (await collectPackageFiles(copy, true)).map(async ({ source, relative }) => ({
        name: relative,
        mode: (await stat(source)).mode,
      })),
    );
    return adaptToLegacyLayout(await zipDirectory(copy, entries));
  });
}

/** Adds the manifest of the older layout to a package that has only ours. Other packages are returned unchanged. */
export async function adaptToLegacyLayout(zipBuffer: Buffer): Promise<Buffer> {
  const { entries, hasNewManifest } = await listEntries(zipBuffer);
  if (!hasNewManifest) return zipBuffer;
  return withTemporaryDirectory('enterprise-plugin-submission-', async (directory) => {
    await unpackZip(zipBuffer, directory, unpackLimits);
    const { pluginRoot } = await findPluginPackageRoot(directory);
    const legacy = path.join(pluginRoot, legacyManifestDirectory, 'plugin.json');
    if (await stat(legacy).catch(() => undefined)) return zipBuffer;
    await mkdir(path.dirname(legacy), { recursive: true });
    await copyFile(path.join(pluginRoot, sourceManifestDirectory, 'plugin.json'), legacy);
    return zipDirectory(directory, entries);
  });
}

async function readDocument(file: string): Promise<string | undefined> {
  return (await readFile(file, 'utf8').catch(() => '')) || undefined;
}
