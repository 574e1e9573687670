import { existsSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { isDeepStrictEqual } from 'node:util';
import type { GuestSession } from '#platform/shell/guests/api.ts';
import { type Dispose, DisposableStore } from '#shared/async/disposable.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { getDynamicEmbeddedAppState } from '#main/lib/remote-config/client-config/adapters/embedded-apps.ts';
import { type AppBundles, serveBundleFile } from '../bundles/app-bundles.ts';
import type { NativeBundle } from '../bundles/native-bundle.ts';
import type { BridgeHandlers, EmbeddedAppActivation, MountLease } from '../types.ts';
import type { MountLeases } from './mount-leases.ts';

export type EmbeddedAppConfig = ReturnType<typeof getDynamicEmbeddedAppState>['configs'][string];

interface Deps {
  readConfig: (route: string) => EmbeddedAppConfig | undefined;
  leases: Pick<MountLeases, 'create'>;
  bundles: Pick<AppBundles, 'ensure'>;
  /** The web session in which the applications' pages run. */
  session: () => Promise<Pick<GuestSession, 'serve'>>;
  createHandlers: (config: EmbeddedAppConfig, lease: MountLease) => BridgeHandlers;
  /** Starts the native part of a bundle, which adds to the handlers. */
  startNative: (
    config: EmbeddedAppConfig,
    directory: string,
    activation: Pick<EmbeddedAppActivation, 'handlers' | 'lease'>,
  ) => Promise<NativeBundle>;
  /** Follows what the pages of an activated application get told, until disposed. */
  followEvents: (route: string, lease: MountLease) => Dispose;
  log: Pick<CategoryLogger, 'warn'>;
}

interface Running extends EmbeddedAppActivation {
  config: EmbeddedAppConfig;
  ending: DisposableStore;
}

/** Activates embedded applications when somebody opens them, and ends them when nobody shows them any more. */
export class AppActivations {
  readonly #deps: Deps;
  readonly #running = new Map<string, Running>();
  readonly #starting = new SingleFlight<string, Running>();
  /** A lease outlasts an activation, so that an application that starts again still serves its open pages. */
  readonly #leases = new Map<string, MountLease>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the activated applications whose pages come from a site. */
  getActivatedEmbeddedAppOnlineUrls(): { embeddedAppId: string; url: string }[] {
    return Array.from(this.#running, ([embeddedAppId, { config, url }]) =>
      config.web.kind === 'online' ? [{ embeddedAppId, url }] : [],
    ).flat();
  }

  /** Returns the digests of the bundles from which pages are served, also those of a former configuration. */
  getActivatedBundleDigests(): string[] {
    return Array.from(this.#running.values(), ({ config: { web } }) =>
      web.kind === 'bundle' ? [web.sha256] : [],
    ).flat();
  }

  /** Returns the application as it is configured now. Throws for one that is not. */
  async ensure(route: string): Promise<EmbeddedAppActivation & { title: string }> {
    const config = this.#deps.readConfig(route);
    if (!config) {
      this.forget(route);
      const message = `Unknown embedded app: ${route}`;
      throw new CodedError('EMBEDDED_APP_UNKNOWN', { message });
    }
    const known = this.#running.get(route);
    if (known && known.lease.isCurrent() && isDeepStrictEqual(known.config, config)) {
      return { ...known, title: config.name };
    }
    const lease = this.#leaseOf(route);
    const started = await this.#starting.run(`${lease.id} ${route}`, () =>
      this.#start(config, lease),
    );
    return { ...started, title: config.name };
  }

  /** Returns the file that a page of an activated bundle sees under the address, as a "file:" address. */
  toFileUrl(address: string): string | undefined {
    const url = URL.parse(address);
    const shown = Array.from(this.#running.values()).find(
      (running) => running.directory && URL.parse(running.url)?.origin === url?.origin,
    );
    return shown && url ? pathToFileURL(shown.directory!).href + url.pathname : undefined;
  }

  /** Ends the application's native part and its subscriptions. */
  forget(route: string): void {
    const running = this.#running.get(route);
    this.#running.delete(route);
    running?.ending.dispose().catch((error: unknown) => {
      this.#deps.log.warn('Failed to end an embedded application', {
        route,
        error: errorMessage(error),
      });
    });
  }

  async #start(config: EmbeddedAppConfig, lease: MountLease): Promise<Running> {
    const { route, web } = config;
    const { bundles, createHandlers, startNative, followEvents } = this.#deps;
    const handlers = createHandlers(config, lease);
    const ending = new DisposableStore();
    const running: Running = { config, lease, handlers, ending, url: '' };
    let native: NativeBundle | undefined;
    try {
      if (web.kind === 'online') {
        running.url = web.url;
      } else {
        const directory = await lease.invoke(() => bundles.ensure({ ...config, ...web }));
        running.directory = directory;
        running.url = await this.#serve(config, directory, ending);
        if (existsSync(path.join(directory, 'index.js'))) {
          native = await lease.invoke(() => startNative(config, directory, running));
          ending.add(native.stop);
        }
      }
      ending.add(followEvents(route, lease));
      // The former version has served its pages until now.
      this.forget(route);
      this.#running.set(route, running);
      ending.add(lease.onRevoke(() => this.forget(route)));
      void native?.exited.then(() => {
        // The next call starts it again.
        if (this.#running.get(route) === running) this.forget(route);
      });
      return running;
    } catch (error) {
      await ending.dispose();
      const about = { route, error: errorMessage(error) };
      this.#deps.log.warn('Failed to start an embedded application', about);
      throw error;
    }
  }

  /** Serves the bundle under a host name that stays the same, because browsers keep a page's storage by it. */
  async #serve(
    { route }: EmbeddedAppConfig,
    directory: string,
    ending: DisposableStore,
  ): Promise<string> {
    const host = `${route}.embedded-app.localhost`;
    const session = await this.#deps.session();
    ending.add(session.serve(host, (request) => serveBundleFile(directory, request)));
    return `http://${host}/`;
  }

  #leaseOf(route: string): MountLease {
    const known = this.#leases.get(route);
    if (known?.isCurrent()) return known;
    const lease = this.#deps.leases.create();
    this.#leases.set(route, lease);
    return lease;
  }
}
