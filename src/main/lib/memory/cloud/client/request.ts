import { NuvikWorkApiSession, type TokenSource } from '#main/auth/api/api-session.ts';
import { createServiceClient } from '#main/auth/api/service-client.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import type { Lease } from '#main/lib/system/lease.ts';
import { CloudMemoryError, toCloudMemoryError } from '../errors.ts';

export interface CloudRequest extends Pick<
  ApiRequest,
  'method' | 'path' | 'query' | 'headers' | 'json' | 'signal'
> {
  /** Returns a 304 answer instead of failing. */
  acceptNotModified?: boolean;
  /** Runs right before the request is sent. If it throws, nothing is sent. */
  beforeSend?: () => void;
}

export interface CloudAnswer {
  status: number;
  data: unknown;
  etag: string | undefined;
}

export type SendCloudRequest = (request: CloudRequest) => Promise<CloudAnswer>;

/** What a client needs of the application around it. */
export interface CloudClientContext {
  fetch: typeof globalThis.fetch;
  /** Ends with the identity that the client was made for. */
  lease: Lease;
  getClientHeaders?: () => Record<string, string>;
}

const requestTimeoutMs = 30_000;

/** Returns the request step of a client. Throws if the service is not at a plain HTTPS address. */
export function createCloudRequest(
  authManager: TokenSource,
  baseUrl: string,
  { fetch, lease, getClientHeaders }: CloudClientContext,
): SendCloudRequest {
  const url = new URL(baseUrl);
  if (url.protocol !== 'https:' || url.username || url.password || url.search || url.hash) {
    throw new Error('Cloud memory API requires an HTTPS base URL');
  }
  const client = createServiceClient({
    baseUrl,
    errorCodes: toCloudMemoryError,
    timeoutMs: requestTimeoutMs,
    getClientHeaders,
    createSession: (config) =>
      new NuvikWorkApiSession({ config, fetchImpl: fetch, resolveAuthManager: () => authManager }),
  });
  return async (request) => {
    const answer = await client.send({ ...request, assertCurrent: lease.assertCurrent });
    const { status, data, headers } = answer;
    return { status, data, etag: headers.get('ETag') ?? undefined };
  };
}

/** Returns whether the tag is a strong entity tag. */
export function isStrongTag(etag: string | undefined): etag is string {
  return etag !== undefined && /^"[\x21\x23-\x7E\x80-\xFF]*"$/.test(etag);
}

export function quote(version: string): string {
  return `"${version}"`;
}

export function assertNotModified(sent: string | undefined, received: string | undefined): void {
  if (sent === undefined || sent !== received) throw new CloudMemoryError('INVALID_NOT_MODIFIED');
}
