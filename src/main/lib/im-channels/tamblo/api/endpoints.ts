import { isLoopbackHost } from '#shared/loopback-host.ts';
import { tambloOrigins } from '#shared/profile/origins.ts';

/** Where an edition of the platform is reached. No address ends in a slash. */
export interface TambloEndpoints {
  /** The open API, whose paths begin with `/v1.0/`. */
  apiBaseUrl: string;
  /** The older open API, of `/gettoken` and the paths that begin with `/topapi/`. */
  oapiBaseUrl: string;
  /** The address that opens a connection for events. */
  streamGatewayUrl: string;
  /** The site on which developers manage their applications. */
  openPlatformUrl: string;
}

const streamGatewayPath = '/v1.0/gateway/connections/open';

export const defaultTambloEndpoints: Readonly<TambloEndpoints> = {
  apiBaseUrl: tambloOrigins.openApi,
  oapiBaseUrl: tambloOrigins.olderOpenApi,
  streamGatewayUrl: tambloOrigins.openApi + streamGatewayPath,
  openPlatformUrl: tambloOrigins.openPlatform,
};

/** Returns the endpoints of one server that takes the place of the whole platform. */
export function endpointsAt(origin: string): TambloEndpoints {
  return {
    apiBaseUrl: origin,
    oapiBaseUrl: origin,
    streamGatewayUrl: origin + streamGatewayPath,
    openPlatformUrl: origin,
  };
}

/** Returns the server that `NUVIKWORK_TAMBLO_ORIGIN` names for tests. Secrets go there, so it must be this machine. */
export function readStandInOrigin(): string | undefined {
  const origin = process.env.NUVIKWORK_TAMBLO_ORIGIN;
  if (!origin) return undefined;
  if (isLoopbackHost(new URL(origin).hostname)) return origin;
  throw new Error('NUVIKWORK_TAMBLO_ORIGIN must name this machine');
}

const platformDomain = new URL(tambloOrigins.openApi).hostname.split('.').slice(-2).join('.');

/** Returns whether the host belongs to the platform. */
export function isTambloHost(hostname: string): boolean {
  return hostname === platformDomain || hostname.endsWith(`.${platformDomain}`);
}
