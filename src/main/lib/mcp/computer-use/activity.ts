import type { Notifications } from '#platform/shell/api.ts';
import type { Translator } from '#shared/locale/translate.ts';

const idleMs = 60_000;

/** Tells the user while an agent operates the desktop. */
export class ComputerUseActivity {
  readonly #deps: { notifications: () => Notifications; t: Translator };
  #indicator: AbortController | undefined;
  #idleTimer: NodeJS.Timeout | undefined;
  #isNotifying = false;

  constructor(deps: { notifications: () => Notifications; t: Translator }) {
    this.#deps = deps;
  }

  /** Shows the indicator until the agent has been idle for a minute. */
  showIndicator(): void {
    clearTimeout(this.#idleTimer);
    this.#idleTimer = setTimeout(() => this.dismissIndicator(), idleMs).unref();
    if (this.#indicator) return;
    const { notifications, t } = this.#deps;
    this.#indicator = new AbortController();
    const { signal } = this.#indicator;
    void notifications().show({ title: t('computerUse.active'), silent: true, signal });
  }

  dismissIndicator(): void {
    clearTimeout(this.#idleTimer);
    this.#indicator?.abort();
    this.#indicator = undefined;
  }

  setNotifying(isNotifying: boolean): void {
    this.#isNotifying = isNotifying;
  }

  notifyRuntimeLost(): void {
    const { notifications, t } = this.#deps;
    this.dismissIndicator();
    if (this.#isNotifying) void notifications().show({ title: t('computerUse.lost') });
  }
}
