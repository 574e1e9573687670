import path from 'node:path';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { readBoundedFile } from '#main/lib/system/claim-files/bounded-read.ts';
import {
  readClaimPhysicalStat,
  readClaimRegularFileStatAsync,
  readDirectoryBounded,
} from '#main/lib/system/claim-files/regular-file.ts';
import type { AssertCurrent } from '#main/lib/system/claim-files/source-root.ts';
import { errorCode } from '#shared/errors.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import { type PluginManifest, parseManifest, pluginManifestLocations } from './package/manifest.ts';
import { pluginManagementDirectories } from './plugin-roots.ts';

const personalPluginKinds = ['plugins', 'plugins-custom'] as const;

export interface PersonalPluginSource {
  kind: (typeof personalPluginKinds)[number];
  folder: string;
}

/** These failures concern the whole disk or migration, and not one plugin. */
const fatalCodes = new Set([
  'CLAIM_INTERRUPTED',
  'CLAIM_SOURCE_LINK_CYCLE',
  'CLAIM_SOURCE_ROOT_CHANGED',
  'EDQUOT',
  'EIO',
  'EMFILE',
  'ENFILE',
  'ENOSPC',
  'EROFS',
]);

/**
 * Lists the plugins in the directories that all accounts shared before identities were separated. The organisations'
 * plugins are left out.
 */
export async function listPersonalPluginSourcesBatched(
  sdkRoot: string,
  assertCurrent: AssertCurrent,
): Promise<PersonalPluginSource[]> {
  const sources: PersonalPluginSource[] = [];
  for (const kind of personalPluginKinds) {
    const root = PathManager.sharedSdkResourceDirectory(sdkRoot, kind);
    for (const folder of await listCandidates(root, kind, assertCurrent)) {
      const directory = path.join(root, folder);
      if (await isPersonalPlugin(directory, assertCurrent)) sources.push({ kind, folder });
    }
  }
  return sources;
}

async function listCandidates(
  root: string,
  kind: PersonalPluginSource['kind'],
  assertCurrent: AssertCurrent,
): Promise<string[]> {
  try {
    assertCurrent();
    if ((await readClaimPhysicalStat(root, assertCurrent)).isSymbolicLink()) return [];
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
  const entries = await readDirectoryBounded(root, assertCurrent);
  assertCurrent();
  return entries
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => name)
    .filter((name) => validateFolderName(name) && !name.startsWith('.'))
    .filter((name) => kind === 'plugins-custom' || !pluginManagementDirectories.includes(name));
}

async function isPersonalPlugin(directory: string, assertCurrent: AssertCurrent): Promise<boolean> {
  const manifests: PluginManifest[] = [];
  for (const location of pluginManifestLocations) {
    const file = path.join(directory, location);
    try {
      assertCurrent();
      await readClaimRegularFileStatAsync(file, assertCurrent);
      const text = (await readBoundedFile(file, null, assertCurrent)).toString('utf8');
      const manifest = parseManifest(text);
      if (!manifest || !isPersonalManifest(manifest)) return false;
      manifests.push(manifest);
    } catch (error) {
      assertCurrent();
      if (errorCode(error) === 'ENOENT') continue;
      if (fatalCodes.has(errorCode(error) ?? '')) throw error;
      return false;
    }
  }
  return manifests.length > 0;
}

function isPersonalManifest(manifest: PluginManifest): boolean {
  return !Object.hasOwn(manifest, 'dovriEnterprise');
}
