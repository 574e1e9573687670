import { randomUUID } from 'node:crypto';
import type { Dialogs, ShellWindow } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const answerTimeoutMs = 5000;

type ClosedWindow = Pick<ShellWindow, 'isClosed' | 'close' | 'page'>;

interface Deps<Window> {
  showMessage: (window: Window, options: Parameters<Dialogs['message']>[1]) => Promise<unknown>;
  t: (key: 'workbench.closeUnknown' | 'workbench.closeUnknown.ok') => string;
  log: CategoryLogger;
  timeoutMs?: number;
}

/** Closes the active tab of a window's page, or the window if it has none. */
export class WorkbenchCloseRequests<Window extends ClosedWindow> {
  readonly #deps: Deps<Window>;
  readonly #waiting = new Map<string, (isClosed: boolean) => void>();
  readonly #warned = new WeakSet<Window>();

  constructor(deps: Deps<Window>) {
    this.#deps = deps;
  }

  readonly requestWorkbenchOrWindowClose = async (window: Window): Promise<void> => {
    const requestId = randomUUID();
    const answer = await new Promise<boolean | undefined>((resolve) => {
      const { timeoutMs = answerTimeoutMs } = this.#deps;
      const timer = setTimeout(resolve, timeoutMs, undefined);
      this.#waiting.set(requestId, (isClosed) => {
        clearTimeout(timer);
        resolve(isClosed);
      });
      window.page.send('workbench:close-requested', { requestId });
    });
    this.#waiting.delete(requestId);
    if (answer === undefined) await this.showUnknownCloseResult(window);
    else if (!answer && !window.isClosed) await window.close();
  };

  answer(requestId: string, isClosed: boolean): void {
    this.#waiting.get(requestId)?.(isClosed);
  }

  /** Tells the user that a tab may still be open. Shows one message per window at a time. */
  async showUnknownCloseResult(window: Window): Promise<void> {
    if (window.isClosed || this.#warned.has(window)) return;
    const { showMessage, t, log } = this.#deps;
    this.#warned.add(window);
    try {
      await showMessage(window, {
        kind: 'warning',
        text: t('workbench.closeUnknown'),
        buttons: [t('workbench.closeUnknown.ok')],
      });
    } catch (error) {
      log.warn('Failed to show the result of closing a tab', { error: errorMessage(error) });
    } finally {
      this.#warned.delete(window);
    }
  }
}
