import { windowManager, type WindowManager } from '#main/lib/desktop/window-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { pageMessages, type PageMessages } from './page-messages.ts';
import { routeDeepLink } from './routes.ts';

const linkPrefix = 'nuvikwork://';

interface Deps {
  windows: Pick<WindowManager, 'showMainWindow'>;
  messages: Pick<PageMessages, 'sendDeeplinkMessage'>;
  log: CategoryLogger;
}

/** Leads the links of the application's own scheme to the main window. */
export class DeepLinks {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  isOwn(link: string): boolean {
    return link.startsWith(linkPrefix);
  }

  /** The system hands a link over as an argument of a new launch. */
  async openFirst(argv: string[]): Promise<void> {
    const link = argv.find((argument) => this.isOwn(argument));
    if (link) await this.handleDeepLink(link);
  }

  async handleDeepLink(link: string): Promise<void> {
    const { windows, messages, log } = this.#deps;
    // Links may carry tokens, so the log gets their length only.
    const about = { inputLength: link.length };
    const message = URL.canParse(link) ? routeDeepLink(new URL(link)) : null;
    if (!message) {
      log.warn('Unsupported deep link', about);
      return;
    }
    log.info('Opening deep link', { ...about, channel: message.channel });
    try {
      messages.sendDeeplinkMessage(await windows.showMainWindow(), message);
    } catch (error) {
      log.error('Failed to open deep link', { ...about, error: errorMessage(error) });
    }
  }
}

export const deepLinks = new DeepLinks({
  windows: windowManager,
  messages: pageMessages,
  log: createCategoryLogger('DeepLinks'),
});
