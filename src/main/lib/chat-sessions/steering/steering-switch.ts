import { getDeviceEnvironment } from '#main/lib/config/device-environment/device-environment.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';

/** "true" or "false" overrules the profile on this device. */
const overrideVariable = 'NUVIKWORK_MESSAGE_STEERING';

/** Whether a message may join a turn that runs already. */
export function isAgentMessageSteeringEnabled(): boolean {
  const override = process.env[overrideVariable] ?? getDeviceEnvironment().read()[overrideVariable];
  const wanted = override?.trim().toLowerCase();
  if (wanted === 'true' || wanted === 'false') return wanted === 'true';
  return AppProfile.policy.flag('agent.messageSteeringEnabled');
}
