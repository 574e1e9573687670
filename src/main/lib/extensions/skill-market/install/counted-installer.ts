import type { TrackingEvent } from '#main/lib/observability/tracking-transport.ts';
import { BUSINESS_OPERATION_EVENTS } from '#shared/tracking-events/resources.ts';
import type { InstallServiceImpl } from './install-service.ts';

type Installer = Pick<InstallServiceImpl, 'install' | 'clearPackageCache'>;

/** Returns the installer for what users choose, which the usage data counts wherever it comes from. */
export function createCountedInstaller(
  installer: Installer,
  track: (event: TrackingEvent) => void,
): Installer {
  const { SKILL_INSTALL_START, SKILL_INSTALL_RESULT } = BUSINESS_OPERATION_EVENTS;
  return {
    clearPackageCache: (skillId) => installer.clearPackageCache(skillId),
    async install(skill, downloadUrl, options = {}) {
      const { marketSkillId } = skill;
      const fields = {
        action: options.replace ? 'update' : 'install',
        // The name of a skill that is in no market may be private.
        ...(marketSkillId !== undefined && { skill_id: marketSkillId }),
      };
      track({ event_type: SKILL_INSTALL_START, ...fields });
      const result = await installer.install(skill, downloadUrl, options);
      const outcome = result.success ? 'success' : 'failure';
      track({ event_type: SKILL_INSTALL_RESULT, ...fields, result: outcome });
      return result;
    },
  };
}
