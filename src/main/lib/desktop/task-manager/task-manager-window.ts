import type { KeyObject } from 'node:crypto';
import type { ShellWindow, Windows } from '#platform/shell/api.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { CodedError } from '#shared/errors.ts';
import { getShell } from '../shell.ts';
import { windowManager } from '../window-manager.ts';
import { checkTaskManagerToken, getTaskManagerPublicKey } from './token.ts';

/** The open task manager window and what it may see. */
export interface TaskManagerRecord {
  window: ShellWindow;
  /** The window from which it was opened. */
  source: ShellWindow | undefined;
  /** The id of the workspace page whose tasks are shown, or null if there is no trusted one. */
  workspaceId: number | null;
  /** The frames that the task manager has listed, by the id of their page. */
  pages: Map<string, unknown>;
}

interface Deps {
  windows: () => Pick<Windows, 'open'>;
  getMainWorkspaceWindow: () => ShellWindow | undefined;
  getPublicKey: () => KeyObject | undefined;
  now?: () => number;
}

/** Opens the window with which support staff examine a running installation. It needs a code from them. */
export class TaskManagerWindow {
  readonly #deps: Deps;
  readonly #opening = new SingleFlight<string, void>();
  #record: TaskManagerRecord | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns whether this deployment has support staff who can issue codes. */
  isAvailable(): boolean {
    return this.#deps.getPublicKey() !== undefined;
  }

  getActiveTaskManager = (): TaskManagerRecord | undefined => this.#record;

  /** Throws `TASK_MANAGER_CODE_EXPIRED` or `TASK_MANAGER_CODE_INVALID` for a code that is not accepted. */
  async open(code: string, source: ShellWindow | undefined): Promise<void> {
    const { getPublicKey, now = Date.now } = this.#deps;
    const key = getPublicKey();
    if (!key) throw new CodedError('TASK_MANAGER_UNAVAILABLE');
    const state = checkTaskManagerToken(code.trim(), now(), key);
    if (state === 'expired') throw new CodedError('TASK_MANAGER_CODE_EXPIRED');
    if (state !== 'valid') throw new CodedError('TASK_MANAGER_CODE_INVALID');
    await this.#opening.run('', () => this.#show(source));
  }

  async #show(source: ShellWindow | undefined): Promise<void> {
    const { windows, getMainWorkspaceWindow } = this.#deps;
    if (this.#record) {
      this.#record.source = source;
      await this.#record.window.show();
      return;
    }
    const window = await windows().open({
      role: 'task-manager',
      address: '/task-manager.html',
      bounds: { width: 960, height: 640 },
    });
    this.#record = { window, source, workspaceId: null, pages: new Map() };
    const stopFollowing = source?.onClosed(() => {
      if (!getMainWorkspaceWindow()) void window.close({ force: true });
    });
    window.onClosed(() => {
      this.#record = undefined;
      stopFollowing?.();
    });
  }
}

export const taskManagerWindow = new TaskManagerWindow({
  windows: () => getShell().windows,
  getMainWorkspaceWindow: () => windowManager.getMainWorkspaceWindow(),
  getPublicKey: () => getTaskManagerPublicKey(),
});
