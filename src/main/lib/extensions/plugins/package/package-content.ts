import { lstat, readdir, readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { decodeText } from '#shared/decode-text.ts';
import { errorCode } from '#shared/errors.ts';
import type { PluginCommandEntry, PluginSkillEntry } from '#shared/plugins/plugin-records.ts';
import { readSkillText, skillDocumentPath } from '../../skills/skill-document.ts';
import { parsePluginFrontmatter, parseSkillMd } from './frontmatter.ts';

const systemEntries = new Set(['__MACOSX', '.DS_Store']);

/** Returns whether the entry is an artefact of another system's archiver, and not part of a package. */
export function isSystemEntry(name: string): boolean {
  return systemEntries.has(name);
}

/** Returns whether the name of a folder or file in a plugin can be used in a path. */
export function isValidEntryName(name: string): boolean {
  return name !== '' && !isSystemEntry(name) && !/\.\.|[/\\\0]|^\.$/.test(name);
}

export interface LocatedSkill extends PluginSkillEntry {
  directory: string;
}

export interface LocatedCommand extends PluginCommandEntry {
  file: string;
}

/** Lists the skills in the plugin's `skills` folder, sorted by name. Unreadable ones are left out. */
export async function scanPluginSkills(
  pluginDir: string,
  { followLinks = false } = {},
): Promise<LocatedSkill[]> {
  const root = path.join(pluginDir, 'skills');
  const skills = await mapEntries(root, async (folderName) => {
    const directory = path.join(root, folderName);
    const found = followLinks ? await stat(directory) : await lstat(directory);
    return found.isDirectory() ? readSkillFolder(directory) : undefined;
  });
  return skills.toSorted(byName);
}

/** Lists the commands in the plugin's `commands` folder, sorted by name. Unreadable ones are left out. */
export async function scanPluginCommands(pluginDir: string): Promise<PluginCommandEntry[]> {
  return (await scanCommandFiles(pluginDir)).map(({ file: _file, ...command }) => command);
}

export async function scanCommandFiles(pluginDir: string): Promise<LocatedCommand[]> {
  const root = path.join(pluginDir, 'commands');
  const commands = await mapEntries(root, async (fileName) => {
    const file = path.join(root, fileName);
    const isCommand = fileName.endsWith('.md') && (await lstat(file)).isFile();
    return isCommand ? readCommandFile(file) : undefined;
  });
  return commands.toSorted(byName);
}

/** Throws if the folder has no readable SKILL.md. */
export async function readSkillFolder(directory: string): Promise<LocatedSkill> {
  const folderName = path.basename(directory);
  const fields = parseSkillMd(await readSkillText(skillDocumentPath(directory)));
  return { ...fields, name: fields.name || folderName, folderName, directory };
}

export async function readCommandFile(file: string): Promise<LocatedCommand> {
  const fields = parsePluginFrontmatter(await decodeText(await readFile(file)));
  return {
    name: path.basename(file, '.md'),
    nameEn: fields.get('name_en'),
    description: fields.get('description'),
    descriptionZh: fields.get('description_zh'),
    descriptionEn: fields.get('description_en'),
    argumentHint: fields.get('argument-hint'),
    fileName: path.basename(file),
    file,
  };
}

export function byName(a: { name: string }, b: { name: string }): number {
  return a.name.localeCompare(b.name);
}

/** Reads the usable entries of a directory. A missing directory has none, and entries that fail are left out. */
async function mapEntries<Entry>(
  directory: string,
  read: (name: string) => Promise<Entry | undefined>,
): Promise<Entry[]> {
  const names = await readdir(directory).catch((error: unknown) => {
    if (['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '')) return [];
    throw error;
  });
  const entries = await Promise.all(
    names.filter(isValidEntryName).map((name) => read(name).catch(() => undefined)),
  );
  return entries.flatMap((entry) => (entry === undefined ? [] : [entry]));
}
