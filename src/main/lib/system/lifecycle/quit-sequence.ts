import type { ShellWindow } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ServiceRegistry } from './service-registry.ts';

/** Something that a cancelled quit must have available again. */
interface RestorableResource {
  /** Names the resource in the log, for example "Database". */
  name: string;
  /** Reopens the resource. Must keep one that is still open. */
  restore(): unknown;
}

interface ClosableWindow extends Pick<ShellWindow, 'id' | 'isVisible' | 'getState' | 'close'> {
  readonly page: { readonly id: number };
}

interface Deps {
  windows: () => ClosableWindow[];
  services: Pick<ServiceRegistry, 'isShuttingDown' | 'shutDown'>;
  resources?: RestorableResource[];
  /** Closes the shell and ends the process. */
  exit: () => Promise<void>;
  /** Runs when a quit begins, and when the application goes on after all. */
  onQuittingChanged?: (isQuitting: boolean) => void;
  log: CategoryLogger;
}

/** Lets the caller of a quit learn how it ends. */
export interface QuitHandlers {
  /** Runs once the quit is certain. "handled" means that it ends the process itself. */
  commit: () => 'handled' | 'continue' | Promise<'handled' | 'continue'>;
  cancel: () => void;
}

interface Quit {
  controller: AbortController;
  force: boolean;
  /** Resolves to whether all windows have closed. */
  closing: Promise<boolean>;
}

/** Quits the application in order: first the windows, which may refuse, then the services. */
export class QuitSequence {
  readonly #deps: Deps;
  #quit: Quit | undefined;
  readonly #requests = new Map<string, QuitHandlers>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get isQuitting(): boolean {
    return this.#quit !== undefined;
  }

  /** Registers the handlers of the next quit with this reason. */
  prepareQuitRequest(reason: string, handlers: QuitHandlers): void {
    this.cancelQuitRequest(reason);
    this.#requests.set(reason, handlers);
  }

  /** Withdraws a prepared request and tells its owner. */
  cancelQuitRequest(reason: string): void {
    const handlers = this.#requests.get(reason);
    this.#requests.delete(reason);
    handlers?.cancel();
  }

  /**
   * Starts a quit unless one is in progress. With `force` no window can refuse, and the quit replaces one
   * that still waits for a confirmation.
   */
  async requestAppQuit(reason: string, { force = false } = {}): Promise<void> {
    const { services, exit, log } = this.#deps;
    if (this.#quit && (!force || this.#quit.force || services.isShuttingDown)) {
      this.cancelQuitRequest(reason);
      return;
    }
    this.#quit?.controller.abort('quit-replaced');
    log.info('Quitting', { reason });
    const quit: Quit = {
      controller: new AbortController(),
      force,
      closing: Promise.resolve(false),
    };
    this.#setQuit(quit);
    quit.closing = this.#closeAllWindowsForQuit(quit);
    if (!(await quit.closing) || quit.controller.signal.aborted) {
      if (this.#quit === quit) this.#setQuit(undefined);
      this.cancelQuitRequest(reason);
      return;
    }
    const handlers = this.#requests.get(reason);
    this.#requests.delete(reason);
    await services.shutDown();
    try {
      if ((await handlers?.commit()) === 'handled') return;
    } catch (error) {
      // The windows and services are gone, and later launches wait for this process to end.
      log.error('Failed to commit the quit request', { reason, error: errorMessage(error) });
    }
    await exit();
  }

  /** Cancels the quit; closed windows stay closed. Returns false once services are being disposed. */
  async cancelQuitAndReinit(): Promise<boolean> {
    const { services, resources = [], log } = this.#deps;
    if (services.isShuttingDown) {
      log.warn('Cannot cancel quit: shutdown has passed point-of-no-return');
      return false;
    }
    this.#quit?.controller.abort('quit-cancelled');
    // A window that is already closing cannot be kept; the caller needs to know whether it is gone.
    await this.#quit?.closing;
    log.info('Quit cancelled, re-initializing resources...');
    for (const resource of resources) await this.#restore(resource);
    return true;
  }

  #setQuit(quit: Quit | undefined): void {
    this.#quit = quit;
    this.#deps.onQuittingChanged?.(this.isQuitting);
  }

  async #restore(resource: RestorableResource): Promise<void> {
    const { log } = this.#deps;
    try {
      await resource.restore();
      log.info(`${resource.name} re-initialized`);
    } catch (error) {
      const message = `Failed to re-initialize ${resource.name.toLowerCase()}`;
      log.warn(message, { error: errorMessage(error) });
    }
  }

  async #closeAllWindowsForQuit({ controller, force }: Quit): Promise<boolean> {
    const { log } = this.#deps;
    const windows = this.#deps.windows();
    if (windows.length === 0) return true;
    // Not awaited: a hung browser must not hold up the quit.
    void logClosingWindows(windows, log);
    for (const window of windows) {
      if (controller.signal.aborted) return false;
      try {
        if (!(await window.close({ force }))) return false;
      } catch (error) {
        const data = { windowId: window.id, error: errorMessage(error) };
        log.error('Failed to close window during app quit', data);
      }
    }
    return true;
  }
}

async function logClosingWindows(windows: ClosableWindow[], log: CategoryLogger): Promise<void> {
  const described = windows.map(async (window) => {
    const { id, page, isVisible } = window;
    const state = await window.getState().catch(() => undefined);
    return { id, webContentsId: page.id, isVisible, isMinimized: state && state === 'minimized' };
  });
  log.info('Closing all windows for app quit', {
    windowCount: windows.length,
    windows: await Promise.all(described),
  });
}
