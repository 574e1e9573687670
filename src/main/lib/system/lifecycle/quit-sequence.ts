import type { ShellWindow } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ServiceRegistry } from './service-registry.ts';

interface Parts {
  windows: () => Pick<ShellWindow, 'id' | 'close'>[];
  services: Pick<ServiceRegistry, 'isShuttingDown' | 'shutDown'>;
  /** Closes the shell and ends the process. */
  exit: () => Promise<void>;
  log: CategoryLogger;
}

/** Ends the application in order: first its windows, which may refuse, then its services. */
export class QuitSequence {
  readonly #parts: Parts;
  #quit: { isCancelled: boolean } | undefined;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  get isQuitting(): boolean {
    return this.#quit !== undefined;
  }

  /** Does nothing while a quit is on its way. */
  async requestAppQuit(reason: string): Promise<void> {
    if (this.#quit) return;
    const quit = { isCancelled: false };
    this.#quit = quit;
    const { services, exit, log } = this.#parts;
    log.info('Quitting', { reason });
    const areClosed = await this.#closeAllWindows(quit);
    if (quit.isCancelled) return;
    if (!areClosed) {
      this.#quit = undefined;
      return;
    }
    await services.shutDown();
    await exit();
  }

  /** Takes the quit back. False when services are being ended already: then there is no way back. */
  cancelQuit(): boolean {
    const { services, log } = this.#parts;
    if (services.isShuttingDown) {
      log.warn('Cannot cancel quit: shutdown has passed point-of-no-return');
      return false;
    }
    if (this.#quit) {
      this.#quit.isCancelled = true;
      this.#quit = undefined;
      log.info('Quit cancelled');
    }
    return true;
  }

  /** False when a window stays open because its owner wants it to. */
  async #closeAllWindows(quit: { isCancelled: boolean }): Promise<boolean> {
    for (const window of this.#parts.windows()) {
      if (quit.isCancelled) return false;
      try {
        if (!(await window.close())) return false;
      } catch (error) {
        const about = { windowId: window.id, error: errorMessage(error) };
        this.#parts.log.error('Failed to close window during app quit', about);
      }
    }
    return true;
  }
}
