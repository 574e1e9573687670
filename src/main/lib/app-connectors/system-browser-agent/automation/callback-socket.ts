import { once } from 'node:events';
import { chmod, lstat, mkdir, rm } from 'node:fs/promises';
import { connect, createServer, type Socket } from 'node:net';
import path from 'node:path';
import { createInterface } from 'node:readline';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** Makes room for the socket. Throws if another process serves it, or its directory is a link. */
export async function prepareCallbackSocketPath(
  socketPath: string,
  log: CategoryLogger,
): Promise<void> {
  const directory = path.dirname(socketPath);
  await mkdir(directory, { recursive: true, mode: 0o700 });
  if (!(await lstat(directory)).isDirectory()) {
    throw new Error(`Harmony browser socket directory is invalid: ${directory}`);
  }
  await chmod(directory, 0o700).catch((error: unknown) => {
    const fields = { error: errorMessage(error) };
    log.warn('Failed to restrict Harmony browser socket directory permissions', fields);
  });
  const hasFile = await lstat(socketPath).then(
    () => true,
    () => false,
  );
  if (!hasFile) return;
  if (await isServed(socketPath)) {
    throw new Error(`Harmony browser callback socket is already in use: ${socketPath}`);
  }
  await rm(socketPath, { force: true });
  log.warn('Removed stale Harmony browser callback socket', { socketPath });
}

/** Receives the browser's messages, one per line. `receive` gets each with the function that answers it. */
export async function listenForCallbacks(
  socketPath: string,
  receive: (text: string, answer: (message: object) => void) => void,
  log: CategoryLogger,
): Promise<AsyncDispose> {
  await prepareCallbackSocketPath(socketPath, log);
  const sockets = new Set<Socket>();
  const server = createServer((socket) => {
    sockets.add(socket);
    socket.on('close', () => sockets.delete(socket));
    socket.on('error', (error) =>
      log.warn('Harmony browser callback connection failed', { error: error.message }),
    );
    const answer = (message: object): void => {
      if (socket.writable) socket.write(`${JSON.stringify(message)}\n`);
    };
    const lines = createInterface({ input: socket });
    lines.on('line', (text) => receive(text, answer));
    // It repeats the errors of the socket, which are logged above.
    lines.on('error', () => {});
  });
  server.listen(socketPath);
  await once(server, 'listening');
  await chmod(socketPath, 0o600);
  return async () => {
    const closed = once(server, 'close');
    server.close();
    for (const socket of sockets) socket.destroy();
    await closed;
  };
}

async function isServed(socketPath: string): Promise<boolean> {
  const socket = connect(socketPath);
  try {
    await once(socket, 'connect');
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}
