import type { IdentityStatusSource } from '#main/auth/identity/follow-identity.ts';
import { MAIN_PARTITION } from '#main/auth/web-sessions/partition-cleaner.ts';
import type { Page } from '#platform/shell/api.ts';
import type { Guests } from '#platform/shell/guests/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import type { BridgeInvocation } from '#shared/market-bridge/invoke-tracker.ts';
import { getThemeFamily } from '#shared/market-bridge/theme-family.ts';
import { BridgeCalls, type BridgeTarget } from './bridge/bridge-calls.ts';
import type { AppBundles } from './bundles/app-bundles.ts';
import type { NativeBundle, NativeBundleOptions } from './bundles/native-bundle.ts';
import { saveEmbeddedAppResourceFileFromUrl } from './bundles/resource-files.ts';
import { AppActivations, type EmbeddedAppConfig } from './guests/app-activations.ts';
import { AppGuests, isPageOf } from './guests/app-guests.ts';
import { CookieChanges } from './guests/cookie-changes.ts';
import { bindIdentityConnectorEvents, type ConnectorSource } from './guests/connector-events.ts';
import { MountLeases } from './guests/mount-leases.ts';
import type { BridgeHandlers, MountLease } from './types.ts';

export interface HostContext {
  theme: string;
  language: string;
}

interface Deps {
  guests: Pick<Guests, 'create' | 'session'>;
  accounts: IdentityStatusSource;
  /** Returns the applications that the identity's organisation has configured, by route. */
  readConfigs: () => Readonly<Record<string, EmbeddedAppConfig>>;
  onConfigsChanged: (listener: () => void) => Dispose;
  bundles: Pick<AppBundles, 'ensure' | 'prune'>;
  connectors: ConnectorSource;
  /** Returns the methods that the host offers to an application. */
  createHandlers: (
    config: EmbeddedAppConfig,
    lease: MountLease,
    pages: {
      send: (event: string, payload: unknown) => void;
      hasUserGesture: () => boolean;
    },
  ) => BridgeHandlers;
  /** Called when the last guest of an application has closed. */
  onClosed: (route: string) => void;
  activateNativeBundle: (
    config: EmbeddedAppConfig,
    options: Pick<
      NativeBundleOptions,
      'directory' | 'lease' | 'registerBridgeHandler' | 'sendHostEvent'
    >,
  ) => Promise<NativeBundle>;
  openExternal: (url: string) => void;
  chooseDownloadPath: (host: Page, fileName: string) => Promise<string | null>;
  report: (invocation: BridgeInvocation) => void;
  log: Pick<CategoryLogger, 'info' | 'warn'>;
}

/** The web applications that an organisation adds to the window. */
export class EmbeddedApps {
  readonly activations: AppActivations;
  readonly guests: AppGuests;
  readonly leases: MountLeases;
  readonly #deps: Deps;
  #context: HostContext | undefined;

  constructor(deps: Deps) {
    const { guests, accounts, bundles, connectors, report, log } = deps;
    this.#deps = deps;
    this.leases = new MountLeases(accounts);
    const calls = new BridgeCalls({
      leaseOf: (guestId) => this.guests.find(guestId)?.lease,
      resolveHandlers: (guestId, address) => this.#resolveHandlers(guestId, address),
      report,
      log,
    });
    const cookies = new CookieChanges({
      readCookies: async () => (await guests.session(MAIN_PARTITION)).cookies(),
      listApps: () => this.activations.getActivatedEmbeddedAppOnlineUrls(),
      broadcast: (event) => this.broadcastEmbeddedAppSessionRefreshed(event),
      log,
    });
    this.guests = new AppGuests({
      guests,
      answer: (...call) => calls.answer(...call),
      openExternal: deps.openExternal,
      chooseDownloadPath: deps.chooseDownloadPath,
      onLoaded: (route) => cookies.check(route),
      onUnused: (route) => {
        this.activations.forget(route);
        deps.onClosed(route);
      },
    });
    this.activations = new AppActivations({
      readConfig: (route) => this.#findConfig(route),
      leases: this.leases,
      bundles,
      session: () => guests.session(MAIN_PARTITION),
      createHandlers: (config, lease) => ({
        ...deps.createHandlers(config, lease, {
          send: (...event) => this.send(config.route, ...event),
          hasUserGesture: () => this.guests.hasUserGesture(config.route),
        }),
        'app.getHostContext': () => ({
          ...this.#describeTheme(),
          language: this.#context?.language,
        }),
      }),
      startNative: (config, directory, { handlers, lease }) =>
        deps.activateNativeBundle(config, {
          directory,
          lease,
          registerBridgeHandler: (method, handler) => void (handlers[method] = handler),
          sendHostEvent: (...event) => this.send(config.route, ...event),
        }),
      followEvents: (_route, lease) =>
        bindIdentityConnectorEvents(lease, connectors, (event, payload) =>
          this.guests.send((binding) => binding.lease === lease, event, payload),
        ),
      log,
    });
    deps.onConfigsChanged(() => void this.#closeWithdrawn());
  }

  /** Shows an application in a place of the page. */
  async open(
    route: string,
    place: { host: Page; slot: string },
  ): Promise<{ title: string; isUnencrypted: boolean }> {
    const { title, url, directory, lease } = await this.activations.ensure(route);
    await this.guests.open(place, { embeddedAppId: route, url, directory, lease });
    await this.#removeUnusedBundles();
    const { protocol, hostname } = new URL(url);
    return { title, isUnencrypted: protocol === 'http:' && !isLoopbackHost(hostname) };
  }

  /** Copies a file of a bundle, which a page names by the address under which it sees the file. */
  saveResourceFile(name: string, url: string): Promise<{ filePath: string }> {
    return saveEmbeddedAppResourceFileFromUrl(name, this.activations.toFileUrl(url) ?? url);
  }

  /** Sends an event to the pages of one application. */
  send(route: string, event: string, payload: unknown): void {
    this.guests.send(({ embeddedAppId }) => embeddedAppId === route, event, payload);
  }

  /** Tells an application's pages that the user is signed in anew at their site. */
  broadcastEmbeddedAppSessionRefreshed(event: {
    embeddedAppId: string;
    refreshGeneration: number;
  }): void {
    this.send(event.embeddedAppId, 'page.sessionRefreshed', event);
  }

  /** Tells all pages about a changed theme or language. */
  syncEmbeddedAppHostContext(context: HostContext): void {
    const former = this.#context;
    this.#context = context;
    const { theme, language } = context;
    const tell = (event: string, payload: object): void =>
      this.guests.send(() => true, event, payload);
    if (theme !== former?.theme) tell('page.themeChanged', this.#describeTheme());
    if (language !== former?.language) tell('page.languageChanged', { language });
  }

  #describeTheme(): { theme: string; themeVariant: string } {
    const { theme = 'light' } = this.#context ?? {};
    return { theme: getThemeFamily(theme), themeVariant: theme };
  }

  /** Closes the pages of applications that the organisation has taken away. */
  async #closeWithdrawn(): Promise<void> {
    await this.guests.closeUnless(
      ({ embeddedAppId }) => this.#findConfig(embeddedAppId) !== undefined,
    );
  }

  async #removeUnusedBundles(): Promise<void> {
    const configured = Object.values(this.#deps.readConfigs()).flatMap(({ web }) =>
      web.kind === 'bundle' ? [web.sha256] : [],
    );
    const shown = this.activations.getActivatedBundleDigests();
    await this.#deps.bundles.prune(new Set([...configured, ...shown]));
  }

  #findConfig(route: string): EmbeddedAppConfig | undefined {
    const configs = this.#deps.readConfigs();
    return Object.hasOwn(configs, route) ? configs[route] : undefined;
  }

  async #resolveHandlers(guestId: number, address: string): Promise<BridgeTarget | null> {
    const binding = this.guests.find(guestId);
    if (!binding || !isPageOf(binding.url, address)) return null;
    const { embeddedAppId: route } = binding;
    if (!this.#findConfig(route)) {
      this.activations.forget(route);
      return null;
    }
    const activation = await this.activations.ensure(route);
    // The application may have moved to another site meanwhile.
    return isPageOf(activation.url, address) ? { ...activation, appId: route } : null;
  }
}
