import { lookup } from 'node:dns';
import { isIP, type LookupFunction } from 'node:net';
import { isPublicAddress } from '#main/lib/permissions/hooks/hook-endpoint.ts';

const families: Readonly<Record<string, number | undefined>> = { 4: 4, 6: 6, IPv4: 4, IPv6: 6 };

/** Returns whether pages may show the address, and downloads may ask for it. Names are checked when they are resolved. */
export function isSafeReferenceKitAssetUrl(url: string): boolean {
  if (!URL.canParse(url)) return false;
  const { protocol, username, password, hostname } = new URL(url);
  if (!/^https?:$/.test(protocol) || username || password) return false;
  const host = hostname.toLowerCase().replace(/\.$/, '');
  if (!host || host === 'localhost' || host.endsWith('.localhost')) return false;
  const literal = host.replace(/^\[(.*)\]$/, '$1');
  return !isIP(literal) || !isBlockedReferenceKitAddress(literal);
}

export const isSafeReferenceKitDownloadUrl = isSafeReferenceKitAssetUrl;

export function isBlockedReferenceKitAddress(address: string): boolean {
  return !isPublicAddress(address);
}

/** Returns a lookup that refuses a host if any of its addresses is not on the public internet. */
export function createSafeLookup(resolve: typeof lookup = lookup): LookupFunction {
  return (hostname, options, callback) => {
    resolve(hostname, { all: true, family: 0 }, (error, addresses) => {
      if (error) return callback(error, '');
      const isPublic = addresses.every(
        ({ address, family }) =>
          isIP(address) === family && family !== 0 && !isBlockedReferenceKitAddress(address),
      );
      if (addresses.length === 0 || !isPublic) {
        return callback(new Error('Reference kit asset address is not public'), '');
      }
      const family = families[options.family ?? 0];
      const kept = family ? addresses.filter((item) => item.family === family) : addresses;
      const [first] = kept;
      if (!first) return callback(new Error('Reference kit asset address family unavailable'), '');
      if (options.all) callback(null, kept);
      else callback(null, first.address, first.family);
    });
  };
}

export const safeLookup = createSafeLookup();
