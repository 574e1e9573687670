import type { ShellWindow } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ServiceRegistry } from './service-registry.ts';

interface Deps {
  windows: () => Pick<ShellWindow, 'id' | 'close'>[];
  services: Pick<ServiceRegistry, 'isShuttingDown' | 'shutDown'>;
  /** Closes the shell and ends the process. */
  exit: () => Promise<void>;
  log: CategoryLogger;
}

interface Quit {
  isCancelled: boolean;
  /** Whether all windows have gone. */
  closing: Promise<boolean>;
}

/** Ends the application in order: first its windows, which may refuse, then its services. */
export class QuitSequence {
  readonly #deps: Deps;
  #quit: Quit | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get isQuitting(): boolean {
    return this.#quit !== undefined;
  }

  /** Does nothing while a quit is on its way. `force` asks nobody: no window can refuse. */
  async requestAppQuit(reason: string, options: { force?: boolean } = {}): Promise<void> {
    if (this.#quit) return;
    const { services, exit, log } = this.#deps;
    log.info('Quitting', { reason });
    const quit: Quit = { isCancelled: false, closing: Promise.resolve(false) };
    this.#quit = quit;
    quit.closing = this.#closeAllWindowsForQuit(quit, options);
    const areClosed = await quit.closing;
    if (!areClosed || quit.isCancelled) {
      this.#quit = undefined;
      return;
    }
    await services.shutDown();
    await exit();
  }

  /**
   * Takes the quit back; windows that have closed stay closed. False when services are being ended already:
   * then there is no way back.
   */
  async cancelQuit(): Promise<boolean> {
    const { services, log } = this.#deps;
    if (services.isShuttingDown) {
      log.warn('Cannot cancel quit: shutdown has passed point-of-no-return');
      return false;
    }
    if (this.#quit) {
      log.info('Quit cancelled');
      this.#quit.isCancelled = true;
      // A window on its way out cannot be kept. Only when it has gone is it clear what is left to show.
      await this.#quit.closing;
    }
    return true;
  }

  async #closeAllWindowsForQuit(quit: Quit, options: { force?: boolean }): Promise<boolean> {
    for (const window of this.#deps.windows()) {
      if (quit.isCancelled) return false;
      try {
        if (!(await window.close(options))) return false;
      } catch (error) {
        const about = { windowId: window.id, error: errorMessage(error) };
        this.#deps.log.error('Failed to close window during app quit', about);
      }
    }
    return true;
  }
}
