import type { LocalIdentityChange } from '#shared/desktop-api.ts';
import {
  LOCAL_IDENTITY_STATUS_CHANNEL,
  SELECTIVE_LEGACY_READY_CHANNEL,
  SELECTIVE_MIGRATION_CHANGED_CHANNEL,
  SELECTIVE_MIGRATION_REQUEST,
} from '#shared/desktop-api/channels.ts';
import type { Bridge } from '../bridge.ts';

export function createIdentityClaimDesktopApi(bridge: Bridge) {
  const onStatus = bridge.event(LOCAL_IDENTITY_STATUS_CHANNEL);
  return {
    selectiveMigrationRequest: bridge.request(SELECTIVE_MIGRATION_REQUEST),
    selectiveLegacyReady: bridge.request(SELECTIVE_LEGACY_READY_CHANNEL),
    onSelectiveMigrationChanged: bridge.event(SELECTIVE_MIGRATION_CHANGED_CHANNEL),
    /** Reports an unknown status as "invalidated", so that the page checks its identity again. */
    onLocalIdentityStatusChanged: (listener: (status: LocalIdentityChange) => void) =>
      onStatus((status) => {
        const isSameIdentity =
          status === 'lease-renewed' || status === 'authorization-continuation';
        listener(isSameIdentity ? status : 'invalidated');
      }),
  };
}
