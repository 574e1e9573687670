import { chmod, mkdir, readdir, readFile, realpath, stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import { CodedError } from '#shared/errors.ts';
import {
  lstatIfExists,
  normalizeRuntimePolicyPath,
  resolvePluginRuntimeContainedPath,
  resolveTrustedPluginRuntimePath,
} from '../runtime-paths.ts';
import { digestRuntimeFiles } from '../tree-digest.ts';

/** Says how a copy of a plugin differs from its source. Paths are relative to the plugin, with "/" separators. */
export interface PluginStagingPolicy {
  excludedRelativePaths: string[];
  /** The copy fails if one of these exists in the source. */
  expectedAbsentRelativePaths: string[];
  fileOverrides: ReadonlyMap<string, FileOverride>;
}

export interface FileOverride {
  content: Uint8Array;
  mode: number;
  /** The hex SHA-256 that the replaced source file must have. */
  expectedSourceDigest?: string;
}

/** "trusted" follows links in the source wherever they lead, "contained" only within the source. */
export type TreeTrust = 'trusted' | 'contained';

interface TreeFile {
  relativePath: string;
  sourcePath: string;
  mode: number;
}

/** Reports a file that was edited after the policy for it was made. */
export class PluginRuntimeFileChangedError extends CodedError {
  constructor(message?: string) {
    super('PLUGIN_RUNTIME_SOURCE_CHANGED', { message });
  }
}

export const emptyStagingPolicy: PluginStagingPolicy = {
  excludedRelativePaths: [],
  expectedAbsentRelativePaths: [],
  fileOverrides: new Map(),
};

const archiveRemains = ['__MACOSX', '.DS_Store'];
const concurrentReads = 8;

/** Returns the digest of a plugin's files. Each file's own digest stands for its content, to save memory. */
export async function digestPluginTree(
  root: string,
  trust: TreeTrust = 'trusted',
): Promise<string> {
  const files = await listTreeFiles(root, trust);
  return digestRuntimeFiles(
    await mapWithConcurrency(
      files,
      concurrentReads,
      async ({ relativePath, mode, sourcePath }) => ({
        relativePath,
        mode,
        content: Buffer.from(sha256Hex(await readFile(sourcePath)), 'hex'),
      }),
    ),
  );
}

/** Copies a plugin under the policy. The copy has no links. */
export async function copyPluginRuntimeTree(
  sourceRoot: string,
  targetRoot: string,
  policy: PluginStagingPolicy = emptyStagingPolicy,
  trust: TreeTrust = 'trusted',
): Promise<void> {
  const normalize = (relativePath: string): string =>
    normalizeRuntimePolicyPath(relativePath, 'policy path');
  const excluded = new Set(policy.excludedRelativePaths.map(normalize));
  const isExcluded = (relativePath: string): boolean => {
    const segments = relativePath.split('/');
    return segments.some((_, index) => excluded.has(segments.slice(0, index + 1).join('/')));
  };
  const overrides = new Map(
    Array.from(policy.fileOverrides, ([file, override]) => [normalize(file), override]),
  );
  for (const relativePath of policy.expectedAbsentRelativePaths) {
    if (await lstatIfExists(path.join(sourceRoot, relativePath))) throw changed(relativePath);
  }
  await mkdir(targetRoot, { recursive: true, mode: 0o700 });
  const files = await listTreeFiles(sourceRoot, trust);
  await mapWithConcurrency(files, concurrentReads, async ({ relativePath, sourcePath, mode }) => {
    const key = normalize(relativePath);
    if (isExcluded(key)) return;
    const source = await readFile(sourcePath);
    const override = overrides.get(key);
    overrides.delete(key);
    if (override?.expectedSourceDigest && sha256Hex(source) !== override.expectedSourceDigest) {
      throw changed(relativePath);
    }
    // The copy may be edited, and Windows refuses to replace a read-only file.
    const copy = { content: source, mode: mode | 0o200 };
    await writeCopy(path.join(targetRoot, relativePath), override ?? copy);
  });
  for (const [relativePath, override] of overrides) {
    // The file that was to be replaced is gone.
    if (override.expectedSourceDigest) throw changed(relativePath);
    await writeCopy(path.join(targetRoot, relativePath), override);
  }
}

async function writeCopy(file: string, { content, mode }: FileOverride): Promise<void> {
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
  await writeFile(file, content, { mode, flag: 'wx' });
  // The process's umask has reduced the mode.
  await chmod(file, mode);
}

/** Lists the regular files below the root in a fixed order. */
async function listTreeFiles(root: string, trust: TreeTrust): Promise<TreeFile[]> {
  const resolve =
    trust === 'trusted' ? resolveTrustedPluginRuntimePath : resolvePluginRuntimeContainedPath;
  const files: TreeFile[] = [];
  const visit = async (relative: string, ancestors: readonly string[]): Promise<void> => {
    const directory = path.join(root, relative);
    const realDirectory = await realpath(directory);
    // A link to a parent folder would never end.
    if (ancestors.includes(realDirectory)) return;
    const entries = await readdir(directory, { withFileTypes: true });
    entries.sort((a, b) => (a.name < b.name ? -1 : 1));
    for (const entry of entries) {
      if (archiveRemains.includes(entry.name)) continue;
      const relativePath = relative ? `${relative}/${entry.name}` : entry.name;
      const file = path.join(root, relativePath);
      const sourcePath = entry.isSymbolicLink() ? await resolve(root, file) : file;
      const found = entry.isSymbolicLink() ? await stat(sourcePath) : entry;
      if (found.isDirectory()) await visit(relativePath, [...ancestors, realDirectory]);
      if (!found.isFile()) continue;
      files.push({ relativePath, sourcePath, mode: (await stat(sourcePath)).mode & 0o777 });
    }
  };
  await visit('', []);
  return files;
}

function changed(relativePath: string): PluginRuntimeFileChangedError {
  return new PluginRuntimeFileChangedError(`The plugin's file has changed: ${relativePath}`);
}
