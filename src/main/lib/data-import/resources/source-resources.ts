import path from 'node:path';
import { parsePublishedDocument } from '#main/lib/extensions/plugins/package/frontmatter.ts';
import { readPluginManifest } from '#main/lib/extensions/plugins/package/manifest.ts';
import {
  parseSkillMd,
  readNamedSkillMd,
  type SkillDocument,
  skillDocumentPath,
  stringifyFrontmatter,
} from '#main/lib/extensions/skills/skill-document.ts';
import { toFolderName } from '#shared/skills/folder-name.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import { listEntries } from '../foreign-data/files.ts';

/** The folder of a skill or plugin in the source. */
export interface ResourceFolder {
  /** Its name there identifies it. */
  directory: string;
  name: string;
  /** The name that the folder gets here. It is empty if the skill or plugin could never work here. */
  folderName: string;
  /** True for a skill that the user has switched off there. */
  isSwitchedOff?: boolean;
}

/** What a product has besides tasks and memory. */
export interface SourceResources {
  skills: readonly ResourceFolder[];
  plugins: readonly ResourceFolder[];
  /** The file that configures its connectors. It may not exist. */
  connectorFile?: string;
  /** Replaces the plain copy of a skill's folder. */
  stageSkill?: (sourceDirectory: string, stagedDirectory: string) => Promise<void>;
}

export const noResources: SourceResources = { skills: [], plugins: [] };

/** Lists the skills in a folder that has one folder for each. Links are left out. */
export async function listSkillFolders(root: string): Promise<ResourceFolder[]> {
  const folders = (await listEntries(root)).filter(
    ({ name }) => !name.startsWith('.') && validateFolderName(name),
  );
  return Promise.all(
    folders
      .filter((entry) => entry.isDirectory())
      .map(async (entry) => {
        const directory = path.join(root, entry.name);
        const file = skillDocumentPath(directory);
        const document = await readNamedSkillMd(file, parseForeignSkill).catch(() => undefined);
        if (!document) return { directory, name: entry.name, folderName: '' };
        const { name, disabled: isSwitchedOff } = document.header;
        const folderName = toFolderName(entry.name) || toFolderName(name);
        return { directory, name, folderName, isSwitchedOff };
      }),
  );
}

/** Lists plugins. Of two folders with the same name, the later one counts. */
export async function listPluginFolders(directories: readonly string[]): Promise<ResourceFolder[]> {
  const folders = new Map<string, ResourceFolder>();
  for (const directory of directories) {
    const id = path.basename(directory);
    const manifest = await readPluginManifest(directory).catch(() => undefined);
    const name = manifest?.name ?? id;
    folders.set(id, { directory, name, folderName: manifest ? toFolderName(name) : '' });
  }
  return Array.from(folders.values());
}

/** Also accepts the documents that `repairSkillMd` repairs. */
function parseForeignSkill(text: string): SkillDocument {
  const { data, body } = parsePublishedDocument(text);
  return parseSkillMd(stringifyFrontmatter(body, data));
}
