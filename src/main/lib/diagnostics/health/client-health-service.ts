import type { ClientHealthScene } from '#shared/tracking-events/client-health.ts';

export const observationPeriodMs = 300_000;
export const postLoginDelayMs = 10_000;

interface Deps {
  /** Reports that the application is in use on the day, such as "2026-03-01". Returns whether that was accepted. */
  reportOnline: (statDate: string) => Promise<boolean>;
  reportMemory: (scene: ClientHealthScene) => Promise<void>;
  onError: (error: unknown) => void;
}

/** Reports each day that the application runs well, and what memory it uses around a sign-in. */
export class ClientHealthService {
  readonly #deps: Deps;
  #periodTimer: NodeJS.Timeout | undefined;
  #loginTimer: NodeJS.Timeout | undefined;
  #reportedDate: string | undefined;
  #isReporting = false;
  #isLoginPageReported = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  start(): void {
    this.#periodTimer ??= setInterval(() => void this.#observe(), observationPeriodMs).unref();
    void this.#observe();
  }

  /** Measures the memory, once for each time that the user is signed out. */
  onLoginPageShown(): void {
    if (this.#isLoginPageReported) return;
    this.#isLoginPageReported = true;
    void this.#measure('login_page');
  }

  /** Measures the memory once the application has settled after the sign-in, which was at `at`. */
  onLoginCompleted(at = Date.now()): void {
    this.#isLoginPageReported = false;
    clearTimeout(this.#loginTimer);
    const delay = Math.max(0, at + postLoginDelayMs - Date.now());
    this.#loginTimer = setTimeout(() => void this.#measure('after_login'), delay).unref();
  }

  dispose(): void {
    clearInterval(this.#periodTimer);
    clearTimeout(this.#loginTimer);
  }

  /** Reports the day unless that was accepted before. The next observation repeats a failed report. */
  async #observe(): Promise<void> {
    const now = new Date();
    const date = [now.getFullYear(), now.getMonth() + 1, now.getDate()]
      .map((part) => String(part).padStart(2, '0'))
      .join('-');
    if (this.#isReporting || this.#reportedDate === date) return;
    this.#isReporting = true;
    try {
      if (await this.#deps.reportOnline(date)) this.#reportedDate = date;
    } catch (error) {
      this.#deps.onError(error);
    } finally {
      this.#isReporting = false;
    }
  }

  async #measure(scene: ClientHealthScene): Promise<void> {
    try {
      await this.#deps.reportMemory(scene);
    } catch (error) {
      this.#deps.onError(error);
    }
  }
}
