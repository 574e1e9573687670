import {
  type BaseUrlSources,
  getServiceEndpoints,
} from '#main/lib/config/endpoints/service-endpoints.ts';
import {
  CHANNEL,
  getApplicationVersion,
  getRuntimeReleaseVersion,
} from '#main/lib/config/release.ts';
import { getDeviceEnvironment } from '#main/lib/config/device-environment/device-environment.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { getBuildNumberFromUpgradeVersion } from '#shared/profile/release-version.ts';

/** Configures a client of the product's API. Create one for each request or short-lived client. */
export interface NuvikWorkApiConfig {
  readonly baseUrl: string;
  /** Called for each request, because the app mode may have changed. */
  readonly getDefaultHeaders: () => Record<string, string>;
  readonly timeoutMs: number;
  readonly readRetry: ReadRetry;
}

/** Decides when a read request is retried. */
export interface ReadRetry {
  /** Includes the first attempt. */
  readonly maxAttempts: number;
  readonly statuses: readonly number[];
  readonly maxDelayMs: number;
}

/** For services whose callers decide themselves what to repeat. */
export const noReadRetry: ReadRetry = { maxAttempts: 1, statuses: [], maxDelayMs: 0 };

interface ApiConfigOptions extends BaseUrlSources {
  getClientHeaders?: () => Record<string, string>;
}

/** Creates the configuration for the main service. Throws if its base URL is missing or invalid. */
export function createNuvikWorkApiConfig(
  { getClientHeaders, ...sources }: ApiConfigOptions = {},
  endpoints = getServiceEndpoints(),
): NuvikWorkApiConfig {
  return createApiConfigFor(endpoints.resolveBaseUrl(sources), getClientHeaders);
}

/** Creates the configuration for another of the product's services. */
export function createApiConfigFor(
  baseUrl: string,
  getClientHeaders: () => Record<string, string> = getNuvikWorkClientHeaders,
): NuvikWorkApiConfig {
  return {
    baseUrl,
    getDefaultHeaders: () => ({ Accept: 'application/json', ...getClientHeaders() }),
    timeoutMs: 15_000,
    readRetry: { maxAttempts: 2, statuses: [408, 429, 502, 503, 504], maxDelayMs: 1000 },
  };
}

/** Calls the listener when an existing configuration may be out of date. */
export function onNuvikWorkApiConfigChanged(listener: () => void): Dispose {
  const subscriptions = [
    getDeviceEnvironment().onChange(listener),
    getServiceEndpoints().onSessionOriginChange(listener),
  ];
  return () => disposeAll(subscriptions);
}

/** Returns the headers that identify the build, the platform and the app mode. */
export function getNuvikWorkClientHeaders(
  options: { appModeId?: string; projectEnv?: string } = {},
): Record<string, string> {
  const release = getRuntimeReleaseVersion();
  const projectEnvironment = process.env.DOVRI_ENV === 'test' && options.projectEnv?.trim();
  return {
    'X-NuvikWork-Version': getApplicationVersion(),
    'X-NuvikWork-Release-Version': release,
    'X-NuvikWork-Build': getBuildNumberFromUpgradeVersion(release),
    'X-NuvikWork-Platform': process.platform,
    'X-NuvikWork-Arch': process.arch,
    'X-NuvikWork-Channel': CHANNEL,
    'X-NuvikWork-App-Mode': options.appModeId || AppProfile.appModeId,
    ...(projectEnvironment && { 'X-NuvikWork-Project-Env': projectEnvironment }),
  };
}
