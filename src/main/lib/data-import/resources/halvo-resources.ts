import path from 'node:path';
import { getPersonalSkillsDir } from '#main/lib/data/paths/path-manager.ts';
import type { WorkspaceMemorySource } from '#main/lib/memory/import/workspace-memory-import.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { findHalvoDataRoot } from '../halvo/data-root.ts';
import { createHalvoDataRootRewriter, type HalvoDataLocation } from '../halvo/rewrite-paths.ts';
import { createHalvoMemoryRewriter, stageSkillDirectory } from '../halvo/staging.ts';
import {
  type HalvoSource,
  resolveHalvoSourcePaths,
  userDirectories,
} from '../sources/source-paths.ts';
import { listSkillFolders, noResources, type SourceResources } from './source-resources.ts';

export async function findHalvoResources(source: HalvoSource): Promise<SourceResources> {
  const location = await locate(source);
  if (!location) return noResources;
  const { skillsRoot } = resolveHalvoSourcePaths(source, location, location.dataRoot);
  return {
    skills: await listSkillFolders(skillsRoot),
    plugins: [],
    stageSkill(sourceDirectory, stagedDirectory) {
      const isSkill = (file: string): boolean => file.startsWith('skills/');
      const target = path.dirname(getPersonalSkillsDir());
      const rewrite = createHalvoDataRootRewriter(location, target, isSkill);
      return stageSkillDirectory({ sourceDirectory, stagedDirectory, rewrite });
    },
  };
}

export async function findHalvoMemory(source: HalvoSource): Promise<WorkspaceMemorySource | null> {
  const location = await locate(source);
  if (!location) return null;
  const { dataRoot: root } = location;
  const rewrite = createHalvoMemoryRewriter(location);
  const folder = { root, name: '', isDefault: true, hasPersona: true, rewrite };
  return { sourceInstance: `halvo:${sha256Hex(root)}`, roots: [folder] };
}

async function locate(source: HalvoSource): Promise<HalvoDataLocation | undefined> {
  const { home } = userDirectories();
  const found = await findHalvoDataRoot(source, { home });
  const { dataDirectoryName } = source;
  return found ? { home, dataDirectoryName, dataRoot: found.dataRoot } : undefined;
}
