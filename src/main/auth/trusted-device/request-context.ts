import { AuthError } from '#main/auth/auth-error.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';

export interface TrustedDeviceContextDeps {
  manager: AuthManager;
  openApiBaseOverride: () => string | undefined;
  /** Returns whether the deployment checks devices only for premium sign-ins. */
  requiresPremiumSession: () => boolean;
}

/** The sign-in for which a device is being checked. */
export interface TrustedDeviceRequestContext {
  manager: AuthManager;
  origin: string;
  isCurrent(): boolean;
  assertCurrent(): void;
}

/** Returns null if devices are not checked for this sign-in. */
export function captureTrustedDeviceRequestContext(
  deps: TrustedDeviceContextDeps,
): TrustedDeviceRequestContext | null {
  const { manager, openApiBaseOverride, requiresPremiumSession } = deps;
  const applies = (): boolean => !requiresPremiumSession() || manager.isPremiumLoginSession();
  const origin = openApiBaseOverride();
  if (!origin || !applies()) return null;
  const { sessionGeneration, identityVersion } = manager.getIdentityScopeStatus();
  const isCurrent = (): boolean =>
    openApiBaseOverride() === origin &&
    applies() &&
    manager.getAuthSessionGeneration() === sessionGeneration &&
    manager.getIdentityVersion() === identityVersion &&
    !manager.isBusinessCredentialBlocked();
  const assertCurrent = (): void => {
    if (isCurrent()) return;
    throw new AuthError('IDENTITY_SELECTION_REQUIRED', 'device request identity changed');
  };
  return { manager, origin, isCurrent, assertCurrent };
}
