import type { AsyncDispose } from '#shared/async/disposable.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';

interface Deps {
  isEnabled: () => boolean;
  setEnabled: (isEnabled: boolean) => void;
  /** Opens the interface and returns what closes it. */
  open: () => Promise<AsyncDispose>;
}

/** Opens and closes the control interface as the signed-in user chooses. */
export class DesktopControlSwitch {
  readonly #deps: Deps;
  readonly #changes = new KeyedMutex();
  #close: AsyncDispose | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get status(): { isEnabled: boolean; isOpen: boolean } {
    return { isEnabled: this.#deps.isEnabled(), isOpen: this.#close !== undefined };
  }

  /** Does what the user who is signed in now has chosen. */
  follow(): Promise<void> {
    return this.#changes.run('', async () => {
      if (this.#deps.isEnabled()) this.#close ??= await this.#deps.open();
      else await this.#closeNow();
    });
  }

  setEnabled(isEnabled: boolean): Promise<void> {
    return this.#changes.run('', async () => {
      // The choice to switch it off must hold even if closing fails. Switching it on counts once it works.
      if (!isEnabled) this.#deps.setEnabled(false);
      if (isEnabled) this.#close ??= await this.#deps.open();
      else await this.#closeNow();
      if (isEnabled) this.#deps.setEnabled(true);
    });
  }

  /** Closes the interface until the next start. */
  close(): Promise<void> {
    return this.#changes.run('', () => this.#closeNow());
  }

  async #closeNow(): Promise<void> {
    const close = this.#close;
    this.#close = undefined;
    await close?.();
  }
}
