import { sendWithRenewal } from '#main/auth/api/api-session.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { Lease, Term } from '#main/lib/system/lease.ts';
import { type OpenPlatformErrorCode, openPlatformErrorCodes } from '#shared/apps/open-platform.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { AuthorizationDiagnostic } from '#shared/rpc/authorization-diagnostic.ts';
import type * as z from 'zod';

interface Details {
  /** The HTTP status, if the platform has answered. */
  readonly status?: number;
  readonly diagnostic?: AuthorizationDiagnostic;
  readonly cause?: unknown;
}

/** Reports that an operation with the open platform failed. The message is the code. */
export class OpenPlatformHttpError extends CodedError {
  declare readonly code: OpenPlatformErrorCode;
  readonly status?: number;
  readonly diagnostic?: AuthorizationDiagnostic;

  constructor(code: OpenPlatformErrorCode, { status, diagnostic, cause }: Details = {}) {
    super(code, { cause });
    if (status !== undefined) this.status = status;
    if (diagnostic) this.diagnostic = diagnostic;
  }
}

interface Options {
  readonly origin: string;
  /** Nothing is sent or returned once it has ended. */
  readonly lease: Lease;
  /** Returns a new token each time. */
  readonly credential: (signal: AbortSignal) => Promise<string>;
  readonly fetch: NetworkFetch;
  readonly timeoutMs?: number;
}

interface OpenPlatformRequest {
  readonly method: 'GET' | 'POST';
  readonly path: string;
  readonly json?: unknown;
  /** Names the request in the diagnostics of a failed authorization. */
  readonly stage: string;
  readonly signal?: AbortSignal;
  readonly timeoutMs?: number;
  readonly maxBytes?: number;
}

const defaultTimeoutMs = 15_000;
const maxJsonBytes = 1024 * 1024;

/** Calls the open platform with the credential that the account has for it. */
export class OpenPlatformHttpClient {
  readonly #options: Options;

  constructor(options: Options) {
    this.#options = options;
  }

  /** Returns a client that also ends with these terms. */
  with(...terms: readonly Term[]): OpenPlatformHttpClient {
    const { lease } = this.#options;
    return new OpenPlatformHttpClient({ ...this.#options, lease: lease.with(...terms) });
  }

  async call<Content>(request: OpenPlatformRequest, schema: z.ZodType<Content>): Promise<Content> {
    const bytes = await this.download(request);
    const content = schema.safeParse(parseJson(Buffer.from(bytes).toString()));
    if (content.success) return content.data;
    throw new OpenPlatformHttpError('invalid_response', { cause: content.error });
  }

  /** Returns the body of the answer. */
  download(request: OpenPlatformRequest): Promise<Uint8Array> {
    const { maxBytes = maxJsonBytes } = request;
    return this.send(request, async (response, signal) => {
      const bytes = await readOpenPlatformBody(response, maxBytes, signal);
      if (response.ok) return bytes;
      const { status } = response;
      const code = readErrorCode(parseJson(Buffer.from(bytes).toString()));
      const { stage, method, path } = request;
      const diagnostic = { source: 'platform', stage, code, httpStatus: status, method };
      throw new OpenPlatformHttpError(code, {
        status,
        diagnostic: { ...diagnostic, endpoint: path },
      });
    });
  }

  /** Sends a request, and a second one with a new token if the first is refused. `read` gets the answer. */
  async send<Result>(
    { method, path, json, signal: outer, timeoutMs = this.#options.timeoutMs }: OpenPlatformRequest,
    read: (response: Response, signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const { origin, fetch, lease, credential } = this.#options;
    const exchange = async (signal: AbortSignal): Promise<Result> => {
      const send = (token: string): Promise<Response> => {
        lease.assertCurrent();
        return fetch(origin + path, {
          method,
          headers: {
            accept: 'application/json',
            authorization: `Bearer ${token}`,
            ...(json !== undefined && { 'content-type': 'application/json' }),
          },
          ...(json !== undefined && { body: JSON.stringify(json) }),
          // A redirect could carry the token to another host.
          redirect: 'error',
          signal,
        });
      };
      const response = await sendWithRenewal(await credential(signal), send, () =>
        credential(signal),
      );
      return read(response, signal);
    };
    const { signal } = lease.with({ signal: outer });
    const what = `${method} ${path}`;
    return lease.wait(withDeadline(timeoutMs ?? defaultTimeoutMs, exchange, { signal, what }));
  }
}

/** Returns the whole body. Throws "response_too_large" as soon as it exceeds the limit. */
export async function readOpenPlatformBody(
  response: Response,
  maxBytes: number,
  signal?: AbortSignal,
): Promise<Uint8Array> {
  if (!response.body) return new Uint8Array();
  const reader = response.body.getReader();
  const cancel = (): void => void reader.cancel().catch(() => {});
  signal?.addEventListener('abort', cancel);
  const chunks: Uint8Array[] = [];
  let total = 0;
  try {
    if (Number(response.headers.get('content-length')) > maxBytes) {
      throw new OpenPlatformHttpError('response_too_large');
    }
    for (;;) {
      signal?.throwIfAborted();
      const { done, value } = await reader.read();
      signal?.throwIfAborted();
      if (done) return Buffer.concat(chunks);
      total += value.length;
      if (total > maxBytes) throw new OpenPlatformHttpError('response_too_large');
      chunks.push(value);
    }
  } finally {
    signal?.removeEventListener('abort', cancel);
    await reader.cancel().catch(() => {});
    reader.releaseLock();
  }
}

/** Returns the code in the body of an error, if it is one that this version knows. */
function readErrorCode(body: unknown): OpenPlatformErrorCode {
  const given = isRecord(body) ? body.code : undefined;
  return openPlatformErrorCodes.find((code) => code === given) ?? 'http_error';
}
