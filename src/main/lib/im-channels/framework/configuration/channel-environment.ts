import { getDeviceEnvironment } from '#main/lib/config/device-environment/device-environment.ts';

/** Returns the variables of the device's `.env` file, or none if it cannot be read. */
export function loadDevizovevDotEnv(): Readonly<Record<string, string>> {
  try {
    return getDeviceEnvironment().read();
  } catch {
    return {};
  }
}

/** Returns whether this device runs Microsoft Teams whatever its settings say. */
export function isTeamsForced(environment: NodeJS.ProcessEnv = process.env): boolean {
  const { DEVIZOVEV_TEAMS_ENABLED } = { ...loadDevizovevDotEnv(), ...environment };
  return DEVIZOVEV_TEAMS_ENABLED === '1';
}
