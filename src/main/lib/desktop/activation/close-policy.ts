import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { deleteSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import type { Dialogs, ShellWindow, Windows } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { t } from '../language.ts';

export const closeWindowActions = ['ask', 'minimize', 'quit'] as const;
export type CloseWindowAction = (typeof closeWindowActions)[number];

/** What closing the last window does while the application has an icon in the tray. */
export const closeWindowActionSetting = defineSetting({
  key: 'closeWindowAction',
  schema: z.enum(closeWindowActions),
  default: 'ask',
  scope: 'device',
});

export function saveCloseWindowAction(action: CloseWindowAction): void {
  if (action === 'ask') deleteSetting(closeWindowActionSetting);
  else setSetting(closeWindowActionSetting, action);
}

/** What the local services do while the application is closed. */
interface BackgroundWork {
  /** Returns what the user has to be told about, if anything. */
  find(): Promise<'tasks' | 'schedules' | 'phones' | undefined>;
  stopTasks(): Promise<void>;
}

interface Deps {
  windows: Pick<Windows, 'all' | 'onOpened'>;
  dialogs: Pick<Dialogs, 'message'>;
  isQuitting: () => boolean;
  readAction: () => CloseWindowAction;
  countRunningTasks: () => Promise<number>;
  background: BackgroundWork;
  log: CategoryLogger;
}

/** Decides what happens when the user closes the last window. */
export class ClosePolicy {
  /** Set by the tray. Without its icon the user could not come back to a hidden window. */
  isTrayShown = (): boolean => false;
  readonly #deps: Deps;
  /** The windows that are about to hide. A full-screen window has to leave full screen first. */
  readonly #hiding = new Set<ShellWindow>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  watch(): void {
    const { windows } = this.#deps;
    const guard = (window: ShellWindow): void => {
      if (!window.isPanel) window.onClosing(() => this.#mayClose(window));
    };
    windows.all().forEach(guard);
    windows.onOpened(guard);
  }

  /** Leaves a window in sight that the user asks for again before it has hidden. */
  cancelHide(window: ShellWindow): void {
    this.#hiding.delete(window);
  }

  async #mayClose(window: ShellWindow): Promise<boolean> {
    const { windows, isQuitting, log } = this.#deps;
    try {
      const others = windows.all().filter((other) => other !== window && !isAuxiliary(other));
      if (others.length > 0) return true;
      if (window.role === 'workspace' && !isQuitting() && this.isTrayShown())
        return await this.#closeToTray(window);
      return await this.#confirmQuit(window);
    } catch (error) {
      // A page that cannot show the dialog must not keep its window open.
      log.warn('Failed to ask for quit confirmation; closing the window', {
        error: errorMessage(error),
      });
      return true;
    }
  }

  async #closeToTray(window: ShellWindow): Promise<boolean> {
    const { dialogs, readAction } = this.#deps;
    const action = readAction();
    if (action === 'minimize') return this.#hide(window);
    if (action === 'quit') return this.#confirmQuit(window);
    const choice = await dialogs.message(window, {
      kind: 'question',
      text: t('quit.background.question'),
      detail: t('quit.background.detail'),
      buttons: [
        t('quit.background.button.continue'),
        t('quit.confirm.button.quit'),
        t('common.cancel'),
      ],
    });
    return choice === 0 ? this.#hide(window) : choice === 1;
  }

  /** Hides the window instead of closing it, unless the application begins to quit meanwhile. */
  async #hide(window: ShellWindow): Promise<boolean> {
    this.#hiding.add(window);
    try {
      if ((await window.getState()) === 'fullscreen') await window.setState('normal');
      if (this.#deps.isQuitting()) return true;
      if (this.#hiding.has(window) && !window.isClosed) await window.hide();
      return false;
    } finally {
      this.#hiding.delete(window);
    }
  }

  async #confirmQuit(window: ShellWindow): Promise<boolean> {
    const { dialogs, countRunningTasks, background, log } = this.#deps;
    const [running, others] = await Promise.all([countRunningTasks(), background.find()]);
    if (running === 0 && !others) return true;
    // Who quits from the tray would not see the question in a hidden or minimised window, or behind other programs.
    await window.show();
    const goesOn = others && t(`quit.goesOn.${others}`);
    const stopChoice = others === 'tasks' ? [t('quit.goesOn.button.stop')] : [];
    const choice = await dialogs.message(window, {
      kind: 'question',
      ...(running === 0
        ? { text: goesOn! }
        : {
            text: t('quit.confirm.tasksRunning'),
            detail: [t('quit.confirm.tasksStop'), goesOn].filter(Boolean).join('\n'),
          }),
      buttons: [
        running === 0 ? t('common.cancel') : t('quit.confirm.button.cancel'),
        t('quit.confirm.button.quit'),
        ...stopChoice,
      ],
      cancel: 0,
    });
    if (others !== 'tasks' || choice !== 2) return choice === 1;
    try {
      await background.stopTasks();
      return true;
    } catch (error) {
      log.warn('Failed to stop the tasks in the background', { error: errorMessage(error) });
      const text = t('quit.goesOn.stopFailed');
      const buttons = [t('common.cancel'), t('quit.confirm.button.quit')];
      return (await dialogs.message(window, { kind: 'warning', text, buttons, cancel: 0 })) === 1;
    }
  }
}

/** The user cannot go on working in such a window, and it closes with the others. */
function isAuxiliary({ isPanel, role }: ShellWindow): boolean {
  return isPanel || ['preview', 'task-manager', 'sign-in'].includes(role);
}
