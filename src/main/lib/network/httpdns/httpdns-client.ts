import { serviceOrigins } from '#shared/profile/origins.ts';
import type { NetworkFetch } from '../request-options.ts';

/** The credentials of the HTTP-DNS service. They are never logged and go only to its client. */
export interface HttpdnsAccount {
  accountId: string;
  secretKey: string;
}

export interface HttpdnsAnswer {
  /** IPv4 addresses in order of preference. */
  addresses: string[];
  ttlSeconds?: number;
  queryId?: string;
}

export interface HttpdnsClientOptions {
  timeout: number;
  enableCache: boolean;
  /** Allows an expired result when the service cannot be reached. */
  enableExpiredIP: boolean;
  enableHTTPS: boolean;
  logger: Record<'debug' | 'info' | 'warn' | 'error', (line: string) => void>;
}

export interface HttpdnsClient {
  close: () => Promise<void>;
  setPreResolveHosts: (hosts: readonly string[]) => void;
  isHealthy: () => boolean;
  getHttpDnsResultForHostSync: (
    host: string,
    options: { timeout: number },
  ) => Promise<HttpdnsAnswer | undefined>;
}

/** The loadable module that creates clients for the HTTP-DNS service. */
export interface HttpdnsSdk {
  createHTTPDNSClient: (
    accountId: string,
    secretKey: string,
    options: HttpdnsClientOptions,
  ) => HttpdnsClient;
}

/** Loads the client. `fetch` must not resolve through HTTP-DNS itself. */
export async function loadHttpdnsSdk(fetch: NetworkFetch): Promise<HttpdnsSdk> {
  const { HttpdnsServiceClient } = await import('./service-client.ts');
  return {
    createHTTPDNSClient: (accountId, secretKey, options) =>
      new HttpdnsServiceClient({
        origin: serviceOrigins.config,
        fetch,
        account: { accountId, secretKey },
        options,
      }),
  };
}
