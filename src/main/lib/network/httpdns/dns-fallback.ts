import { observedLookup } from '../observation/system-dns.ts';
import { closeSoon, type ConnectionFactory, type Connections } from '../transport/connections.ts';
import { fallbackLookup } from '../transport/lookups.ts';
import type { HttpdnsRouting } from './httpdns-routing.ts';

const resolveTimeoutMs = 1000;

/** Opens sign-in connections by the system resolver, and by HTTP-DNS when that fails. */
export class DnsFallback {
  readonly #connections: ConnectionFactory;
  readonly #routing: HttpdnsRouting;
  /** Holds each host's last query id until its connection has been reported. */
  readonly #queryIds = new Map<string, string | undefined>();
  #pool: Connections | undefined;

  constructor(deps: { connections: ConnectionFactory; routing: HttpdnsRouting }) {
    this.#connections = deps.connections;
    this.#routing = deps.routing;
  }

  getDispatcher(hostname: string, isManaged: boolean): Pick<Connections, 'dispatch'> {
    this.#pool ??= this.#connections.direct({
      lookup: fallbackLookup(observedLookup, (host) => this.#resolve(host)),
    });
    const pool = this.#pool;
    const subject = {
      domain: isManaged ? hostname : undefined,
      operation: 'auth_connection',
      getQueryId: () => this.#takeQueryId(hostname),
    } as const;
    return {
      dispatch: (request, handler) =>
        this.#routing.observe(this.#routing.context, subject, () =>
          pool.dispatch(request, handler),
        ),
    };
  }

  close(): void {
    closeSoon(this.#pool);
    this.#pool = undefined;
  }

  async #resolve(host: string): Promise<string[]> {
    const answer = await this.#routing.resolve(host, resolveTimeoutMs);
    this.#queryIds.set(host, answer?.queryId);
    return answer?.addresses ?? [];
  }

  #takeQueryId(host: string): string | undefined {
    const queryId = this.#queryIds.get(host);
    this.#queryIds.delete(host);
    return queryId;
  }
}
