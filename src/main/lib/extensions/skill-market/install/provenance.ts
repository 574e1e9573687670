import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import { installedDigestKey } from '../../skills/skill-directories.ts';
import { updateSkillMd } from '../../skills/skill-document.ts';

interface MarketSource {
  skillId: string;
  nameZh?: string;
  descriptionZh?: string;
  fallbackNameZh?: string;
  fallbackDescriptionZh?: string;
  version?: string;
}

const log = createCategoryLogger('SkillMarket');

/** Records in the skill's document that it comes from the market. Failures are only logged unless `strict`. */
export async function writeMarketSourceToFrontmatter(
  skillDir: string,
  source: MarketSource,
  strict = false,
): Promise<void> {
  const { skillId, version } = source;
  const nameZh = source.nameZh || source.fallbackNameZh;
  const descriptionZh = source.descriptionZh || source.fallbackDescriptionZh;
  try {
    await updateSkillMd(skillDir, {
      install_source: 'official',
      install_method: 'download',
      skill_id: skillId,
      enabled_at: Date.now(),
      [installedDigestKey]: undefined,
      ...(version && { version }),
      ...(nameZh && { name_zh: nameZh }),
      ...(descriptionZh && { description_zh: descriptionZh }),
    });
    log.info('Written market source to frontmatter', { skillId });
  } catch (error) {
    if (strict) throw error;
    const fields = { skillId, folder: skillDir, version, error: errorMessage(error) };
    log.warn('Failed to write market source to frontmatter', fields);
  }
}

/** Records in the skill's document that it was shared. A failure is only logged, because the skill works without. */
export async function writeShareSourceToFrontmatter(
  skillDir: string,
  shareId: string,
  marketSkillId?: string,
): Promise<void> {
  try {
    await updateSkillMd(skillDir, {
      install_method: 'share',
      share_id: shareId,
      ...(marketSkillId && { skill_id: marketSkillId }),
    });
    log.info('Written share source to frontmatter', { shareId });
  } catch (error) {
    const fields = { shareId, error: errorMessage(error) };
    log.warn('Failed to write share source to frontmatter', fields);
  }
}
