import { lookup } from 'node:dns';
import type { LookupFunction } from 'node:net';
import Agent from 'undici/lib/dispatcher/agent.js';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import type { NetworkRequestInit } from '#main/lib/network/request-options.ts';
import { getTrustedContext } from '#main/lib/network/tls-trust.ts';
import { readAddressMap } from '#main/lib/network/transport/address-map.ts';
import { createConnector } from '#main/lib/network/transport/connector.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isTambloHost } from './endpoints.ts';
import { fetchTambloNormally, type TambloRequest } from './requests.ts';

const openApiCode = 'Forbidden.AccessDenied.IpNotInWhiteList';
const olderApiCode = 60020;
const legacySubCode = 'isv.ip-not-in-whitelist';
const legacyWording = /ip\b.{0,200}\bwhite ?list|不在白名单/i;

interface FallbackDeps {
  sendNormally?: TambloRequest;
  sendOverIpv4?: TambloRequest;
  isPlatformHost?: (hostname: string) => boolean;
}

/** Returns the platform's code if it refused the caller's address, whose list admits only some. */
export async function readTambloWhitelistErrorCode(
  response: Response,
): Promise<string | undefined> {
  if (response.status !== 403 && response.status !== 200) return undefined;
  const body: unknown = await response
    .clone()
    .json()
    .catch(() => undefined);
  if (!isRecord(body)) return undefined;
  if (body.code === openApiCode) return openApiCode;
  const number = Number(body.errcode);
  if (number === olderApiCode) return String(olderApiCode);
  const message = typeof body.errmsg === 'string' ? body.errmsg : '';
  return number === 88 && legacyWording.test(message) ? legacySubCode : undefined;
}

/**
 * Sends a request, and once more over IPv4 if the platform refused the caller's address: companies often list only
 * their IPv4 addresses.
 */
export async function fetchTambloWithIpv4Fallback(
  address: string | URL | Request,
  options: RequestInit | undefined,
  log: CategoryLogger,
  deps: FallbackDeps = {},
): Promise<Response> {
  const { sendNormally = fetchTambloNormally, sendOverIpv4 = sendDirectlyOverIpv4 } = deps;
  const { isPlatformHost = isTambloHost } = deps;
  // The body of a request object can be read only once.
  const copy = address instanceof Request ? address.clone() : address;
  const response = await sendNormally(address, options);
  const url = new URL(address instanceof Request ? address.url : address);
  if (!isPlatformHost(url.hostname)) return response;
  const code = await readTambloWhitelistErrorCode(response);
  if (!code) return response;

  log.warn('Tamblo request rejected by IP whitelist, retrying once via direct IPv4', {
    // The query can hold the application's secret.
    url: url.origin + url.pathname,
    status: response.status,
    code,
  });
  try {
    const second = await sendOverIpv4(copy, options);
    const secondCode = await readTambloWhitelistErrorCode(second);
    if (second.ok && !secondCode) log.info('Tamblo direct IPv4 retry succeeded');
    else {
      const failure = { status: second.status, code: secondCode };
      log.warn('Tamblo direct IPv4 retry failed', failure);
    }
    return second;
  } catch (error) {
    log.warn('Tamblo direct IPv4 retry raised an exception', { error: errorMessage(error) });
    return response;
  }
}

const ipv4Lookup: LookupFunction = (hostname, options, callback) =>
  lookup(hostname, { ...options, family: 4 }, callback);

let agent: NetworkRequestInit['dispatcher'];

/** A proxy still applies: only it decides by which address the platform is reached. */
const sendDirectlyOverIpv4: TambloRequest = (address, options) => {
  agent ??= createIpv4Agent();
  return getNetworkRuntime().getFetch()(address, { ...options, dispatcher: agent });
};

function createIpv4Agent(): NetworkRequestInit['dispatcher'] {
  const connect = createConnector({
    getTrustedContext,
    readAddressMap: () => readAddressMap(process.env),
    lookup: ipv4Lookup,
  });
  return new Agent({ connect });
}
