import { disposeAll } from '#shared/async/disposable.ts';
import { ProtocolError, SdkError, SdkErrorCode } from '@modelcontextprotocol/client';
import {
  appError,
  RPC_INTERNAL_ERROR,
  RPC_SERVER_ERROR,
  RpcError,
} from '#shared/embedded-apps/errors.ts';
import type { JsonRpcErrorObject } from '#shared/embedded-apps/json-rpc.ts';
import type { MessageLease } from './message-budget.ts';

export const internalWireError = (): ProtocolError =>
  new ProtocolError(RPC_INTERNAL_ERROR, 'Internal error');

export const serverWireError = (message: string): ProtocolError =>
  new ProtocolError(RPC_SERVER_ERROR, message);

const receivedError = Symbol('receivedError');

/** Keeps the errors of received responses until their requests have read them. */
export class ReceivedErrors {
  readonly #releases = new Set<() => void>();

  /**
   * Returns the `data` for the MCP library to carry. The library rebuilds some errors from their data, so the
   * original travels hidden, and the requester reads the exact code, message and data from it.
   */
  hide(error: JsonRpcErrorObject, lease: MessageLease): object {
    lease.retain();
    const record: { error?: JsonRpcErrorObject } = { error };
    const release = (): void => {
      if (!this.#releases.delete(release)) return;
      clearTimeout(timer);
      delete record.error;
      lease.release();
    };
    const timer = setTimeout(release, 0);
    this.#releases.add(release);
    const take = (): JsonRpcErrorObject | undefined => {
      const { error: received } = record;
      release();
      return received;
    };
    return Object.defineProperty({}, receivedError, { value: take });
  }

  releaseAll(): void {
    disposeAll(this.#releases);
  }
}

/** Converts a failure of the MCP library's request call to the error that the requester gets. */
export function toRequestError(error: unknown): unknown {
  if (ProtocolError.isInstance(error)) {
    const take = (
      error.data as { [receivedError]?: () => JsonRpcErrorObject | undefined } | undefined
    )?.[receivedError];
    const { code, message, data } = take?.() ?? error;
    return new RpcError(code, message, data);
  }
  if (SdkError.isInstance(error) && error.code === SdkErrorCode.RequestTimeout) {
    return appError('TimeoutError', 'Request timed out', { cause: error });
  }
  return error;
}
