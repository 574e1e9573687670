import { useAtomValue } from 'jotai';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { getLocalizedDisplayName } from '#shared/profile/product.ts';

/** Returns who provides a skill, or null if that is unknown. */
export function useSkillProvenanceLabel(
  source: string | undefined,
  pluginName?: string,
  origin?: string,
): string | null {
  const PRODUCT_NAME = getLocalizedDisplayName([useAtomValue(languageAtom)]);
  switch (source) {
    case 'plugin':
      return pluginName ? t('skills.detail.providedByPlugin', { plugin: pluginName }) : null;
    case 'market':
      return origin
        ? t('skills.detail.providedByOrigin', { origin })
        : t('skills.detail.providedByMarket', { PRODUCT_NAME });
    case 'enterprise':
    case 'enterprise-plugin':
      return t('skills.detail.providedByEnterprise');
    case 'builtin':
      return t('skills.detail.providedByBuiltin', { PRODUCT_NAME });
    case 'user':
      return t('skills.detail.providedByUser');
    case undefined:
    default:
      return null;
  }
}
