import { bringToFront, windowManager } from '#main/lib/desktop/window-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Listen } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { buildValues } from '#shared/build-values.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { type ActivationDelivery, createDeeplinkActionFacade } from './action-gateway.ts';
import { pageMessages } from './page-messages.ts';
import { DeeplinkRoutes } from './routes.ts';

const defaultScheme = 'nuvikwork';

interface Deps {
  routes: Pick<DeeplinkRoutes, 'route'>;
  /** Defaults to the scheme that the build configures. Blank text selects the product's own. */
  scheme?: string;
  log: CategoryLogger;
}

/** Receives links of the application's own scheme and holds them until the main window exists. */
export class DeepLinks {
  readonly actions: ReturnType<typeof createDeeplinkActionFacade>;
  readonly #deps: Deps;
  readonly scheme: string;
  readonly #protocol: string;
  #deeplinkReady = false;
  #startupDeeplink: string | undefined;

  constructor(deps: Deps) {
    const { scheme = buildValues.deepLinkScheme } = deps;
    this.#deps = deps;
    this.scheme = scheme.trim().toLowerCase() || defaultScheme;
    this.#protocol = `${this.scheme}:`;
    this.actions = createDeeplinkActionFacade({
      dispatch: ({ uri }) => deps.routes.route(new URL(uri)),
      dedupeCrossDelivery: true,
      log: deps.log,
    });
  }

  isOwn(link: string): boolean {
    return link.startsWith(`${this.#protocol}//`);
  }

  /** Returns the first of our links among the arguments of a launch. */
  findIn(argv: readonly string[]): string | undefined {
    return argv.find((argument) => this.isOwn(argument));
  }

  /** Handles the links that arrive while the process runs. Before readiness only the latest one is kept. */
  registerOpenUrlHandler(onOpenUrl: Listen<string>): Dispose {
    const { log } = this.#deps;
    return onOpenUrl((link) => {
      // Links may carry tokens, so only their length is logged.
      const data = { inputLength: link.length };
      if (this.#deeplinkReady) {
        log.info('open-url event received (ready)', data);
        void this.handleDeepLink(link, 'open-url');
      } else if (!this.#offerToActions(link, 'open-url')) {
        this.#startupDeeplink = link;
        log.info('open-url event buffered during startup', data);
      }
    });
  }

  /** Delivers the links that arrived during start-up, and later ones immediately. */
  async markReady(): Promise<void> {
    const buffered = this.#startupDeeplink;
    this.#startupDeeplink = undefined;
    this.#deeplinkReady = true;
    await this.actions.markReady();
    if (buffered) await this.handleDeepLink(buffered, 'open-url');
  }

  /** Dispatches a link. Never rejects: a link that cannot be handled is logged and dropped. */
  async handleDeepLink(
    link: string,
    activationDelivery: ActivationDelivery = 'open-url',
  ): Promise<void> {
    if (!this.isOwn(link) || !URL.canParse(link)) {
      this.#deps.log.warn('Unsupported deep link', { inputLength: link.length });
    } else if (!this.#offerToActions(link, activationDelivery)) {
      await this.#deps.routes.route(new URL(link));
    }
  }

  #offerToActions(uri: string, activationDelivery: ActivationDelivery): boolean {
    const request = { uri, acceptedProtocols: [this.#protocol], activationDelivery };
    return this.actions.handleUri({ ...request, source: 'external' }).status !== 'not-owned';
  }
}

const log = createCategoryLogger('DeepLinks');

export const deeplinkRoutes = new DeeplinkRoutes({
  windows: windowManager,
  // Links come from other programs, which are in front then.
  bringToFront: (window) => bringToFront(window, { retry: true }),
  messages: pageMessages,
  platform: process.platform,
  log,
});

export const deepLinks = new DeepLinks({ routes: deeplinkRoutes, log });
