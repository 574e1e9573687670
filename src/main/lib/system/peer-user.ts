import { existsSync, readFileSync } from 'node:fs';
import type { Socket } from 'node:net';

/** Returns whether another user of this computer has opened the connection to 127.0.0.1. Only Linux tells. */
export function isFromOtherUser({
  localPort,
  remotePort,
}: Pick<Socket, 'localPort' | 'remotePort'>): boolean {
  if (process.platform !== 'linux') return false;
  // A program can reach an IPv4 address through a socket of either family. The second is missing without IPv6.
  const lines = ['/proc/net/tcp', '/proc/net/tcp6']
    .filter((file) => existsSync(file))
    .flatMap((file) => readFileSync(file, 'utf8').split('\n'));
  return lines.some((line) => {
    const [, local = '', remote = '', , , , , userId] = line.trim().split(/\s+/);
    const isPeer = portOf(local) === remotePort && portOf(remote) === localPort;
    return isPeer && Number(userId) !== process.getuid!();
  });
}

function portOf(address: string): number {
  return Number.parseInt(address.split(':')[1] ?? '', 16);
}
