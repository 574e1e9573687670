import path from 'node:path';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { scanSkillsRoot } from '../skills/scan-skills-root.ts';
import { skillDocumentPath } from '../skills/skill-document.ts';

interface ComponentKit {
  manifest: { name: string; category?: string; skills?: { enabled: boolean; directory: string } };
  skillPluginName: string;
  resolvePackageRoot: () => Promise<string | undefined>;
}

interface Deps {
  findKit: (vadavorId: string) => ComponentKit | undefined;
  log: CategoryLogger;
}

/** Lists the skills that a component kit ships, for display. Never rejects. */
export async function listVadavorComponentSkills(vadavorId: string, { findKit, log }: Deps) {
  try {
    const kit = findKit(vadavorId);
    if (!kit?.manifest.skills?.enabled) return [];
    const root = await kit.resolvePackageRoot();
    if (!root) return [];
    const skills = await scanSkillsRoot(path.join(root, kit.manifest.skills.directory), { log });
    return skills.map(({ name, nameZh, description, descriptionZh, folderName, ...skill }) => ({
      name,
      runtimeName: `${kit.skillPluginName}:${name}`,
      nameZh,
      description,
      descriptionZh,
      source: 'component' as const,
      path: skillDocumentPath(skill.path),
      folderName,
      vadavorId,
      vadavorName: kit.manifest.name,
      version: skill.version,
      category: kit.manifest.category,
    }));
  } catch (error) {
    log.warn('Failed to list component Skills for display', {
      vadavorId,
      error: errorMessage(error),
    });
    return [];
  }
}
