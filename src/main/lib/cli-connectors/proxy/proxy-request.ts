import type { IncomingMessage } from 'node:http';
import { CodedError } from '#shared/errors.ts';

/** What a tool can read in the answer to a refused request. */
export type HttpProxyErrorCode =
  /** The lease has ended, or the request names another tool. */
  | 'connector_invocation_not_found'
  | 'connector_capability_rejected'
  /** The user has changed the connector or the account since the tool was started. */
  | 'authorization_changed'
  | 'connector_sign_in_required'
  | 'connector_tool_disabled'
  /** The connector has no server that the proxy could reach. */
  | 'connector_binding_unavailable'
  | 'method_not_allowed'
  | 'reserved_or_duplicate_header'
  | 'invalid_request_header'
  | 'invalid_request_body'
  | 'source_identity_required'
  | 'target_url_required'
  | 'target_url_not_allowed'
  | 'request_body_too_large'
  | 'response_body_too_large'
  | 'gateway_request_failed';

/** Tells the tool why the proxy has refused its request. */
export class HttpProxyError extends CodedError {
  declare readonly code: HttpProxyErrorCode;
  readonly status: number;

  constructor(status: number, code: HttpProxyErrorCode, message?: string) {
    super(code, { message });
    this.status = status;
  }
}

/** Names the tool. Its value is the `source_identity` that the market publishes. */
export const sourceIdentityHeader = 'x-nkwork-source-identity';
/** Proves that the request comes from the run that has got the lease. */
export const capabilityHeader = 'x-nkwork-capability';
/** The address that the tool wants to reach. */
export const targetUrlHeader = 'x-nkwork-target-url';
export const sessionHeader = 'mcp-session-id';

const forwardedHeaders = new Set([
  sourceIdentityHeader,
  targetUrlHeader,
  sessionHeader,
  'mcp-protocol-version',
  'accept',
  'accept-language',
  'content-type',
  'if-match',
  'if-none-match',
]);
/** HTTP clients add these by themselves. They concern only the connection to the proxy. */
const connectionHeaders = new Set([
  capabilityHeader,
  'accept-encoding',
  'connection',
  'content-length',
  'expect',
  'host',
  'keep-alive',
  'sec-fetch-mode',
  'transfer-encoding',
  'user-agent',
]);
const maxSourceIdentityLength = 256;
const maxValueLength = 16_384;

/**
 * Returns the headers that go to the connector's server. Throws `HttpProxyError` for any other header, because the
 * application adds the credentials itself.
 */
export function requestHeaders(rawHeaders: readonly string[]): Headers {
  const headers = new Headers();
  for (let index = 0; index < rawHeaders.length; index += 2) {
    const name = rawHeaders[index]!.toLowerCase();
    if (connectionHeaders.has(name)) continue;
    if (!forwardedHeaders.has(name) || headers.has(name)) {
      throw new HttpProxyError(
        400,
        'reserved_or_duplicate_header',
        `The header "${name}" is not allowed, or was sent twice`,
      );
    }
    const value = rawHeaders[index + 1]!;
    const limit = name === sourceIdentityHeader ? maxSourceIdentityLength : maxValueLength;
    if (value.length > limit) throw new HttpProxyError(400, 'invalid_request_header');
    headers.set(name, value);
  }
  if (!headers.get(sourceIdentityHeader)) {
    throw new HttpProxyError(400, 'source_identity_required');
  }
  if (!headers.get(targetUrlHeader)) throw new HttpProxyError(400, 'target_url_required');
  return headers;
}

/** Reads all of a body that is too large, so that the tool gets the error. */
export async function readBody(incoming: IncomingMessage, maxBytes: number): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let total = 0;
  for await (const chunk of incoming as AsyncIterable<Buffer>) {
    total += chunk.length;
    if (total <= maxBytes) chunks.push(chunk);
  }
  if (total > maxBytes) throw new HttpProxyError(413, 'request_body_too_large');
  return Buffer.concat(chunks);
}
