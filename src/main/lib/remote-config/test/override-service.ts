import { silentLogger } from '#shared/logger.ts';
import { AppProfileFacade } from '#shared/profile/app-profile.ts';
import type { ProfileOverridePayload } from '#shared/profile/override-payload.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import {
  type ProfileOverrideDeps,
  ProfileOverrideService,
} from '../profile-override/profile-override-service.ts';

/** Creates the service over a profile of its own, and records what it sends to windows. */
export function createTestOverrideService(deps: Partial<ProfileOverrideDeps> = {}) {
  const profile = new AppProfileFacade();
  profile.bootstrap(profileDefinition);
  const storedModes = new Map<string, string>();
  const published: ProfileOverridePayload[] = [];
  const overrides = new ProfileOverrideService({
    profile,
    readStoredAppModeId: (scope) => storedModes.get(scope) ?? null,
    writeStoredAppModeId: (scope, modeId) => void storedModes.set(scope, modeId),
    resolveBundledOverride: () => undefined,
    broadcast: (payload) => published.push(payload),
    monotonicNow: () => 0,
    log: silentLogger,
    ...deps,
  });
  return { overrides, profile, published };
}
