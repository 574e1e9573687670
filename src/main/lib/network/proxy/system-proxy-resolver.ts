import { getPlatformProvider } from '#main/lib/system/platform/platform-provider.ts';
import type { SystemProxySettings } from '#main/lib/system/platform/system-proxy-settings.ts';
import { isSocksProxy, proxyEndpoint } from '../transport/proxy-address.ts';
import { readProxyVariables } from './proxy-variables.ts';

interface ResolverDeps {
  environment: NodeJS.ProcessEnv;
  readSettings: () => Promise<SystemProxySettings>;
}

/** Reading the settings starts a program, which is too slow for every request. */
const settingsLifetimeMs = 30_000;

/** Says how the system would reach a URL: by the proxy variables, else by the desktop's settings. */
export class SystemProxyResolver {
  readonly #deps: ResolverDeps;
  #cached: { settings: Promise<SystemProxySettings>; at: number } | undefined;

  constructor(deps: ResolverDeps) {
    this.#deps = deps;
  }

  /** Returns "DIRECT" or an entry such as "PROXY host:8080". */
  readonly resolveProxy = async (url: string): Promise<string> => {
    const named = readProxyVariables(this.#deps.environment);
    if (named && URL.canParse(named)) {
      const proxy = new URL(named);
      const type = isSocksProxy(proxy) ? 'SOCKS5' : 'PROXY';
      return `${type} ${proxy.hostname}:${proxyEndpoint(proxy).port}`;
    }
    const { http, https, socks, bypass } = await this.#readSettings();
    // A bypass list for other programs has no rule for names without a domain.
    const isSimpleName = !/[.:]/.test(new URL(url).hostname);
    if (isSimpleName && bypass.some((rules) => rules.includes('<local>'))) return 'DIRECT';
    const server = url.startsWith('http:') ? http : https;
    if (server) return `PROXY ${server}`;
    return socks ? `SOCKS5 ${socks}` : 'DIRECT';
  };

  /** Makes the next answer reflect the current settings. */
  invalidate(): void {
    this.#cached = undefined;
  }

  async #readSettings(): Promise<SystemProxySettings> {
    if (!this.#cached || Date.now() - this.#cached.at > settingsLifetimeMs) {
      this.#cached = { settings: this.#deps.readSettings(), at: Date.now() };
    }
    try {
      return await this.#cached.settings;
    } catch (error) {
      this.invalidate();
      throw error;
    }
  }
}

let resolver: SystemProxyResolver | undefined;

export function getSystemProxyResolver(): SystemProxyResolver {
  resolver ??= new SystemProxyResolver({
    environment: process.env,
    readSettings: () => getPlatformProvider().getSystemProxySettings(),
  });
  return resolver;
}
