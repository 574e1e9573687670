import * as z from 'zod';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { defineScopedSetting } from '../internal-setting.ts';
import { ProfileOverrideService } from './profile-override-service.ts';

let service: ProfileOverrideService | undefined;

export function getProfileOverrideService(): ProfileOverrideService {
  return (service ??= new ProfileOverrideService({
    profile: AppProfile,
    readStoredAppModeId: (identityScope) => getSetting(appModeSetting(identityScope)),
    writeStoredAppModeId: (identityScope, modeId) =>
      setSetting(appModeSetting(identityScope), modeId),
    resolveBundledOverride: ({ tier }) => AppProfile.packaged?.static.editionOverrides?.[tier],
    broadcast: (payload) => desktopApiIpc.broadcast('profile-override:updated', payload),
    monotonicNow: () => performance.now(),
    log: createCategoryLogger('ProfileOverride'),
  }));
}

function appModeSetting(identityScope: string) {
  return defineScopedSetting('internal:app-mode:', [identityScope], z.string());
}
