import { createHash } from 'node:crypto';
import { readdir, readFile, readlink } from 'node:fs/promises';
import path from 'node:path';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AssertCurrent } from '#main/lib/system/claim-files/source-root.ts';
import { skillDocumentPath } from '../skills/skill-document.ts';
import { pluginMcpFileName } from './package/connectors.ts';

const concurrentReads = 4;

interface TreeEntry {
  name: string;
  kind: 'directory' | 'file' | 'link' | 'other';
}

/**
 * Returns a digest of the package's files and links. Files of the ignored names do not count. By default these are the
 * `.mcp.json` files, which hold the user's connector settings.
 */
export async function packageSignature(
  directory: string,
  ignored: readonly string[] = [pluginMcpFileName],
): Promise<string> {
  const hash = createHash('sha256').update('suite-manifest-v2\0');
  const entries = await listTree(directory, '', ignored);
  for (let start = 0; start < entries.length; start += concurrentReads) {
    const batch = entries.slice(start, start + concurrentReads);
    const contents = await Promise.all(batch.map((entry) => readContent(directory, entry)));
    for (const [index, { name, kind }] of batch.entries()) {
      // The lengths keep different trees from producing the same bytes.
      updateWithLength(hash, `${kind}:${name}`);
      const content = contents[index];
      if (content !== undefined) updateWithLength(hash, content);
    }
  }
  return hash.digest('hex');
}

interface NativeSkillEntry {
  folderName?: string;
  name: string;
  nameEn?: string;
  nameZh?: string;
  description: string;
  descriptionEn?: string;
  descriptionZh?: string;
  userInvocable?: boolean;
  version?: string;
  category?: string;
}

/** Returns an id that changes whenever an engine would load a different set of skills. */
export function createNativeSkillCatalogId(
  baseSkillsDir: string,
  entries: readonly NativeSkillEntry[],
  excludedSkillFolderNames: readonly string[],
  contentDigest?: string,
): string {
  const catalog = {
    schemaVersion: 2,
    baseSkillsDir: path.resolve(baseSkillsDir),
    entries: entries.map(toCatalogEntry).toSorted((a, b) => sortKey(a).localeCompare(sortKey(b))),
    excludedSkillFolderNames: [...new Set(excludedSkillFolderNames)].toSorted(),
    ...(contentDigest !== undefined && { contentDigest }),
  };
  return `native:${sha256Hex(JSON.stringify(catalog))}`;
}

interface EntryDigestOptions {
  /** Skills that are read from elsewhere, by folder name. */
  overrides?: Readonly<Record<string, string>>;
  log: CategoryLogger;
}

/** Returns a digest of the skills' documents. Throws if one cannot be read. */
export async function readOrdinarySkillEntryDigest(
  baseSkillsDir: string,
  folderNames: readonly string[],
  assertCurrent: AssertCurrent,
  { overrides = {}, log }: EntryDigestOptions,
): Promise<string> {
  const startedAt = performance.now();
  const names = [...new Set(folderNames)].toSorted();
  const pairs: [string, string][] = [];
  for (let start = 0; start < names.length; start += concurrentReads) {
    assertCurrent();
    const batch = names.slice(start, start + concurrentReads);
    const results = await Promise.allSettled(
      batch.map(async (name): Promise<[string, string]> => {
        const directory = Object.hasOwn(overrides, name)
          ? overrides[name]!
          : path.join(baseSkillsDir, name);
        return [name, sha256Hex(await readFile(skillDocumentPath(directory)))];
      }),
    );
    assertCurrent();
    for (const result of results) {
      if (result.status === 'rejected') throw result.reason;
      pairs.push(result.value);
    }
  }
  const durationMs = Math.round(performance.now() - startedAt);
  log.info('Prepared ordinary skill entry digest', { skillCount: names.length, durationMs });
  return sha256Hex(JSON.stringify(pairs));
}

async function listTree(
  root: string,
  parent: string,
  ignored: readonly string[],
): Promise<TreeEntry[]> {
  const found = await readdir(path.join(root, parent), { withFileTypes: true });
  const tree: TreeEntry[] = [];
  for (const entry of found.toSorted((a, b) => a.name.localeCompare(b.name))) {
    if (ignored.includes(entry.name)) continue;
    const name = path.join(parent, entry.name);
    if (entry.isDirectory()) {
      tree.push({ name, kind: 'directory' }, ...(await listTree(root, name, ignored)));
    } else {
      const other = entry.isSymbolicLink() ? 'link' : 'other';
      tree.push({ name, kind: entry.isFile() ? 'file' : other });
    }
  }
  return tree;
}

async function readContent(
  root: string,
  { name, kind }: TreeEntry,
): Promise<Buffer | string | undefined> {
  if (kind === 'file') return readFile(path.join(root, name));
  return kind === 'link' ? readlink(path.join(root, name)) : undefined;
}

function updateWithLength(hash: ReturnType<typeof createHash>, data: string | Buffer): void {
  hash.update(`${Buffer.byteLength(data)}:`).update(data);
}

function toCatalogEntry(entry: NativeSkillEntry) {
  return {
    folderName: entry.folderName ?? '',
    name: entry.name,
    nameEn: entry.nameEn ?? '',
    nameZh: entry.nameZh ?? '',
    description: entry.description,
    descriptionEn: entry.descriptionEn ?? '',
    descriptionZh: entry.descriptionZh ?? '',
    userInvocable: entry.userInvocable ?? null,
    version: entry.version ?? '',
    category: entry.category ?? '',
  };
}

function sortKey({ folderName, name }: { folderName: string; name: string }): string {
  return `${folderName}\0${name}`;
}
