import { lstat, readFile } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { invalidPackage } from './invalid-package.ts';

export type PluginManifest = Record<string, unknown>;

/** The directory of our own manifest format. Conversions write it. */
export const sourceManifestDirectory = '.dovri-plugin';
export const legacyManifestDirectory = '.claude-plugin';

/** Where a plugin's manifest may be, relative to its folder. The first that exists is used. */
export const pluginManifestLocations = [
  `${sourceManifestDirectory}/plugin.json`,
  `${legacyManifestDirectory}/plugin.json`,
] as const;

const routePart = /^[\p{L}\p{Nd}_.-]+$/u;

/** Returns the path of the plugin's manifest, or undefined if it has none. */
export async function findPluginManifest(pluginDir: string): Promise<string | undefined> {
  for (const location of pluginManifestLocations) {
    const file = path.join(pluginDir, location);
    try {
      await lstat(file);
      return file;
    } catch (error) {
      if (!isMissing(error)) throw error;
    }
  }
  return undefined;
}

/** Returns the manifest. Throws an error whose message says what is wrong with it. */
export async function readPluginManifest(
  pluginDir: string,
): Promise<PluginManifest & { name: string }> {
  const file = await findPluginManifest(pluginDir).catch(() => {
    throw invalidPackage('Invalid plugin.json format');
  });
  if (!file) throw invalidPackage('Plugin package is missing plugin.json');
  const manifest = parseManifest(await readFile(file, 'utf8').catch(() => ''));
  if (!manifest) throw invalidPackage('Invalid plugin.json format');
  const { name } = manifest;
  if (typeof name !== 'string' || name === '') {
    throw invalidPackage("plugin.json must contain a 'name' field");
  }
  return { ...manifest, name };
}

export function parseManifest(text: string): PluginManifest | undefined {
  const manifest = parseJson(text.replace(/^\uFEFF/, ''));
  return isRecord(manifest) ? manifest : undefined;
}

/** Returns the name by which the plugin's commands are invoked, if its manifest has one that fits. */
export function readPackageName({ name }: PluginManifest): string | undefined {
  return typeof name === 'string' && routePart.test(name.trim()) ? name.trim() : undefined;
}

/** Replaces the manifest atomically. Keys that we do not know must still be in `manifest`. */
export async function writeManifest(
  file: string,
  manifest: PluginManifest,
  ending = '',
): Promise<void> {
  await writeFileAtomic(file, JSON.stringify(manifest, null, 2) + ending, { mode: 0o644 });
}

function isMissing(error: unknown): boolean {
  return ['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '');
}
