import { readdirSync, readFileSync, readlinkSync } from 'node:fs';

export interface ListeningPort {
  port: number;
  /** True when only programs on this computer can connect. */
  isLoopback: boolean;
}

const listening = '0A';
const loopback = ['0100007F', '00000000000000000000000001000000'];

/** Returns the TCP ports on which the processes listen. */
export function findListeningPorts(pids: number[]): ListeningPort[] {
  const sockets = new Set(pids.flatMap(findSockets));
  return ['tcp', 'tcp6'].flatMap((protocol) =>
    readFileSync(`/proc/net/${protocol}`, 'utf8')
      .split('\n')
      .slice(1, -1)
      .map((line) => line.trim().split(/\s+/))
      .filter(
        ([, , , state, , , , , , inode]) => state === listening && sockets.has(`socket:[${inode}]`),
      )
      .map(([, local = '']) => {
        const [address = '', port = ''] = local.split(':');
        return { port: Number.parseInt(port, 16), isLoopback: loopback.includes(address) };
      }),
  );
}

/** Returns the files of the sockets on which the processes listen. */
export function findSocketFiles(pids: number[]): string[] {
  const sockets = new Set(pids.flatMap(findSockets));
  return readFileSync('/proc/net/unix', 'utf8')
    .split('\n')
    .map((line) => line.split(/\s+/))
    .filter(([, , , , , , inode]) => sockets.has(`socket:[${inode}]`))
    .flatMap(([, , , , , , , file]) => (file?.startsWith('/') ? file : []));
}

function findSockets(pid: number): string[] {
  const directory = `/proc/${pid}/fd`;
  return readdirSync(directory).flatMap((name) => {
    try {
      return readlinkSync(`${directory}/${name}`);
    } catch {
      // The descriptor was closed in the meantime.
      return [];
    }
  });
}
