import * as z from 'zod';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import { createServiceClient } from '#main/auth/api/service-client.ts';
import { followIdentity } from '#main/auth/identity/follow-identity.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { exposeFeatureFlag } from '#main/lib/remote-config/page-flags.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  type changePhoneAccessSchema,
  PHONE_SERVICE_PATH,
  type PhoneAccess,
  phoneAccessSchema,
  type PhoneAddressState,
  phoneAddressStateSchema,
  phonePairingSchema,
} from '#shared/phone/access.ts';
import { getDeviceGateway } from '../gateway/current-gateway.ts';
import { getPersistedGatewayDeviceId } from '../gateway/device-name.ts';
import {
  isAcpHostEnabled,
  isRemoteControlDisabledByPolicy,
  onRemoteAccessChanged,
} from '../gateway/remote-access.ts';
import { getMobileRemoteStatus, setMobileRemoteEnabled } from '../mobile-remote/mobile-remote.ts';

const log = createCategoryLogger('PhoneAccess');

const client = createServiceClient({
  baseUrl: () => new URL(`${PHONE_SERVICE_PATH}/`, getOpenApiBaseUrl()).href,
});

const emptySchema = z.object({});

export function changePhoneAccess(
  change: z.input<typeof changePhoneAccessSchema>,
): Promise<PhoneAccess> {
  return client.call({ method: 'PATCH', path: 'access', json: change }, phoneAccessSchema);
}

/** Returns where the address leads that the user has named for phones. */
export async function checkPhoneAddress(): Promise<PhoneAddressState> {
  const answer = z.object({ state: phoneAddressStateSchema });
  return (await client.call({ method: 'GET', path: 'address' }, answer)).state;
}

/** Returns all that the settings show. `access` is null where the deployment has no device gateway. */
export async function getRemoteAccess() {
  const status = getMobileRemoteStatus();
  const isSupported = getDeviceGateway().isGatewaySdkAvailable();
  const access = isSupported
    ? await client.call({ method: 'GET', path: 'access' }, phoneAccessSchema)
    : null;
  return { ...status, access, ownDeviceId: getPersistedGatewayDeviceId() };
}

/** Switches remote access on or off, and the port for phones with it. */
export async function setRemoteAccess(isEnabled: boolean): Promise<void> {
  if (isEnabled) {
    const { enabled } = await setMobileRemoteEnabled(true);
    await changePhoneAccess({ isOpen: enabled });
    return;
  }
  // The tasks of this computer are out of reach even if the service cannot be told.
  const closed = changePhoneAccess({ isOpen: false });
  await Promise.allSettled([closed, setMobileRemoteEnabled(false)]).then((results) => {
    for (const result of results) if (result.status === 'rejected') throw result.reason;
  });
}

export const phonePairings = {
  start: () => client.call({ method: 'POST', path: 'pairings' }, phonePairingSchema),
  get: (id: string) =>
    client.call({ method: 'GET', path: `pairings/${encodeURIComponent(id)}` }, phonePairingSchema),
  decide: (id: string, isAllowed: boolean) =>
    client.call(
      { method: 'POST', path: `pairings/${encodeURIComponent(id)}/decision`, json: { isAllowed } },
      emptySchema,
    ),
  cancel: (id: string) =>
    client.call({ method: 'DELETE', path: `pairings/${encodeURIComponent(id)}` }, emptySchema),
};

export const remoteDevices = {
  rename: (id: string, name: string) =>
    client.call(
      { method: 'PATCH', path: `devices/${encodeURIComponent(id)}`, json: { name } },
      emptySchema,
    ),
  remove: (id: string) =>
    client.call({ method: 'DELETE', path: `devices/${encodeURIComponent(id)}` }, emptySchema),
};

/** Keeps phones out while an organisation forbids remote access. It does nothing while the user has switched it off. */
export function startPhoneAccess(): AsyncDispose {
  const hideEntry = exposeFeatureFlag('mobileVisible', {
    get: () => getDeviceGateway().isGatewaySdkAvailable(),
    onChange: () => () => {},
  });
  const stopFollowing = followIdentity({
    accounts: getAuthManagerV2(),
    async activate(scope, ending) {
      let applied: boolean | undefined;
      const apply = async (): Promise<void> => {
        if (!isAcpHostEnabled() || !getDeviceGateway().isGatewaySdkAvailable()) return;
        const isOpen = !isRemoteControlDisabledByPolicy();
        if (isOpen === applied) return;
        applied = isOpen;
        await changePhoneAccess({ isOpen });
      };
      const follow = (): void => {
        runWithChatIdentityScope(scope, apply).catch((error: unknown) => {
          applied = undefined;
          log.warn('Failed to apply the access of phones', { error: errorMessage(error) });
        });
      };
      ending.add(onRemoteAccessChanged(follow));
      follow();
    },
    log,
  });
  return async () => {
    hideEntry();
    await stopFollowing();
  };
}
