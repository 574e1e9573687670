import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { CodedError } from '#shared/errors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { TambloEndpoints } from '../api/endpoints.ts';

export interface TambloGlobalEnvironment {
  /** The service at which applications register by QR code. */
  registrationBaseUrl: string;
  endpoints: Readonly<TambloEndpoints>;
}

interface Sources {
  readVariable?: (name: string) => string | undefined;
  readProfile?: (key: string) => string | undefined;
}

/**
 * Returns the addresses of the platform's international edition. Throws `TAMBLO_ENDPOINTS_INCOMPLETE`, or
 * `TAMBLO_PRE_ENDPOINTS_INCOMPLETE` in pre-release mode, if the profile leaves one out.
 */
export function resolveTambloGlobalEnvironment({
  readVariable = (name) => process.env[name] ?? getServiceEndpoints().readDeviceVariable(name),
  readProfile = (key) => AppProfile.bizSource('imChannels', key),
}: Sources = {}): TambloGlobalEnvironment {
  const isPreRelease = readVariable('DEVIZOVEV_CONNECT_TAMBLO_PRE') === 'true';
  const prefix = isPreRelease ? 'tambloGlobalPre' : 'tambloGlobal';
  const read = (key: string): string => {
    const address = readProfile(key)?.trim().replace(/\/$/, '');
    if (address) return address;
    throw new CodedError(
      isPreRelease ? 'TAMBLO_PRE_ENDPOINTS_INCOMPLETE' : 'TAMBLO_ENDPOINTS_INCOMPLETE',
    );
  };
  return {
    registrationBaseUrl: read(`tambloGlobalRegistration${isPreRelease ? 'Pre' : ''}BaseUrl`),
    endpoints: Object.freeze({
      apiBaseUrl: read(`${prefix}ApiBaseUrl`),
      oapiBaseUrl: read(`${prefix}OapiBaseUrl`),
      streamGatewayUrl: read(`${prefix}StreamGatewayUrl`),
      openPlatformUrl: read(`${prefix}OpenPlatformUrl`),
    }),
  };
}
