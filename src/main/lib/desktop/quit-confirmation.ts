import type { Dialogs, ShellWindow, Windows } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { t } from './language.ts';

interface Deps {
  windows: Pick<Windows, 'all' | 'onOpened'>;
  dialogs: Pick<Dialogs, 'message'>;
  countRunningTasks: () => Promise<number>;
  log: CategoryLogger;
}

/**
 * Asks for confirmation before the last window closes while tasks are running, because that quits the
 * application.
 */
export class QuitConfirmation {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  watch(): void {
    const { windows } = this.#deps;
    const guard = (window: ShellWindow): void => {
      window.onClosing(() => this.#mayClose(window));
    };
    windows.all().forEach(guard);
    windows.onOpened(guard);
  }

  async #mayClose(window: ShellWindow): Promise<boolean> {
    const { windows, dialogs, countRunningTasks, log } = this.#deps;
    try {
      if (windows.all().length > 1 || (await countRunningTasks()) === 0) return true;
      const choice = await dialogs.message(window, {
        kind: 'question',
        text: t('quit.confirm.tasksRunning'),
        detail: t('quit.confirm.tasksStop'),
        buttons: [t('quit.confirm.button.cancel'), t('quit.confirm.button.quit')],
        cancel: 0,
      });
      return choice === 1;
    } catch (error) {
      // A page that cannot show the dialog must not keep its window open.
      log.warn('Failed to ask for quit confirmation; closing the window', {
        error: errorMessage(error),
      });
      return true;
    }
  }
}
