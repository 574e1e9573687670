import { BlockList, isIP } from 'node:net';
import { networkInterfaces } from 'node:os';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import { trimTextEnd } from '#shared/trim-text.ts';

/** Removes the brackets of an IPv6 address and the final dot of a domain. */
export function normalizeHost(host: string): string {
  return trimTextEnd(host.toLowerCase().replaceAll(/^\[|\]$/g, ''), /\./);
}

/** Returns whether a name or address leads to this computer, or to a cloud's metadata service. */
export function isLocalHost(host: string, interfaces = networkInterfaces()): boolean {
  if (isLoopbackHost(host)) return true;
  const version = isIP(host);
  if (version === 0) return false;
  // A block list also matches the IPv4-mapped form of an address.
  const local = new BlockList();
  local.addSubnet('0.0.0.0', 8);
  local.addSubnet('127.0.0.0', 8);
  local.addSubnet('169.254.0.0', 16);
  local.addSubnet('::', 127, 'ipv6');
  local.addSubnet('fe80::', 10, 'ipv6');
  for (const own of Object.values(interfaces).flatMap((entries) => entries ?? [])) {
    local.addAddress(own.address, own.family === 'IPv4' ? 'ipv4' : 'ipv6');
  }
  return local.check(host, version === 4 ? 'ipv4' : 'ipv6');
}
