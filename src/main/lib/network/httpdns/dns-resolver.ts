import { backoffDelay } from '#shared/async/backoff.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { HttpdnsAccount, HttpdnsAnswer, HttpdnsClient, HttpdnsSdk } from './httpdns-client.ts';
import { RecoveryMonitor } from './recovery-monitor.ts';
import { type SdkDiagnostic, SdkDiagnostics } from './sdk-diagnostics.ts';

export type ResolverHealth = 'healthy' | 'degraded' | 'unavailable';

interface DnsResolverOptions {
  /** Loads the service's client. A failure is retried with back-off. */
  loadSdk: () => Promise<HttpdnsSdk>;
  log: CategoryLogger;
  onDiagnostic: (diagnostic: SdkDiagnostic) => void;
  onHealthTransition?: (from: ResolverHealth, to: ResolverHealth, reason: string) => void;
}

const SDK_RESOLVE_TIMEOUT_MS = 2000;
const MAX_IMPORT_RETRIES = 3;
const firstImportBackoffMs = 5000;
const maxPreResolveHosts = 100;

const healthCheckTexts = {
  startup: {
    unhealthy: 'startup check failed (SDK reports unhealthy)',
    exception: 'startup check exception',
    log: 'Startup health check threw:',
  },
  standard: {
    unhealthy: 'resolve() failed + SDK unhealthy',
    exception: 'health check exception after resolve failure',
    log: 'Health check on resolve failure threw:',
  },
};

/**
 * Resolves host names through the HTTP-DNS service. It never throws: on any failure callers get no result and
 * use another route, and `health` says why.
 */
export class DNSResolverImpl {
  readonly #options: DnsResolverOptions;
  readonly #diagnostics: SdkDiagnostics;
  readonly #recovery: RecoveryMonitor;
  readonly #waitingHosts = new Set<string>();
  readonly #healthChanged = new Emitter<boolean>((error) =>
    this.#options.log.warn('[dns-resolver] onHealthChange callback threw:', error),
  );
  #isSuspended = false;
  #account: HttpdnsAccount | undefined;
  #client: HttpdnsClient | undefined;
  #sdk: HttpdnsSdk | undefined;
  #loading: Promise<HttpdnsSdk | undefined> | undefined;
  #failedImports = 0;
  #nextImportAt = 0;
  #health: ResolverHealth = 'unavailable';

  constructor(options: DnsResolverOptions) {
    this.#options = options;
    this.#diagnostics = new SdkDiagnostics(options.onDiagnostic);
    this.#recovery = new RecoveryMonitor({
      log: options.log,
      isHealthy: () => this.#client?.isHealthy(),
      onRecovered: () => this.#setHealth('healthy', 'recovery monitor: SDK recovered'),
    });
  }

  get health(): ResolverHealth {
    return this.#health;
  }

  /** Fires on every change of health, with whether the resolver is now healthy. */
  readonly onHealthChange = this.#healthChanged.on;

  /** While suspended, the resolver sends no queries: a proxy resolves names, or HTTP-DNS is disabled. */
  setSuspended(isSuspended: boolean): void {
    this.#isSuspended = isSuspended;
    this.#flushWaitingHosts();
  }

  isConfigured(): boolean {
    return this.#account !== undefined;
  }

  /** Switches to the given account. Never throws. */
  async configure(account: HttpdnsAccount): Promise<void> {
    const isSame =
      this.#account?.accountId === account.accountId &&
      this.#account.secretKey === account.secretKey;
    if (isSame) return;
    this.#closeClient();
    this.#account = { ...account };
    this.#failedImports = 0;
    this.#nextImportAt = 0;
    await this.#openClient();
    this.#options.log.info('[dns-resolver] Configured');
  }

  /** Resolves hosts ahead of their first use. They are buffered while no query can be sent. */
  preResolve(hosts: readonly string[]): void {
    if (hosts.length === 0) return;
    const { log } = this.#options;
    if (this.#client && !this.#isSuspended) {
      const first = hosts.slice(0, maxPreResolveHosts);
      log.info(`[dns-resolver] Pre-resolving ${first.length} domains`);
      this.#setPreResolveHosts(first, 'Pre-resolve failed');
      return;
    }
    for (const host of hosts) {
      if (this.#waitingHosts.size < maxPreResolveHosts) this.#waitingHosts.add(host);
    }
    log.info(`[dns-resolver] Buffered ${hosts.length} domains for pre-resolve`);
  }

  async resolve(host: string): Promise<HttpdnsAnswer | undefined> {
    if (this.#isSuspended) return undefined;
    const client = this.#client;
    if (!client) {
      // Retry loading the client, so that it may be ready for the next request.
      if (this.#account && !this.#sdk) void this.#openClient();
      return undefined;
    }
    try {
      const timeout = SDK_RESOLVE_TIMEOUT_MS;
      return await withDeadline(
        timeout,
        () => client.getHttpDnsResultForHostSync(host, { timeout }),
        { what: 'DNS resolve' },
      );
    } catch {
      if (client === this.#client) this.#checkHealth('standard');
      return undefined;
    }
  }

  async #openClient(): Promise<void> {
    const account = this.#account;
    const sdk = await this.#loadSdk();
    if (this.#client || !account || account !== this.#account) return;
    if (!sdk) {
      this.#setHealth('unavailable', 'SDK import failed');
      return;
    }
    const { log } = this.#options;
    const ignore = (): void => {};
    try {
      this.#client = sdk.createHTTPDNSClient(account.accountId, account.secretKey, {
        timeout: SDK_RESOLVE_TIMEOUT_MS,
        enableCache: true,
        enableExpiredIP: true,
        enableHTTPS: true,
        logger: { debug: ignore, info: ignore, error: ignore, warn: this.#diagnostics.read },
      });
    } catch (error) {
      log.warn('[dns-resolver] Failed to create SDK client:', error);
      return;
    }
    log.info('[dns-resolver] SDK client created');
    this.#flushWaitingHosts();
    if (this.#checkHealth('startup')) {
      this.#setHealth('healthy', 'startup check passed');
    }
  }

  #closeClient(): void {
    this.#recovery.stop();
    this.#client?.close().catch(() => {});
    this.#client = undefined;
  }

  async #loadSdk(): Promise<HttpdnsSdk | undefined> {
    if (this.#sdk) return this.#sdk;
    if (this.#loading) return this.#loading;
    if (this.#failedImports >= MAX_IMPORT_RETRIES || Date.now() < this.#nextImportAt) {
      return undefined;
    }
    const { loadSdk, log } = this.#options;
    this.#loading = loadSdk()
      .then((sdk) => (this.#sdk = sdk))
      .catch((error: unknown) => {
        const backoff = backoffDelay(this.#failedImports, { firstMs: firstImportBackoffMs });
        this.#failedImports += 1;
        this.#nextImportAt = Date.now() + backoff;
        const attempt = `attempt ${this.#failedImports}/${MAX_IMPORT_RETRIES}`;
        log.info(
          `[dns-resolver] SDK import failed (${attempt}), next retry in ${backoff}ms`,
          error,
        );
        return undefined;
      })
      .finally(() => (this.#loading = undefined));
    return this.#loading;
  }

  #flushWaitingHosts(): void {
    if (!this.#client || this.#isSuspended || this.#waitingHosts.size === 0) return;
    const hosts = Array.from(this.#waitingHosts);
    this.#waitingHosts.clear();
    this.#setPreResolveHosts(hosts, 'Flush pre-resolve failed');
    this.#options.log.info(`[dns-resolver] Flushed ${hosts.length} buffered pre-resolve domains`);
  }

  #setPreResolveHosts(hosts: readonly string[], failure: string): void {
    try {
      this.#client?.setPreResolveHosts(hosts);
    } catch (error) {
      this.#options.log.warn(`[dns-resolver] ${failure}:`, error);
    }
  }

  /** Returns whether the client is healthy. If it is not, starts the recovery monitor. */
  #checkHealth(mode: 'startup' | 'standard'): boolean {
    const texts = healthCheckTexts[mode];
    try {
      if (this.#client?.isHealthy()) return true;
      this.#setHealth('degraded', texts.unhealthy);
    } catch (error) {
      this.#options.log.warn(`[dns-resolver] ${texts.log}`, error);
      this.#setHealth('degraded', texts.exception);
    }
    this.#recovery.start(mode);
    return false;
  }

  #setHealth(to: ResolverHealth, reason: string): void {
    const from = this.#health;
    if (from === to) return;
    this.#health = to;
    this.#options.log.info(`[dns-resolver] Health: ${from} -> ${to} (${reason})`);
    try {
      this.#options.onHealthTransition?.(from, to, reason);
    } catch (error) {
      this.#options.log.warn('[dns-resolver] onHealthTransition callback threw:', error);
    }
    this.#healthChanged.emit(to === 'healthy');
  }
}
