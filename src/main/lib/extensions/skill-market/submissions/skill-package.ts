import path from 'node:path';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import type { InstalledSkill } from '#shared/skills/skill-records.ts';
import { copyPackageFolder } from '../../plugins/package/package-files.ts';
import { packageSkillToZip } from '../sharing/skill-package.ts';
import { installedDigestKey } from '../../skills/skill-directories.ts';
import { readNamedSkillMd, skillDocumentPath, updateSkillMd } from '../../skills/skill-document.ts';
import { getSkillService } from '../../skill-management/skill-service.ts';
import { readText } from '../../enterprise/market/records.ts';
import { packageSizeExceeded } from './submission-error.ts';

export interface SkillPackage {
  buffer: Buffer;
  fileName: string;
  name: string;
  nameCn?: string;
  description: string;
  descriptionCn?: string;
  version?: string;
  category?: string;
  /** The skill's instructions. */
  readme: string;
}

interface Deps {
  listSkills: () => Promise<InstalledSkill[]>;
}

export const MAX_SKILL_PACKAGE_SIZE = 50 * 1024 * 1024;

/** Where and how a skill was installed says nothing about the skill itself. */
export const installationFields = {
  disabled: undefined,
  enabled_at: undefined,
  install_source: undefined,
  install_method: undefined,
  [installedDigestKey]: undefined,
  share_id: undefined,
  enterprise_collection_id: undefined,
  enterprise_org_id: undefined,
  enterprise_installed_at: undefined,
};

/** Packs the user's own skills for a market's review. */
export class SkillSubmissionPackageFacade {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Throws if the user has no such skill, or if it is too large. */
  async preparePackage(folderName: string): Promise<SkillPackage> {
    const skill = (await this.#deps.listSkills()).find(
      (each) => each.folderName === folderName && each.source === 'user',
    );
    if (!skill || skill.installSource === 'enterprise-market') {
      throw new Error(`Skill not found: ${folderName}`);
    }
    return withTemporaryDirectory('skill-submission-', async (directory) => {
      const copy = path.join(directory, folderName);
      await copyPackageFolder(skill.path, copy, { includeSensitive: false });
      await updateSkillMd(copy, installationFields);
      const document = await readNamedSkillMd(skillDocumentPath(copy));
      if (!document) throw new Error(`Skill not found: ${folderName}`);
      const buffer = await packageSkillToZip(copy, folderName);
      if (buffer.length > MAX_SKILL_PACKAGE_SIZE) {
        throw packageSizeExceeded(MAX_SKILL_PACKAGE_SIZE, buffer.length);
      }
      const { name, nameZh, description, descriptionZh, version } = document.header;
      return {
        buffer,
        fileName: `${folderName}.zip`,
        name,
        nameCn: nameZh,
        description,
        descriptionCn: descriptionZh,
        version,
        category: readText(document.data.category),
        readme: document.body.trim(),
      };
    });
  }
}

export const enterpriseSkillSubmissionPackageFacade = new SkillSubmissionPackageFacade({
  listSkills: () => getSkillService().list(),
});
