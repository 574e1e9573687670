import { chmod, lstat, mkdir, readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { createFileAtomic } from '#main/lib/system/atomic-file.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { isMissingPathError, lstatIfExists } from '../runtime-paths.ts';
import { pluginManifestLocations } from '../../plugins/package/manifest.ts';

export const artifactMarkerName = '.complete';
/** The folder of an artifact that holds the plugin's files. */
export const artifactRootName = 'root';
export const objectDirectoryName = 'objects';
const objectNamePattern = /^[0-9a-f]{64}$/;

const markerSchema = z.looseObject({
  schemaVersion: z.number(),
  artifactId: z.string(),
  sourceTreeDigest: z.string(),
  policyVersion: z.number(),
});

/** Says from which source and under which rules a finished artifact was built. */
export type ArtifactMarker = z.infer<typeof markerSchema>;

/** Returns the marker of an artifact that is complete and as expected, or undefined. */
export async function readArtifactMarker(
  artifactDir: string,
  expected: ArtifactMarker,
): Promise<ArtifactMarker | undefined> {
  const markerFile = path.join(artifactDir, artifactMarkerName);
  try {
    const [directory, marker, root] = await Promise.all([
      lstat(artifactDir),
      lstat(markerFile),
      lstat(path.join(artifactDir, artifactRootName)),
    ]);
    if (!directory.isDirectory() || !marker.isFile() || !root.isDirectory()) return undefined;
    const found = markerSchema.safeParse(parseJson(await readFile(markerFile, 'utf8'))).data;
    const isExpected =
      found?.schemaVersion === expected.schemaVersion &&
      found.artifactId === expected.artifactId &&
      found.sourceTreeDigest === expected.sourceTreeDigest &&
      found.policyVersion === expected.policyVersion;
    return isExpected ? found : undefined;
  } catch (error) {
    if (isMissingPathError(error)) return undefined;
    throw error;
  }
}

/** Makes a sealed tree writable again, so that it can be removed. */
export async function makeTreeWritable(directory: string): Promise<void> {
  try {
    await chmod(directory, 0o700);
    for (const entry of await readdir(directory, { withFileTypes: true })) {
      const file = path.join(directory, entry.name);
      if (entry.isDirectory()) await makeTreeWritable(file);
      else if (entry.isFile()) await chmod(file, 0o600).catch(() => {});
    }
  } catch (error) {
    if (!isMissingPathError(error)) throw error;
  }
}

/** Makes every file and directory read-only. */
export async function sealArtifactTree(directory: string): Promise<void> {
  for (const entry of await readdir(directory, { withFileTypes: true })) {
    const file = path.join(directory, entry.name);
    if (entry.isDirectory()) await sealArtifactTree(file);
    else if (entry.isFile()) await chmod(file, (await lstat(file)).mode & 0o777 & ~0o222);
  }
  await chmod(directory, 0o555);
}

/** Returns the names in the manifests of an artifact's plugin. Unreadable manifests are skipped. */
export async function readLegacyManifestPackageNames(artifactDir: string): Promise<string[]> {
  const names: string[] = [];
  for (const location of pluginManifestLocations) {
    const file = path.join(artifactDir, artifactRootName, location);
    const manifest = parseJson(await readFile(file, 'utf8').catch(() => ''));
    const name = isRecord(manifest) && typeof manifest.name === 'string' && manifest.name.trim();
    if (name) names.push(name);
  }
  return names;
}

export interface ArtifactEntry {
  artifactId: string;
  targetRoot: string;
}

export function artifactDirectory(cacheRoot: string, artifactId: string): string {
  return path.join(path.resolve(cacheRoot), objectDirectoryName, artifactId);
}

export async function listObjectDirectoryEntries(cacheRoot: string): Promise<ArtifactEntry[]> {
  const root = path.resolve(cacheRoot);
  try {
    const entries = await readdir(path.join(root, objectDirectoryName), { withFileTypes: true });
    return entries
      .filter((entry) => entry.isDirectory() && objectNamePattern.test(entry.name))
      .map(({ name }) => ({ artifactId: name, targetRoot: artifactDirectory(root, name) }))
      .filter(({ targetRoot }) => isPathInside(root, targetRoot));
  } catch (error) {
    if (isMissingPathError(error)) return [];
    throw error;
  }
}

/** Creates a file that only the user can read. Throws if it exists with another content. */
export async function writePrivateFile(file: string, content: string): Promise<void> {
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
  const matches = async (): Promise<boolean> => {
    if ((await readFile(file, 'utf8')) === content) return true;
    throw new Error('OpenCode adapter data path content mismatch');
  };
  if ((await lstatIfExists(file)) && (await matches())) return;
  if (!(await createFileAtomic(file, content))) await matches();
}
