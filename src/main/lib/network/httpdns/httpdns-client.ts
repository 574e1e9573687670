import { CodedError } from '#shared/errors.ts';

/** The account at the HTTP-DNS service. Never logged, and handed to nobody but its client. */
export interface HttpdnsAccount {
  accountId: string;
  secretKey: string;
}

export interface HttpdnsAnswer {
  /** IPv4, the best first. */
  addresses: string[];
  ttlSeconds?: number;
  queryId?: string;
}

export interface HttpdnsClientOptions {
  timeout: number;
  enableCache: boolean;
  /** Answers that are past their time are better than none. */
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

/** The module of the service's client, which a build may bring along. */
export interface HttpdnsSdk {
  createHTTPDNSClient: (
    accountId: string,
    secretKey: string,
    options: HttpdnsClientOptions,
  ) => HttpdnsClient;
}

/** The service's client is no free software; a build that has it loads its module here. */
export async function loadHttpdnsSdk(): Promise<HttpdnsSdk> {
  throw new CodedError('HTTPDNS_SDK_MISSING');
}
