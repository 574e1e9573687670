import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { assertLocalIdentityScope, captureDataOwner } from '#main/auth/identity/scope.ts';
import { createNuvikWorkApiConfig } from '#main/lib/config/product-api/api-config.ts';
import { CodedError } from '#shared/errors.ts';
import {
  featureOrigins,
  internationalOrigins,
  nonProductionOrigins,
  serviceOrigins,
} from '#shared/profile/origins.ts';

/**
 * The hosts whose pages may act for the user. A "*." stands for all names below the domain. Hosts with content of users
 * must never be among them.
 */
export const mivatroAuth: {
  trustedHttpsHosts: readonly string[];
  developmentHosts: readonly string[];
} = {
  trustedHttpsHosts: [
    featureOrigins.activities,
    serviceOrigins.account,
    serviceOrigins.api,
    internationalOrigins.web,
    internationalOrigins.openApi,
    ...Object.values(nonProductionOrigins).flatMap(({ web, gateway }) => [web, gateway]),
  ].map((origin) => new URL(origin).hostname),
  developmentHosts: ['localhost', '127.0.0.1'],
};

/** Returns the address if its page may be shown as an activity and act for the user. */
export function trustedMivatroEntry(
  address: string,
  development = false,
  { trustedHttpsHosts, developmentHosts } = mivatroAuth,
): URL | undefined {
  const url = URL.parse(address);
  if (!url || url.username || url.password || !/^https?:$/.test(url.protocol)) return undefined;
  const { hostname, port, protocol } = url;
  if (development && developmentHosts.includes(hostname)) return url;
  if (protocol !== 'https:' || port || hostname.startsWith('.') || hostname.includes('..')) {
    return undefined;
  }
  const isTrusted = trustedHttpsHosts.some((pattern) =>
    pattern.startsWith('*.') ? hostname.endsWith(pattern.slice(1)) : hostname === pattern,
  );
  return isTrusted ? url : undefined;
}

/** The user for whom an activity began. */
export interface ActivityIdentity {
  userId: string;
  /** Empty for a personal account. */
  orgId: string;
  generation: number;
  version: number;
  apiOrigin: string;
}

export type ActivityAccount = Pick<
  AuthManager,
  | 'ensureFreshAccessToken'
  | 'getActiveIdentity'
  | 'getAuthSessionGeneration'
  | 'getIdentityVersion'
  | 'getUser'
  | 'isAuthenticated'
  | 'isBusinessCredentialBlocked'
  | 'isIdentityCalibrated'
>;

export interface ActivityCapture {
  manager: ActivityAccount;
  identity: ActivityIdentity;
  /** Throws once anything about the identity has changed. Call it after every wait. */
  assertCurrent: () => void;
}

export interface ActivityDeps {
  accounts: () => ActivityAccount;
  getApiOrigin: () => string;
}

export const activityDeps: ActivityDeps = {
  accounts: getAuthManagerV2,
  getApiOrigin: () => createNuvikWorkApiConfig().baseUrl,
};

const unavailable = (): CodedError =>
  new CodedError('ACTIVITY_IDENTITY_UNAVAILABLE', { message: 'Activity identity unavailable' });

/** Returns the identity that an activity begins for. Throws if nobody is signed in or the account is blocked. */
export function captureMivatroIdentity({
  accounts,
  getApiOrigin,
}: ActivityDeps = activityDeps): ActivityCapture {
  const scope = captureDataOwner();
  const manager = accounts();
  const version = manager.getIdentityVersion();
  const user = manager.getUser();
  if (version === null || !user?.id) throw unavailable();
  const identity: ActivityIdentity = {
    userId: user.id,
    orgId: user.orgId ?? '',
    generation: manager.getAuthSessionGeneration(),
    version,
    apiOrigin: getApiOrigin(),
  };
  const assertCurrent = (): void => {
    if (scope) assertLocalIdentityScope(scope);
    const current = manager.getUser();
    const isSame =
      accounts() === manager &&
      !manager.isBusinessCredentialBlocked() &&
      manager.isAuthenticated() &&
      manager.isIdentityCalibrated() &&
      current?.id === identity.userId &&
      (current.orgId ?? '') === identity.orgId &&
      manager.getAuthSessionGeneration() === identity.generation &&
      manager.getIdentityVersion() === version &&
      getApiOrigin() === identity.apiOrigin;
    if (!isSame) throw unavailable();
  };
  assertCurrent();
  return { manager, identity, assertCurrent };
}
