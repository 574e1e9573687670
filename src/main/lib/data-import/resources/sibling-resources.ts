import path from 'node:path';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { listPersonalPluginSourcesBatched } from '#main/lib/extensions/plugins/personal-plugin-sources.ts';
import { releaseFileName } from '#main/lib/extensions/skills/defaults/skill-version.ts';
import type { WorkspaceMemorySource } from '#main/lib/memory/import/workspace-memory-import.ts';
import { DEFAULT_AGENT_NAME } from '#main/lib/memory/store/awareness-paths.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { AWARENESS_RELATIVE_DIR } from '#shared/memory/memory-files.ts';
import { resolvePhysicalDirectory } from '../foreign-data/files.ts';
import { resolveMigrationSourcePaths, type SiblingSource } from '../sources/source-paths.ts';
import {
  listPluginFolders,
  listSkillFolders,
  noResources,
  type SourceResources,
} from './source-resources.ts';

/** Lists what the older edition has. Its folders are like those that our accounts shared once. */
export async function findSiblingResources(source: SiblingSource): Promise<SourceResources> {
  const { appDataPath, devizovevDirPath } = resolveMigrationSourcePaths(source);
  const root = await resolvePhysicalDirectory(devizovevDirPath);
  if (root === undefined) return noResources;
  const paths = PathManager.sharedMcpConfigPaths({ sdkRoot: root, userData: appDataPath });
  return { ...(await listOwnResources(root)), connectorFile: paths.custom };
}

export async function findSiblingMemory(
  source: SiblingSource,
): Promise<WorkspaceMemorySource | null> {
  const { devizovevDirPath } = resolveMigrationSourcePaths(source);
  return listOwnMemory(`devizovev:${source.id}`, devizovevDirPath);
}

/** Lists the skills and plugins in a folder that is laid out like ours, without those that an application ships. */
export async function listOwnResources(root: string): Promise<SourceResources> {
  const skills = await listSkillFolders(PathManager.sharedSdkResourceDirectory(root, 'skills'));
  const isShipped = await Promise.all(
    skills.map(({ directory }) => pathExists(path.join(directory, releaseFileName))),
  );
  const plugins = await listPersonalPluginSourcesBatched(root, () => {});
  const pluginDirectories = plugins.map(({ kind, folder }) =>
    path.join(PathManager.sharedSdkResourceDirectory(root, kind), folder),
  );
  return {
    skills: skills.filter((_skill, index) => !isShipped[index]),
    plugins: await listPluginFolders(pluginDirectories),
  };
}

/** Returns the memory of the default agent in a folder that is laid out like ours. */
export function listOwnMemory(sourceInstance: string, folder: string): WorkspaceMemorySource {
  const root = path.join(folder, AWARENESS_RELATIVE_DIR, DEFAULT_AGENT_NAME);
  const memory = { root, name: '', isDefault: true, hasEntries: true, hasPersona: true };
  return { sourceInstance, roots: [memory] };
}
