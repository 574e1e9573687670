import { isDeepStrictEqual } from 'node:util';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import { findIdentityScope } from '#main/auth/identity/scope.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { identityPreferenceKey } from '#main/lib/data/settings/setting-keys.ts';
import { getSetting, onSettingChanged } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type AsyncDispose, disposeAll } from '#shared/async/disposable.ts';
import type { UsageReportState } from '#shared/diagnostics/usage-reports.ts';
import { errorMessage } from '#shared/errors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { UsageReportConnection } from './connect.ts';
import {
  readAuditAddress,
  readPresetAddress,
  readReportDestination,
  usageReportSetting,
} from './settings.ts';

const log = createCategoryLogger('UsageReports');

let connection: UsageReportConnection | undefined;

/** Reports while the switch is on and an address is named. Until then, none of what that needs is loaded. */
export function startUsageReports(): AsyncDispose {
  let connected: unknown;
  let changing = Promise.resolve();
  const apply = async (): Promise<void> => {
    const destination = readReportDestination();
    // The records of one organisation must not go to the next one's audit log.
    const wanted = destination && [destination, readAuditAddress()];
    if (isDeepStrictEqual(wanted, connected)) return;
    connected = wanted;
    // The connection would send what waits before it ends.
    if (!getSetting(usageReportSetting).isOn) connection?.discard();
    await connection?.dispose();
    connection = undefined;
    if (!destination) return;
    const { connectUsageReports } = await import('./connect.ts');
    connection = connectUsageReports(destination);
  };
  const update = (): void => {
    changing = changing.then(apply).catch((error: unknown) => {
      connected = undefined;
      log.error('Failed to connect the usage reports', { error: errorMessage(error) });
    });
  };
  update();
  const stops = [
    onSettingChanged((key) => {
      const identityKey = findIdentityScope()?.identityKey;
      if (identityKey && key === identityPreferenceKey(identityKey, usageReportSetting.key))
        update();
    }),
    onIdentityChanged(getAuthManagerV2(), update),
    AppProfile.onRuntimeChange(update),
    getServiceEndpoints().onSessionOriginChange(update),
  ];
  return async () => {
    disposeAll(stops);
    await changing;
    await connection?.dispose();
    connection = undefined;
  };
}

export function readUsageReportState(): UsageReportState {
  const choice = getSetting(usageReportSetting);
  const preset = readPresetAddress();
  return {
    ...choice,
    ...(preset && { presetHost: new URL(preset).host }),
    ...connection?.status,
    audit: connection?.audit ?? { user_log: false, agent_log: false },
  };
}
