import { createHmac } from 'node:crypto';
import { SingleFlight } from '#shared/async/single-flight.ts';
import {
  type HttpdnsReply,
  httpdnsReplySchema,
  httpdnsResolvePath,
  httpdnsSignedText,
} from '#shared/httpdns.ts';
import type { NetworkFetch } from '../request-options.ts';
import type {
  HttpdnsAccount,
  HttpdnsAnswer,
  HttpdnsClient,
  HttpdnsClientOptions,
} from './httpdns-client.ts';

interface ServiceClientDeps {
  origin: string;
  /** Must not resolve through HTTP-DNS itself. */
  fetch: NetworkFetch;
  account: HttpdnsAccount;
  options: HttpdnsClientOptions;
}

const signatureLifetimeSeconds = 600;
/** After a failed query the client reports itself unhealthy and sends none for this long. */
const coolDownMs = 30_000;

/** Queries the HTTP-DNS service and caches its answers for their time to live. */
export class HttpdnsServiceClient implements HttpdnsClient {
  readonly #deps: ServiceClientDeps;
  readonly #cache = new Map<string, { answer: HttpdnsAnswer; expiresAt: number }>();
  readonly #queries = new SingleFlight<string, HttpdnsReply>();
  readonly #closed = new AbortController();
  #failedAt = -Infinity;

  constructor(deps: ServiceClientDeps) {
    this.#deps = deps;
  }

  async close(): Promise<void> {
    this.#closed.abort();
  }

  isHealthy(): boolean {
    return Date.now() - this.#failedAt >= coolDownMs;
  }

  setPreResolveHosts(hosts: readonly string[]): void {
    const { timeout, logger } = this.#deps.options;
    for (const host of hosts) {
      this.getHttpDnsResultForHostSync(host, { timeout }).catch(() =>
        logger.debug(`Failed to pre-resolve ${host}`),
      );
    }
  }

  /** Returns undefined when the service refuses the query. Rejects when it is unreachable and nothing is cached. */
  async getHttpDnsResultForHostSync(
    host: string,
    { timeout }: { timeout: number },
  ): Promise<HttpdnsAnswer | undefined> {
    const { enableCache, enableExpiredIP, logger } = this.#deps.options;
    const cached = this.#cache.get(host);
    if (cached && cached.expiresAt > Date.now()) return cached.answer;
    const expired = enableExpiredIP ? cached?.answer : undefined;
    if (!this.isHealthy()) return expired;

    let reply: HttpdnsReply;
    try {
      reply = await this.#queries.run(host, () => this.#query(host, timeout));
    } catch (error) {
      this.#failedAt = Date.now();
      if (expired) return expired;
      throw error;
    }
    if ('noIpCode' in reply) {
      this.#cache.delete(host);
      logger.warn(`IPv4 no_ip_code for ${host}: ${reply.noIpCode}`);
      return undefined;
    }
    if (enableCache)
      this.#cache.set(host, { answer: reply, expiresAt: Date.now() + reply.ttlSeconds * 1000 });
    return reply;
  }

  async #query(host: string, timeout: number): Promise<HttpdnsReply> {
    const { origin, fetch, account } = this.#deps;
    const expires = String(Math.floor(Date.now() / 1000) + signatureLifetimeSeconds);
    const signature = createHmac('sha256', account.secretKey)
      .update(httpdnsSignedText(account.accountId, host, expires))
      .digest('hex');
    const query = new URLSearchParams({ account: account.accountId, host, expires, signature });
    const response = await fetch(`${origin}${httpdnsResolvePath}?${query.toString()}`, {
      signal: this.#closed.signal,
      dovriRequestTimeoutMs: timeout,
      dovriBodyIdleTimeoutMs: timeout,
    });
    return httpdnsReplySchema.parse(await response.json());
  }
}
