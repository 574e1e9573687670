import { readFile } from 'node:fs/promises';
import { readBoundedFile } from '#main/lib/system/claim-files/bounded-read.ts';
import { isPathInside, resolveInside } from '#platform/system/path-inside.ts';
import { decodeText } from '#shared/decode-text.ts';
import { errorCode } from '#shared/errors.ts';
import type { PluginFileTreeEntry } from '#shared/plugins/plugin-records.ts';
import { skillDocumentPath } from '../skills/skill-document.ts';
import { listPluginSkills } from './package/declared-content.ts';
import { resolveSafePluginRelativePath } from './package/declared-paths.ts';
import { resolvePluginDocumentCandidatePath } from './package/document-links.ts';
import { buildPluginFileTree } from './package/file-tree.ts';
import { readPluginManifest } from './package/manifest.ts';
import { type PackageSkillDetail, readPluginPackageSkillDetail } from './package/skill-detail.ts';
import { getPluginDirectories, type PluginDirectories } from './plugin-roots.ts';

const previewLimit = 1024 * 1024;

export interface InstalledPluginDocuments {
  readme: string | null;
  readmeEn: string | null;
  fileTree: PluginFileTreeEntry[];
}

/** Reads the documents of installed plugins for the user. */
export class PluginDocuments {
  readonly #directories: PluginDirectories;

  constructor({ directories }: { directories: PluginDirectories }) {
    this.#directories = directories;
  }

  async describe(folderName: string): Promise<InstalledPluginDocuments> {
    const { directory } = await this.#directories.resolveUserPluginDir(folderName);
    const [readme, readmeEn, fileTree] = await Promise.all([
      readOptional(directory, 'README.md'),
      readOptional(directory, 'README_EN.md'),
      buildPluginFileTree(directory),
    ]);
    return { readme: readme ?? null, readmeEn: readmeEn ?? null, fileTree };
  }

  async getPluginSkillDetail(
    pluginFolderName: string,
    skillFolderName: string,
  ): Promise<PackageSkillDetail> {
    const { directory } = await this.#directories.resolveUserPluginDir(pluginFolderName);
    const skills = await listPluginSkills(directory, await readPluginManifest(directory));
    const skill = skills.find(({ folderName }) => folderName === skillFolderName);
    const readText = async (): Promise<string | undefined> =>
      skill && decodeText(await readFile(skillDocumentPath(skill.directory)));
    return readPluginPackageSkillDetail({ readText }, skillFolderName);
  }

  /** Returns the text of a file in the plugin. Throws if it leads out of the plugin or is too large. */
  async readText(folderName: string, relativePath: string): Promise<string> {
    const { directory } = await this.#directories.resolveUserPluginDir(folderName);
    resolveSafePluginRelativePath(directory, relativePath);
    const file = await resolveInside(directory, relativePath);
    return decodeText(await readBoundedFile(file, previewLimit));
  }

  /** Returns the file that a link points to. Ask the user before opening one outside the plugin. */
  async resolveLink(
    folderName: string,
    { documentPath, link }: { documentPath: string; link: string },
  ): Promise<{ path: string; isOutsidePlugin: boolean }> {
    const { directory } = await this.#directories.resolveUserPluginDir(folderName);
    const file = resolvePluginDocumentCandidatePath(directory, documentPath, link);
    return { path: file, isOutsidePlugin: !isPathInside(directory, file) };
  }
}

async function readOptional(directory: string, name: string): Promise<string | undefined> {
  try {
    const file = await resolveInside(directory, name);
    return decodeText(await readBoundedFile(file, previewLimit));
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

export function getPluginDocuments(): PluginDocuments {
  return new PluginDocuments({ directories: getPluginDirectories() });
}
