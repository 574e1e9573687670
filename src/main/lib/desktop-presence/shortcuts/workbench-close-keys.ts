import type { Page } from '#platform/shell/api.ts';
import type { Guest, GuestKey } from '#platform/shell/guests/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { matchesKeybinding } from '#shared/keyboard/keybinding.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ShortcutRecording } from './shortcut-recording.ts';

type KeyGuest = Pick<Guest, 'id' | 'isClosed' | 'onKey' | 'onClosed'>;

export interface GuestInput {
  guest: KeyGuest;
  /** Returns whether the guest is the one that the user types in. It may throw. */
  isCurrent: () => boolean;
}

interface Deps<Window> {
  isMac: boolean;
  recording: Pick<ShortcutRecording, 'isPageRecording'>;
  getCloseTabHotkeys: () => readonly string[];
  /** Returns whether the window shows the guest now. */
  isGuestOf: (window: Window, guest: KeyGuest) => boolean;
  requestWorkbenchOrWindowClose: (window: Window) => Promise<void>;
  log: CategoryLogger;
}

/** Lets the keys that close a tab work inside embedded web pages, which would otherwise swallow them. */
export class WorkbenchCloseKeys<Window extends { page: Page }> {
  readonly #deps: Deps<Window>;
  readonly #hooks = new WeakMap<KeyGuest, Dispose>();

  constructor(deps: Deps<Window>) {
    this.#deps = deps;
  }

  /** Closes the active tab if the key is the user's hotkey for that. Returning true keeps it from the page. */
  handleWorkbenchCloseInput(window: Window, input: GuestKey, guestInput?: GuestInput): boolean {
    const { isMac, recording, getCloseTabHotkeys, requestWorkbenchOrWindowClose } = this.#deps;
    if (recording.isPageRecording(window.page) || input.kind !== 'down') return false;
    if (!getCloseTabHotkeys().some((hotkey) => matchesKeybinding(input, hotkey, isMac))) {
      return false;
    }
    if (guestInput && !this.#isCurrentInput(window, guestInput)) return false;
    // A key that is held down closes one tab only.
    if (input.isRepeat) return true;
    requestWorkbenchOrWindowClose(window).catch((error: unknown) => {
      this.#deps.log.warn('Failed to close a tab', { error: errorMessage(error) });
    });
    return true;
  }

  /** Listens to the guest's keys until disposed or closed. A second call for a guest replaces the first. */
  installWorkbenchGuestKeybindings(options: {
    guest: KeyGuest;
    getWindow: () => Window | undefined;
    isCurrent: () => boolean;
  }): Dispose {
    const { guest, getWindow, isCurrent } = options;
    this.#hooks.get(guest)?.();
    if (guest.isClosed) return () => {};
    const disposals = [
      guest.onKey((input) => {
        const window = getWindow();
        return (
          window !== undefined &&
          this.handleWorkbenchCloseInput(window, input, { guest, isCurrent })
        );
      }),
      guest.onClosed(() => remove()),
    ];
    const remove = (): void => {
      disposeAll(disposals.splice(0));
      if (this.#hooks.get(guest) === remove) this.#hooks.delete(guest);
    };
    this.#hooks.set(guest, remove);
    return remove;
  }

  #isCurrentInput(window: Window, { guest, isCurrent }: GuestInput): boolean {
    try {
      return this.#deps.isGuestOf(window, guest) && isCurrent();
    } catch {
      return false;
    }
  }
}
