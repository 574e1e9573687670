import type { LookupAddress } from 'node:dns';
import { isIP, type LookupFunction } from 'node:net';
import { networkInterfaces } from 'node:os';
import { promisify } from 'node:util';
import ipaddr from 'ipaddr.js';
import { CodedError, hasErrorCode } from '#shared/errors.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import { isLocalHost } from './local-addresses.ts';
import { isAddressPrivate } from './private-address.ts';

/** Proxy programs that take over all traffic let every name lead to an address of this range. */
const proxiedNames = ipaddr.IPv4.parseCIDR('198.18.0.0/15');

/** A computer often has a public address of its own, at which its local servers answer as well. */
export function isPublicAddress(text: string, interfaces = networkInterfaces()): boolean {
  const address = ipaddr.process(text);
  if (isLocalHost(address.toString(), interfaces)) return false;
  if (address instanceof ipaddr.IPv4) {
    return address.match(proxiedNames) || !isAddressPrivate(address.toString());
  }
  // Networks without IPv4 reach its servers through these addresses, which end with the server's own.
  if (address.range() === 'rfc6052') {
    return isPublicAddress(address.toByteArray().slice(-4).join('.'), interfaces);
  }
  // Global unicast addresses begin with the bits 001.
  return address.range() === 'unicast' && address.parts[0]! >> 13 === 1;
}

/** Returns whether a URL names a public web host. What a host name leads to is checked on connecting. */
export function isPublicWebAddress(text: string): boolean {
  const url = URL.parse(text);
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return false;
  const host = url.hostname.replaceAll(/^\[|\]$/g, '');
  return host !== '' && !isLoopbackHost(host) && (isIP(host) === 0 || isPublicAddress(host));
}

/**
 * Returns a lookup that fails unless all addresses of the host are public. The connection uses the addresses that were
 * checked, because a second lookup could give others.
 */
export function publicLookup(lookup: LookupFunction): LookupFunction {
  return (hostname, options, callback) => {
    lookup(hostname, { ...options, all: true }, (error, found) => {
      const addresses = found as LookupAddress[];
      const [first] = addresses ?? [];
      if (error || !first) return callback(error ?? refuseAddress(hostname), '');
      if (!addresses.every(({ address }) => isPublicAddress(address))) {
        return callback(refuseAddress(hostname), '');
      }
      if (options.all) callback(null, addresses);
      else callback(null, first.address, first.family);
    });
  };
}

/** Throws "ADDRESS_NOT_PUBLIC" if `lookup` finds an address of the host that is not public. */
export async function assertPublicHost(hostname: string, lookup: LookupFunction): Promise<void> {
  await promisify(publicLookup(lookup))(hostname, { all: true }).catch((error: unknown) => {
    // Behind a proxy, this computer may be unable to resolve public names at all.
    if (hasErrorCode(error, 'ADDRESS_NOT_PUBLIC')) throw error;
  });
}

/** The message tells an agent how to read a page of the intranet. Commands have questions of their own. */
export function refuseAddress(host: string): CodedError {
  const message = `${host} is on this computer or its local network, where only commands such as curl can read pages. Use one if the user wants that`;
  return new CodedError('ADDRESS_NOT_PUBLIC', { message });
}
