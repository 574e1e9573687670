import { mkdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { NetworkProxy } from '#platform/sandbox-network/network-proxy.ts';

/** Has the proxy listen on a socket that other users cannot reach. Its path must be short. */
export async function listenBriefly(taskId: string, proxy: NetworkProxy): Promise<string> {
  removeSocket(taskId);
  const folder = socketFolderOf(taskId);
  mkdirSync(folder, { mode: 0o700 });
  const socketPath = path.join(folder, 'proxy');
  await proxy.listen(socketPath);
  return socketPath;
}

function socketFolderOf(taskId: string): string {
  return path.join(tmpdir(), `nuvikwork-${taskId}`);
}

/** Removes the socket of a process that was killed while the agent started. */
export function removeSocket(taskId: string): void {
  rmSync(socketFolderOf(taskId), { recursive: true, force: true });
}
