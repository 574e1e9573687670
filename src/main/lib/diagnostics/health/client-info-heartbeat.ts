import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getMachineId } from '#main/lib/observability/machine-id.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { usageReportSetting } from '../usage-reports/settings.ts';
import { callModerationGateway } from './moderation-gateway.ts';

const HEARTBEAT_METHOD = 'nuvikwork.client.info.heartbeat';
const heartbeatIntervalMs = 24 * 60 * 60_000;

type Accounts = Pick<AuthManager, 'getUser'>;

/** Returns what lets the service recognise the device and the session of the current sign-in. */
export function getLoginSecurityParams(): Record<string, string> {
  return {
    device_id: getMachineId(),
    session_id: trackingService.getDefaultSessionId(),
    platform: process.platform,
  };
}

/** Returns the heartbeat's body, which says which client is in use, and by whom. */
export function buildHeartbeatBasicRequest(
  accounts: Accounts = getAuthManagerV2(),
  readSecurityParams = getLoginSecurityParams,
): string {
  const user = accounts.getUser();
  return JSON.stringify({
    request: {
      biz_product_code: 'nuvik_work',
      biz_scene_code: 'nuvik_work_client_info',
      package_version: getApplicationVersion(),
      protocol_version: '1.0.0',
      region: 'cn',
      biz_entity: readSecurityParams(),
      user_identity: user?.id,
      organization_identity: user?.orgId ?? undefined,
    },
  });
}

/** Sends the heartbeat now, after each sign-in and once a day, unless the user wants no reports. Returns the function to stop. */
export function startClientInfoHeartbeat(
  accounts: Accounts & Pick<AuthManager, 'onAuthLoginCompleted'> = getAuthManagerV2(),
  call = callModerationGateway,
): Dispose {
  const log = createCategoryLogger('ClientInfoHeartbeat');
  const send = async (): Promise<void> => {
    if (!getSetting(usageReportSetting).isOn) return;
    try {
      const { ok, status } = await call(HEARTBEAT_METHOD, {
        body: buildHeartbeatBasicRequest(accounts),
      });
      if (!ok) log.warn('The gateway refused the heartbeat', { status });
    } catch (error) {
      log.warn('Failed to send the heartbeat', { error: errorMessage(error) });
    }
  };
  const stopListening = accounts.onAuthLoginCompleted(() => void send());
  const timer = setInterval(() => void send(), heartbeatIntervalMs).unref();
  void send();
  return () => {
    stopListening();
    clearInterval(timer);
  };
}
