import { mkdir, readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { errorCode } from '#shared/errors.ts';
import { legacyManifestDirectory, sourceManifestDirectory } from './package/manifest.ts';

const manifestName = 'plugin.json';
const markerName = '.plugin-format.json';
const markerSchema = z.object({
  version: z.literal(1),
  sourceDirectory: z.literal(sourceManifestDirectory),
  /** The text of our own manifest before it was replaced by the converted one. */
  originalDovriManifest: z.string().optional(),
});

export type PluginFormatMarker = z.infer<typeof markerSchema>;

interface PluginFormat {
  source: string;
  legacy: string;
  marker: string;
  hasSource: boolean;
  hasLegacy: boolean;
  hasMarker: boolean;
}

/** Returns which manifests a plugin has, and whether it was converted. */
export async function inspect(pluginDir: string): Promise<PluginFormat> {
  if ((await kindOf(pluginDir)) !== 'directory') {
    throw new Error('Plugin directory does not exist');
  }
  for (const name of [sourceManifestDirectory, legacyManifestDirectory]) {
    if ((await kindOf(path.join(pluginDir, name))) === 'other') {
      throw new Error(`Plugin manifest directory is not a directory: ${name}`);
    }
  }
  const source = path.join(pluginDir, sourceManifestDirectory, manifestName);
  const legacy = path.join(pluginDir, legacyManifestDirectory, manifestName);
  const marker = path.join(pluginDir, markerName);
  const [hasSource, hasLegacy, hasMarker] = await Promise.all([
    pathExists(source),
    pathExists(legacy),
    pathExists(marker),
  ]);
  return { source, legacy, marker, hasSource, hasLegacy, hasMarker };
}

/** Gives a plugin that only has the legacy manifest one of our own, and records the conversion. */
export async function convertToSourceLayout(pluginDir: string): Promise<void> {
  const { source, legacy, marker, hasSource, hasLegacy } = await inspect(pluginDir);
  if (hasSource || !hasLegacy) return;
  await mkdir(path.dirname(source), { recursive: true });
  await writeFileAtomic(source, await readFile(legacy), { mode: 0o644 });
  const record: PluginFormatMarker = { version: 1, sourceDirectory: sourceManifestDirectory };
  await writeFileAtomic(marker, JSON.stringify(record, null, 2), { mode: 0o644 });
}

async function kindOf(file: string): Promise<'directory' | 'other' | undefined> {
  try {
    return (await stat(file)).isDirectory() ? 'directory' : 'other';
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
