import packageJson from '../../../../package.json' with { type: 'json' };
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { buildValues } from '#shared/build-values.ts';
import { resolveChannelConstants } from './channel-constants.ts';
import {
  type Installation,
  readPackagedUpgradeVersion,
  readWindowsRunningVersion,
} from './install-layout.ts';

/** The release channel. A build of another channel counts as another device. */
export const CHANNEL = buildValues.channel;

export const {
  IS_CANARY,
  APP_ID_BASE,
  APP_ID,
  MCP_ADAPTOR_PORT,
  VADAVOR_MCP_ADAPTOR_PORT,
  SECURITY_FACTOR_APPKEY,
} = resolveChannelConstants(buildValues, process.platform);

let releaseVersion: string | undefined;

/** Returns the version that the update system assigned to this copy, else the application's own. */
export function getRuntimeReleaseVersion(): string {
  if (releaseVersion === undefined) {
    const installation = getInstallation();
    releaseVersion =
      readPackagedUpgradeVersion(installation) ??
      readWindowsRunningVersion(installation) ??
      getApplicationVersion();
  }
  return releaseVersion;
}

export function getApplicationVersion(): string {
  return packageJson.version;
}

/** Describes the running copy. */
export function getInstallation(): Installation {
  return {
    isPackaged: buildValues.isPackaged,
    platform: process.platform,
    executable: process.execPath,
    appPath: applicationDirectory(),
  };
}
