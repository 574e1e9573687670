import { type PageMessage, pageMessages } from '#main/lib/desktop/deep-links/page-messages.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import type { PagePreferenceUpdate } from '#shared/app-connectors/self-control.ts';
import type { NavigationTarget } from '#shared/desktop-api.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

/** Reaches the page of the main window on behalf of one identity. */
export class MainWindowPage {
  readonly #scope: LocalIdentityScope;

  constructor(scope: LocalIdentityScope) {
    this.#scope = scope;
  }

  /** Returns the main window. Other windows cannot show settings. */
  readonly getWindow = (): ShellWindow | undefined => windowManager.getMainWindow();

  readonly navigate = (window: ShellWindow, event: NavigationTarget): void =>
    this.#send(window, { channel: 'devizovev-connector:navigate', event });

  /** Returns false if there is no window. */
  readonly updatePreference = (event: PagePreferenceUpdate): boolean => {
    const window = this.getWindow();
    if (!window || window.isClosed) return false;
    this.#send(window, { channel: 'devizovev-connector:update-preference', event });
    return true;
  };

  #send(window: ShellWindow, message: PageMessage): void {
    pageMessages.sendDeeplinkMessage(window, message, this.#scope);
  }
}
