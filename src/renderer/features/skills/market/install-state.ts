import { compareVersions } from '#shared/extension-market/compare-versions.ts';
import type { MarketSkillCard } from '#shared/extension-market/skill-records.ts';
import { IS_LOCAL_IDENTITY_PHASE1A } from '#shared/identity-phase.ts';

export type MarketSkillInstallState = Partial<
  Pick<MarketSkillCard, 'installed' | 'installedVersion' | 'hasUpdate' | 'installFolderName'>
>;

interface InstalledSkillVersion {
  marketSkillId?: string;
  folderName: string;
  name: string;
  version?: string;
}

/**
 * Returns whether a skill of the market is installed. Where identities are isolated, only the main process
 * knows, because skills of the same name may belong to another identity.
 */
export function resolveMarketSkillInstallState(
  skill: Pick<MarketSkillCard, 'id' | 'name' | 'version'> & MarketSkillInstallState,
  installedSkills: readonly InstalledSkillVersion[],
  isIdentityMode = IS_LOCAL_IDENTITY_PHASE1A,
): MarketSkillInstallState {
  if (isIdentityMode) {
    const { installed, installedVersion, hasUpdate, installFolderName } = skill;
    return { installed, installedVersion, hasUpdate, installFolderName };
  }
  const found = installedSkills.find(
    ({ marketSkillId, folderName, name }) =>
      marketSkillId === skill.id || folderName === skill.name || name === skill.name,
  );
  if (!found) return {};
  const { version, folderName } = found;
  return {
    installed: true,
    installedVersion: version,
    hasUpdate: Boolean(version && skill.version) && compareVersions(skill.version, version!) > 0,
    installFolderName: folderName,
  };
}
