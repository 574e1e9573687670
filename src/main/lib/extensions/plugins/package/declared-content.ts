import { readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { decodeText } from '#shared/decode-text.ts';
import { assertPlainNames } from '#shared/package-names.ts';
import { skillDocumentPath } from '../../skills/skill-document.ts';
import { readPluginConnectors } from './connectors.ts';
import {
  expandBareName,
  findDeclaredPath,
  type PluginContentKind,
  resolveDeclaredPluginPath,
} from './declared-paths.ts';
import { readFrontmatterName } from './frontmatter.ts';
import { type PluginManifest, readPluginManifest } from './manifest.ts';
import {
  byName,
  type LocatedCommand,
  type LocatedSkill,
  readCommandFile,
  readSkillFolder,
  scanCommandFiles,
  scanPluginSkills,
} from './package-content.ts';
import { invalidPackage } from './invalid-package.ts';

/** Returns the manifest of a package that may be installed. Throws if something that it declares is missing. */
export async function validatePluginPackage(
  pluginDir: string,
): Promise<PluginManifest & { name: string }> {
  const manifest = await readPluginManifest(pluginDir);
  const connectors = await readPluginConnectors(pluginDir, manifest);
  const { name, displayName, displayNameCn, displayNameEn } = manifest;
  assertPlainNames([name, displayName, displayNameCn, displayNameEn]);
  assertPlainNames(connectors.flatMap((connector) => [connector.id, connector.name]));
  await validateAndCollectSkills(pluginDir, manifest);
  await validateAndCollectCommands(pluginDir, manifest);
  return manifest;
}

/** Returns the declared skills. Throws for the first one that is missing or invalid. */
export function validateAndCollectSkills(
  pluginDir: string,
  manifest: PluginManifest,
): Promise<{ name: string }[]> {
  return collectDeclared(pluginDir, manifest, 'skills', async (fullPath, entry) => {
    if (!(await stat(fullPath)).isDirectory()) {
      throw invalidPackage(`Plugin skill path is not a directory: ${entry}`);
    }
    const document = skillDocumentPath(fullPath);
    if (!(await pathExists(document)))
      throw invalidPackage(`Plugin skill SKILL.md not found: ${entry}`);
    return { document, fallbackName: path.basename(fullPath) };
  });
}

/** Returns the declared commands. Throws for the first one that is missing or invalid. */
export function validateAndCollectCommands(
  pluginDir: string,
  manifest: PluginManifest,
): Promise<{ name: string }[]> {
  return collectDeclared(pluginDir, manifest, 'commands', async (fullPath, entry) => {
    if (!(await stat(fullPath)).isFile()) {
      throw invalidPackage(`Plugin command path is not a file: ${entry}`);
    }
    return { document: fullPath, fallbackName: path.parse(fullPath).name };
  });
}

/**
 * Lists an installed plugin's skills, sorted by name: those of its `skills` folder and those that the manifest declares
 * elsewhere. Unusable ones are left out.
 */
export async function listPluginSkills(
  pluginDir: string,
  manifest: PluginManifest,
): Promise<LocatedSkill[]> {
  const scanned = await scanPluginSkills(pluginDir, { followLinks: true });
  const declared = await readDeclared(pluginDir, manifest, 'skills', readSkillFolder);
  return uniqueBy([...scanned, ...declared], ({ folderName }) => folderName).toSorted(byName);
}

/** Lists an installed plugin's commands by the same rules. */
export async function listPluginCommands(
  pluginDir: string,
  manifest: PluginManifest,
): Promise<LocatedCommand[]> {
  const scanned = await scanCommandFiles(pluginDir);
  const declared = await readDeclared(pluginDir, manifest, 'commands', readCommandFile);
  return uniqueBy([...scanned, ...declared], ({ fileName }) => fileName).toSorted(byName);
}

async function collectDeclared(
  pluginDir: string,
  manifest: PluginManifest,
  kind: PluginContentKind,
  check: (fullPath: string, entry: string) => Promise<{ document: string; fallbackName: string }>,
): Promise<{ name: string }[]> {
  const collected: { name: string }[] = [];
  for (const entry of listEntries(manifest, kind)) {
    const found = findDeclaredPath(pluginDir, expandBareName(entry, kind));
    if (!found) throw invalidPackage('Plugin package contains invalid declared path');
    if (!(await pathExists(found.fullPath))) {
      const noun = kind === 'skills' ? 'skill' : 'command';
      throw invalidPackage(`Plugin ${noun} path not found: ${entry}`);
    }
    const { document, fallbackName } = await check(found.fullPath, entry);
    const text = await readFile(document)
      .then(decodeText)
      .catch(() => '');
    collected.push({ name: readFrontmatterName(text) ?? fallbackName });
  }
  return collected;
}

async function readDeclared<Content>(
  pluginDir: string,
  manifest: PluginManifest,
  kind: PluginContentKind,
  read: (fullPath: string) => Promise<Content>,
): Promise<Content[]> {
  const contents = listEntries(manifest, kind).map(async (entry) => {
    try {
      const declared = expandBareName(entry, kind);
      return await read(resolveDeclaredPluginPath(pluginDir, declared, kind).fullPath);
    } catch {
      return undefined;
    }
  });
  return (await Promise.all(contents)).filter((content) => content !== undefined);
}

/** Many manifests name the usual folder itself, as in "./skills/". It is read anyway. */
function listEntries(manifest: PluginManifest, kind: PluginContentKind): string[] {
  const declared: unknown[] = Array.isArray(manifest[kind]) ? manifest[kind] : [];
  return declared.filter(
    (entry): entry is string =>
      typeof entry === 'string' &&
      entry.trim() !== '' &&
      ![`./${kind}`, `./${kind}/`, `${kind}/`].includes(entry.trim()),
  );
}

function uniqueBy<Item>(items: readonly Item[], keyOf: (item: Item) => string): Item[] {
  const byKey = new Map<string, Item>();
  for (const item of items) if (!byKey.has(keyOf(item))) byKey.set(keyOf(item), item);
  return Array.from(byKey.values());
}
