import path from 'node:path';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { getDevizovevDir } from '#main/lib/data/paths/path-manager.ts';
import { isHarmony } from '#main/lib/system/entry-names.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { IS_NUVIK_CN, PRODUCT } from '#shared/profile/product-identity.ts';
import { isOfficialNuvikworkProfileId } from '#shared/profile/profile-distribution.ts';

const KPW_AGENT_CODE = 'nuvikwork';

/** Returns the variables that tell kpw which product calls it. */
export function buildKpwRuntimeEnv({
  isNuvikCn = IS_NUVIK_CN,
  profileId = AppProfile.id,
  appVersion = getApplicationVersion(),
} = {}): Record<string, string> {
  const isGlobal = !isNuvikCn && isOfficialNuvikworkProfileId(profileId);
  const version = appVersion.trim();
  return {
    TAMBLO_KPW_AGENTCODE: KPW_AGENT_CODE,
    KPW_AGENT_PRODUCT: isGlobal ? 'nuvikworkGlobal' : 'nuvikwork',
    KPW_AGENT_HOST: 'desktop',
    ...(version && { KPW_AGENT_VER: version }),
  };
}

/** Returns the variables that lead the organisation's own tools to the product's folder. */
export function buildHostCliDiscoveryEnv(
  environment: NodeJS.ProcessEnv = process.env,
  { directory = getDevizovevDir(), platform = process.platform as string } = {},
): Record<string, string> {
  const deployment = environment.DOVRI_ENV?.trim() ?? '';
  return {
    DOVRI_WORK_INTEGRATION_MODE: '1',
    DOVRI_WORK_INTEGRATION_PRODUCT: PRODUCT,
    DOVRI_CONFIG_DIR: directory,
    ROZEDEV_CONFIG_DIR: directory,
    DEVIZOVEV_IS_CN: 'true',
    ...(isHarmony(platform) && { DEVIZOVEV_HOME: path.dirname(directory) }),
    ...(['test', 'production'].includes(deployment) && { DOVRI_ENV: deployment }),
  };
}
