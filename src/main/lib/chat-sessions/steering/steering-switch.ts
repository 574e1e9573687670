import { getDeviceEnvironment } from '#main/lib/config/device-environment/device-environment.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';

/** Setting this variable to "true" or "false" overrides the profile on this device. */
const ENV_OVERRIDE = 'NUVIKWORK_MESSAGE_STEERING';

/** Returns true if messages may join a running turn. */
export function isAgentMessageSteeringEnabled(): boolean {
  return getEnvironmentOverride() ?? AppProfile.policy.flag('agent.messageSteeringEnabled');
}

let environmentOverride: { value: boolean | undefined } | undefined;

/** Reads the override once per process, because the device's environment file is on disk. */
function getEnvironmentOverride(): boolean | undefined {
  environmentOverride ??= { value: readEnvironmentOverride() };
  return environmentOverride.value;
}

function readEnvironmentOverride(): boolean | undefined {
  const value = process.env[ENV_OVERRIDE] ?? getDeviceEnvironment().read()[ENV_OVERRIDE];
  const wanted = value?.trim().toLowerCase();
  return wanted === 'true' || wanted === 'false' ? wanted === 'true' : undefined;
}
