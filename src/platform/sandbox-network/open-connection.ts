import { lookup } from 'node:dns/promises';
import { once } from 'node:events';
import { connect, isIPv6, type Socket } from 'node:net';
import { CodedError } from '#shared/errors.ts';
import { isLocalHost } from './local-addresses.ts';
import { isPublicAddress } from './public-address.ts';

export interface Destination {
  host: string;
  port: number;
  /** Set if the host must not be in the user's local network either. */
  mustBePublic?: boolean;
}

/** Opens a TCP connection. Throws `SANDBOX_LOCAL_ADDRESS` if the host leads to this computer, or is not as public as it must be. */
export type OpenConnection = (destination: Destination, signal: AbortSignal) => Promise<Socket>;

interface Deps {
  /** Returns how to reach the destination through the user's own proxy, if one applies. */
  findTunnel?: (destination: Destination) => Promise<OpenConnection | undefined>;
  resolve?: (host: string) => Promise<string[]>;
}

async function resolveAddresses(host: string): Promise<string[]> {
  return (await lookup(host, { all: true })).map(({ address }) => address);
}

/** Creates an opener that looks each host up once, and connects to the checked addresses or through the tunnel. */
export function createCheckedOpener({
  findTunnel,
  resolve = resolveAddresses,
}: Deps = {}): OpenConnection {
  return async (destination, signal) => {
    const openTunnel = await findTunnel?.(destination);
    // Behind a proxy, this computer may be unable to resolve public names at all.
    const addresses = await resolve(destination.host).catch((error: unknown) => {
      if (!openTunnel) throw error;
      return [];
    });
    const isRefused = (address: string): boolean =>
      destination.mustBePublic ? !isPublicAddress(address) : isLocalHost(address);
    if (addresses.some(isRefused)) throw new CodedError('SANDBOX_LOCAL_ADDRESS');
    if (openTunnel) return openTunnel(destination, signal);
    // The addresses that were checked are used, because a second look-up could give others.
    const checked = addresses.map((address) => ({ address, family: isIPv6(address) ? 6 : 4 }));
    const socket = connect({
      ...destination,
      signal,
      autoSelectFamily: true,
      lookup: (_host, _options, done) => done(null, checked),
    });
    await once(socket, 'connect');
    return socket;
  };
}

export function toAuthority({ host, port }: Destination): string {
  return `${isIPv6(host) ? `[${host}]` : host}:${port}`;
}
