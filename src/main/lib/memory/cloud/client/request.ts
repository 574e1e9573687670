import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { NuvikWorkApiSession, type TokenSource } from '#main/auth/api/api-session.ts';
import {
  createNuvikWorkApiConfig,
  type NuvikWorkApiConfig,
} from '#main/lib/config/product-api/api-config.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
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
  /** Throws once the identity that the client was made for is no longer active. */
  assertCurrent: () => void;
  createConfig?: () => NuvikWorkApiConfig;
}

const requestTimeoutMs = 30_000;

/** Returns the request step of a client. Throws if the service is not at a plain HTTPS address. */
export function createCloudRequest(
  authManager: TokenSource,
  baseUrl: string,
  { fetch, assertCurrent, createConfig = createNuvikWorkApiConfig }: CloudClientContext,
): SendCloudRequest {
  const url = new URL(baseUrl);
  if (url.protocol !== 'https:' || url.username || url.password || url.search || url.hash) {
    throw new Error('Cloud memory API requires an HTTPS base URL');
  }
  const session = new NuvikWorkApiSession({
    config: { ...createConfig(), baseUrl, timeoutMs: requestTimeoutMs },
    fetchImpl: fetch,
    resolveAuthManager: () => authManager,
  });
  return async ({ acceptNotModified = false, beforeSend, ...request }) => {
    let unchanged: CloudAnswer | undefined;
    try {
      const { status, data, headers } = await session.request(request, {
        beforeSend() {
          assertCurrent();
          beforeSend?.();
        },
        onResponseFailure(response) {
          if (response.status !== 304 || !acceptNotModified) return;
          unchanged = { status: 304, data: undefined, etag: readTag(response.headers) };
        },
      });
      return { status, data, etag: readTag(headers) };
    } catch (error) {
      if (unchanged && error instanceof ApiHttpError) return unchanged;
      throw toCloudMemoryError(error);
    }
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

function readTag(headers: Headers): string | undefined {
  return headers.get('ETag') ?? undefined;
}
