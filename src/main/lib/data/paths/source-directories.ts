import { homedir } from 'node:os';
import path from 'node:path';
import {
  getExpectedEntryUserDataDirName,
  isHarmony,
  readEntryUserData,
} from '#main/lib/system/entry-names.ts';
import { buildValues } from '#shared/build-values.ts';
import { CodedError } from '#shared/errors.ts';
import { PRODUCT_USER_DATA_DIR_BASE } from '#shared/profile/product.ts';

const userDataDirArgument = '--user-data-dir=';

/** The name of the agent home, a directory in the user's home that holds skills, identities and job roots. */
export const BASE_DEVIZOVEV_DIR_NAME = buildValues.isCustomerProfileBuild
  ? resolveProfileDevizovevDirName(PRODUCT_USER_DATA_DIR_BASE, false)
  : resolveDevizovevDirName(buildValues.product, false);

export function resolveDevizovevDirName(product: string, isDev: boolean): string {
  return `.${product}${isDev ? 'dev' : ''}`;
}

/** Names the agent home after a profile's user-data directory, unless that is the product's default. */
export function resolveProfileDevizovevDirName(
  userDataDirBase: string | undefined,
  isDev: boolean,
  product = buildValues.product,
): string {
  const base = userDataDirBase?.trim().toLowerCase();
  const defaultBase = product === 'nuvikwork' ? 'nuvikwork' : 'zevudazevud';
  return resolveDevizovevDirName(base && base !== defaultBase ? base : product, isDev);
}

interface Machine {
  platform: NodeJS.Platform;
  environment: NodeJS.ProcessEnv;
  home: string;
}

/** Returns the operating system's directory for per-user application data. */
export function applicationDataDirectory(
  { platform, environment, home }: Machine = {
    platform: process.platform,
    environment: process.env,
    home: homedir(),
  },
): string {
  if (platform === 'win32')
    return environment.APPDATA?.trim() || path.join(home, 'AppData', 'Roaming');
  if (platform === 'darwin') return path.join(home, 'Library', 'Application Support');
  const configured = environment.XDG_CONFIG_HOME?.trim();
  // The XDG convention requires a relative value to be ignored.
  return configured && path.isAbsolute(configured) ? configured : path.join(home, '.config');
}

/** Returns the device's user-data directory, from which every identity environment derives. */
export function resolveLocalIdentitySourcePath(
  appData: string | (() => string) = applicationDataDirectory,
  platform: string = process.platform,
  argv: readonly string[] = buildValues.allowsUserDataDirArgument ? process.argv : [],
): string {
  if (isHarmony(platform)) {
    const chosen = readEntryUserData();
    if (chosen && path.isAbsolute(chosen)) return chosen;
    throw new CodedError('SELECTIVE_STARTUP_DIRECTORY_MISMATCH');
  }
  const argument = argv.find((item) => item.startsWith(userDataDirArgument));
  const explicit = argument?.slice(userDataDirArgument.length);
  if (explicit) return path.resolve(explicit);
  const parent = typeof appData === 'string' ? appData : appData();
  return path.join(parent, getExpectedEntryUserDataDirName());
}
