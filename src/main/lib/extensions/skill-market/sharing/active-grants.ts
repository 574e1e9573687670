import { deeplinkRoutes } from '#main/lib/desktop/deep-links/deep-links.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import { EnterpriseSkillShareGrants, type ShareInstaller } from './share-grants.ts';

let installer: ShareInstaller | undefined;

/** The grants of this run. A link may open the application, so they exist before anything can be installed. */
export const shareGrants = new EnterpriseSkillShareGrants({
  getInstallScope: () => requireInstaller().getInstallScope(),
  performEnterpriseSkillShareInstall: (...request) =>
    requireInstaller().performEnterpriseSkillShareInstall(...request),
});

export function attachShareInstaller(next: ShareInstaller): Dispose {
  installer = next;
  return () => {
    if (installer === next) installer = undefined;
  };
}

/** Lets the links to shared skills issue grants, until disposed. */
export function startShareGrants(): Dispose {
  deeplinkRoutes.shareGrants = {
    createEnterpriseSkillShareGrant: (shareId, webContentsId) =>
      shareGrants.createEnterpriseSkillShareGrant({ shareId, webContentsId }).installToken,
    revokeEnterpriseSkillShareGrants: (webContentsId) =>
      shareGrants.revokeEnterpriseSkillShareGrants(webContentsId),
  };
  return () => {
    deeplinkRoutes.shareGrants = undefined;
  };
}

function requireInstaller(): ShareInstaller {
  if (installer) return installer;
  throw new CodedError('SKILL_SERVICE_UNAVAILABLE');
}
