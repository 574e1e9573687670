import { getDeviceEnvironment } from '#main/lib/config/device-environment/device-environment.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';

/** "true" or "false" overrules the profile on this device. */
const ENV_OVERRIDE = 'NUVIKWORK_MESSAGE_STEERING';

/** Whether a message may join a turn that runs already. */
export function isAgentMessageSteeringEnabled(): boolean {
  return getEnvironmentOverride() ?? AppProfile.policy.flag('agent.messageSteeringEnabled');
}

function getEnvironmentOverride(): boolean | undefined {
  const value = process.env[ENV_OVERRIDE] ?? getDeviceEnvironment().read()[ENV_OVERRIDE];
  const wanted = value?.trim().toLowerCase();
  return wanted === 'true' || wanted === 'false' ? wanted === 'true' : undefined;
}
