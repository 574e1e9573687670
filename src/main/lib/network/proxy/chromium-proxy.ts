import type { BrowserProxy, BrowserSession } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isSocksProxy, parseProxyUrl, proxyEndpoint } from '../transport/proxy-address.ts';

export interface ChromiumProxyConfig {
  mode: 'manual' | 'system' | 'direct';
  proxyUrl?: string;
  noProxy?: string;
}

interface ChromiumProxyDeps {
  getSession: (name: string) => BrowserSession;
  log: CategoryLogger;
}

const builtInSessions = ['default', 'persist:main'];

/** Keeps the browser's sessions on the user's proxy. */
export class ChromiumProxy {
  readonly #deps: ChromiumProxyDeps;
  readonly #sessions = new Set(builtInSessions);
  #applied: BrowserProxy | undefined;

  constructor(deps: ChromiumProxyDeps) {
    this.#deps = deps;
  }

  /** Applies the configuration to every session. Throws one error that names all the sessions that failed. */
  async applyChromiumProxy(config: ChromiumProxyConfig): Promise<void> {
    const proxy = toBrowserProxy(config);
    this.#applied = proxy;
    const results = await Promise.all(Array.from(this.#sessions, (name) => this.#set(name, proxy)));
    const failures = results.filter(Boolean);
    if (failures.length > 0) throw new Error(failures.join('; '));
  }

  /** Makes a partition follow the proxy from now on. A failure is only logged. */
  async registerChromiumProxyPartition(partition: string): Promise<void> {
    if (!partition) return;
    this.#sessions.add(partition);
    if (this.#applied) await this.#set(partition, this.#applied);
    this.#deps.log.info('Registered Chromium partition for proxy', { partition });
  }

  /** Returns a description of the failure, if there is one. */
  async #set(name: string, proxy: BrowserProxy): Promise<string | undefined> {
    try {
      const session = this.#deps.getSession(name);
      await session.setProxy(proxy);
      // Open connections would keep using the old proxy.
      if (proxy.mode === 'direct') await session.closeAllConnections?.();
      return undefined;
    } catch (failure) {
      const error = errorMessage(failure);
      this.#deps.log.warn('Failed to apply Chromium session proxy', { session: name, error });
      return `${name}: ${error}`;
    }
  }
}

/** Leaves the credentials out, because every user of the machine can read the browser's command line. */
function toBrowserProxy({ mode, proxyUrl = '', noProxy }: ChromiumProxyConfig): BrowserProxy {
  if (mode !== 'manual') return { mode };
  const url = parseProxyUrl(proxyUrl);
  const scheme = isSocksProxy(url) ? 'socks5:' : url.protocol;
  const server = `${scheme}//${url.hostname}:${proxyEndpoint(url).port}`;
  return { mode: 'fixed', server, bypass: noProxy };
}
