import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  getDevizovevPath,
  getManagedSkillsDir,
  getPersonalSkillsDir,
} from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { JsonStateFile } from '#main/lib/system/json-state-file.ts';
import { type AsyncDispose, disposeAll } from '#shared/async/disposable.ts';
import { shareGrants } from './sharing/active-grants.ts';
import { capturePublicConnectorMarketContext } from '../skill-hub/market-context.ts';
import { getSkillService } from '../skill-management/skill-service.ts';
import {
  migrationStateSchema,
  removeFileOrganizerSkill,
} from './connector-skills/file-organizer-removal.ts';
import {
  closeSkillMarket,
  getSelectedIndustry,
  getSkillMarket,
  recoveredSkillRoots,
} from './skill-market.ts';

/**
 * Connects the skill service with the public market, and repairs what a crash has left of an installation. The market
 * loads when somebody uses it.
 */
export function startSkillMarket(): AsyncDispose {
  const skills = getSkillService();
  const accounts = getAuthManagerV2();
  const captureIndustry = (code: string | undefined) =>
    code ? capturePublicConnectorMarketContext(code) : undefined;

  const recover = async (): Promise<void> => {
    const { scope } = accounts.getLocalIdentityStatus();
    if (!scope) return;
    await recoveredSkillRoots.recover(runWithChatIdentityScope(scope, getPersonalSkillsDir));
    skills.announceChange();
  };
  const disposals = [
    accounts.onLocalIdentityStatusChanged(() => void recover()),
    skills.extensions.register({
      captureMarketContext: capturePublicConnectorMarketContext,
      filterInstalledByIndustry: (list) => getSkillMarket().filterByIndustry(list),
      filterBuiltinByIndustry: (list) => getSkillMarket().filterByIndustry(list),
      market: {
        getSkill: (skillId, industryCode) =>
          getSkillMarket().market.getDetail(skillId, captureIndustry(industryCode)),
        findIconUrl: (skillId, industryCode) =>
          getSkillMarket().market.getIconUrlById(skillId, captureIndustry(industryCode)),
        checkVersions: () => getSkillMarket().market.checkVersions(),
      },
      installer: {
        readPackageBody: async ({ id, downloadUrl, version, fileHash }) =>
          (await getSkillMarket().installer.getSkillDetail(id, downloadUrl, version, fileHash))
            .markdown,
        install: (skillId) =>
          getSkillMarket().installs.installMarket(skillId, getSelectedIndustry()),
        update: (folderName, options) =>
          getSkillMarket().installs.updateMarket(folderName, options),
        installFromUrl: (request) => getSkillMarket().installs.installFromUrl(request),
      },
      icons: {
        cache: (skillId, iconUrl) => getSkillMarket().icons.getCachedIconPath(skillId, iconUrl),
        findCached: (skillId) => getSkillMarket().icons.findCachedIcon(skillId),
      },
      sharing: {
        installSharedSkill: (shareId, options) =>
          getSkillMarket().sharing.installSharedSkill(shareId, options),
        checkConflict: (folderName, source) =>
          getSkillMarket().sharing.checkConflict(folderName, source),
        shareSkill: (folderName) => getSkillMarket().sharing.shareSkill(folderName),
        getSkillPackage: (folderName) => getSkillMarket().sharing.getSkillPackage(folderName),
        installFromZipBase64: ({ zipBase64, shareId, skillId }) =>
          getSkillMarket().sharing.installFromZipBase64(zipBase64, shareId, { skillId }),
        recordGrantConflict: ({ type, ...grant }) => shareGrants.recordConflict(grant, type),
      },
    }),
  ];
  void recover();
  void removeFileOrganizerSkill({
    state: new JsonStateFile({
      file: getDevizovevPath('startup-migrations.json'),
      schema: migrationStateSchema,
      initial: () => ({}),
    }),
    managedRoot: getManagedSkillsDir(),
    log: createCategoryLogger('SkillMarket'),
  });
  return async () => {
    disposeAll(disposals);
    await closeSkillMarket();
  };
}
