import packageJson from '../../../../package.json' with { type: 'json' };
import { parseVersion } from '#shared/profile/release-version.ts';

/** The release channel. A build of another channel counts as another installation. */
export const CHANNEL = 'stable';

/** Under which the operating system knows the application. */
export const APP_ID = 'com.nuvik.work.cn';

/** The loopback port of the gateway through which engines reach their tools. */
export const MCP_ADAPTOR_PORT = 54_365;

/** The version that the update system gave this package, else the application's own. */
export function getRuntimeReleaseVersion(): string {
  const { devizovevUpgradeVersion } = packageJson as { devizovevUpgradeVersion?: string };
  return devizovevUpgradeVersion && parseVersion(devizovevUpgradeVersion)
    ? devizovevUpgradeVersion
    : packageJson.version;
}

export function getApplicationVersion(): string {
  return packageJson.version;
}
