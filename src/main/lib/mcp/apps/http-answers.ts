import type { Readable } from 'node:stream';
import { errorCode, errorMessage } from '#shared/errors.ts';

const statusOfCode: Readonly<Record<string, number>> = {
  RUNTIME_NOT_REGISTERED: 404,
  DISCOVERY_TIMEOUT: 503,
  DISCOVERY_FAILED: 500,
  UPSTREAM_OWNER_CONFLICT: 500,
};

/** Returns the HTTP answer for a view whose runtime has not started. */
export function resolveMcpAppRuntimeHttpError(error: unknown): { status: number; message: string } {
  const message = errorMessage(error);
  const status = statusOfCode[errorCode(error) ?? ''];
  return status === undefined
    ? { status: 502, message: `Failed to initialize MCP App runtime: ${message}` }
    : { status, message };
}

/** Reads a request's body. Returns undefined if it is longer than `maxBytes`. */
export function readBody(
  stream: Readable,
  maxBytes: number,
  signal?: AbortSignal,
): Promise<Buffer | undefined> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = [];
    let length = 0;
    const stop = (): void => {
      stream.off('data', add).off('end', finish).off('error', fail);
      signal?.removeEventListener('abort', abort);
    };
    const fail = (error: Error): void => {
      stop();
      reject(error);
    };
    const finish = (): void => {
      stop();
      resolve(Buffer.concat(chunks));
    };
    /** Lets the rest of the body drain, so that the connection stays usable. */
    const abandon = (): void => {
      stop();
      stream.on('error', () => undefined).resume();
    };
    const abort = (): void => {
      abandon();
      reject(new DOMException('Request aborted', 'AbortError'));
    };
    const add = (chunk: Buffer): void => {
      length += chunk.length;
      chunks.push(chunk);
      if (length <= maxBytes) return;
      abandon();
      resolve(undefined);
    };
    if (signal?.aborted) {
      abort();
      return;
    }
    signal?.addEventListener('abort', abort, { once: true });
    stream.on('data', add).on('end', finish).on('error', fail);
  });
}
