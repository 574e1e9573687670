import { isIPv4, isIPv6 } from 'node:net';

/** Returns whether the URL names an address of a private network. The loopback addresses do not count. */
export function hasPrivateNetworkUrl(url: string): boolean {
  if (!URL.canParse(url)) return false;
  const host = new URL(url).hostname.toLowerCase().replaceAll(/^\[|\]$/g, '');
  const address = toMappedIpv4(host) ?? host;
  if (address === 'localhost' || address === '::1' || address.startsWith('127.')) return false;
  if (isIPv6(address)) return address === '::' || /^(?:fc|fd|fe80:)/.test(address);
  return isIPv4(address) && isPrivateIpv4(address);
}

/** The URL parser writes ::ffff:10.0.0.1 as ::ffff:a00:1. */
function toMappedIpv4(host: string): string | undefined {
  const [, high, low] = /^::ffff:([0-9a-f]{1,4}):([0-9a-f]{1,4})$/.exec(host) ?? [];
  if (high === undefined || low === undefined) return undefined;
  const bytes = [high, low].flatMap((group) => {
    const value = parseInt(group, 16);
    return [value >> 8, value & 0xff];
  });
  return bytes.join('.');
}

function isPrivateIpv4(address: string): boolean {
  const [a = 0, b = 0] = address.split('.').map(Number);
  return (
    a === 0 ||
    a === 10 ||
    (a === 100 && b >= 64 && b <= 127) ||
    (a === 169 && b === 254) ||
    (a === 172 && b >= 16 && b <= 31) ||
    (a === 192 && (b === 0 || b === 168)) ||
    (a === 198 && (b === 18 || b === 19)) ||
    a >= 224
  );
}
