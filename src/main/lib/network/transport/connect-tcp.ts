import { connect } from 'node:net';

/** Opens a connection and closes it again: it only shows that somebody listens. */
export function connectTcp(
  host: string,
  port: number,
  timeoutMs: number,
  signal?: AbortSignal,
): Promise<void> {
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted();
    const socket = connect({ host, port, timeout: timeoutMs });
    const end = (settle: () => void): void => {
      signal?.removeEventListener('abort', abort);
      // Kept, because the socket may still report an error while it closes.
      socket
        .removeAllListeners()
        .on('error', () => {})
        .destroy();
      settle();
    };
    const fail = (error: unknown) => end(() => reject(error));
    const abort = () => fail(signal?.reason);
    signal?.addEventListener('abort', abort, { once: true });
    socket.once('connect', () => end(resolve));
    socket.once('error', fail);
    socket.once('timeout', () => fail(new Error(`tcp connect timed out after ${timeoutMs}ms`)));
  });
}
