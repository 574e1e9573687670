import * as z from 'zod';
import { getFeatureAnnouncementDisabled } from '#main/lib/config/gates/catalogue.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { getProfileOverrideService } from '#main/lib/remote-config/profile-override/profile-override.ts';
import {
  modePreferencesRequestSchema,
  modeSwitchRequestSchema,
} from '#shared/profile/override-payload.ts';

const noArguments = z.tuple([]);

/** Serves the account's profile override, its app mode and the switch of the feature announcement. */
export function registerProfileOverrideHandlers(): void {
  desktopApiIpc.handle('profile-override:get-current', noArguments, () =>
    getProfileOverrideService().getCurrentPayload(),
  );
  desktopApiIpc.handle(
    'profile-override:switch-mode',
    z.tuple([modeSwitchRequestSchema]),
    (_from, request) => getProfileOverrideService().switchAppMode(request),
  );
  desktopApiIpc.handle(
    'profile-override:update-mode-preferences',
    z.tuple([modePreferencesRequestSchema]),
    (_from, request) => getProfileOverrideService().updateModePreferences(request),
  );
  desktopApiIpc.handle('profile-override:refresh-mode-context', noArguments, () =>
    getProfileOverrideService().refreshModeContext(),
  );
  desktopApiIpc.handle(
    'feature-announcement:get-disabled',
    noArguments,
    getFeatureAnnouncementDisabled,
  );
}
