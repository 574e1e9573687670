import type { WebSessions } from '#main/auth/web-sessions/web-sessions.ts';
import type { Listen } from '#platform/shell/api.ts';
import type { LoginOverlay } from '#shared/account/login-window.ts';
import { PREMIUM_LOGIN_POPUP_IPC } from '#shared/embedded-apps/bridge-channels.ts';
import { CodedError, errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** A window with the sign-in page, and an overlay that covers it while it loads or after it has failed. */
export interface LoginPopup {
  readonly isClosed: boolean;
  page: { load(url: string): Promise<void>; clearStorage(url: string): Promise<void> };
  /** Covers the page, or uncovers it again. */
  showOverlay(overlay: LoginOverlay | null): void;
  /** Fires with the channel of each message that the overlay sends. */
  onMessage: Listen<string>;
  close(): void;
}

interface PremiumLoginWindowDeps {
  sessions: Pick<
    WebSessions,
    'beginPremiumLoginRound' | 'rememberPremiumLoginUrl' | 'clearPremiumLoginSession'
  >;
  openInBrowser: (url: string) => void;
  log: CategoryLogger;
}

/** Runs the premium sign-in window. Each attempt starts without the cookies and storage of the one before. */
export class PremiumLoginWindow {
  readonly #deps: PremiumLoginWindowDeps;
  #current: { popup: LoginPopup; url?: string } | undefined;

  constructor(deps: PremiumLoginWindowDeps) {
    this.#deps = deps;
  }

  /** Shows the sign-in page in the popup, which replaces any earlier one, until `signal` aborts. */
  async open(popup: LoginPopup, url: string, signal: AbortSignal): Promise<void> {
    if (signal.aborted) return popup.close();
    this.#current?.popup.close();
    this.#current = { popup };
    const load = () =>
      this.loadPremiumLoginAuthPage(url).catch((error: unknown) =>
        this.showPremiumLoginPreloadFailure(error),
      );
    const unsubscribe = popup.onMessage((channel) => {
      const { retry, trustAndRetry } = PREMIUM_LOGIN_POPUP_IPC;
      // A page whose certificate failed is never loaded, so both try again.
      if (channel === retry || channel === trustAndRetry) void load();
      if (channel === PREMIUM_LOGIN_POPUP_IPC.openInBrowser) this.#deps.openInBrowser(url);
    });
    signal.addEventListener('abort', () => {
      unsubscribe();
      popup.close();
    });
    await load();
  }

  async loadPremiumLoginAuthPage(url: string): Promise<void> {
    const { sessions, log } = this.#deps;
    const current = this.#current;
    if (!current) return;
    const { popup } = current;
    const reason = 'stale_before_login';
    const loginGenerationAtStart = sessions.beginPremiumLoginRound();
    current.url = url;
    popup.showOverlay({ kind: 'loading' });
    await this.#bestEffort('Failed to remember premium login session url', () =>
      sessions.rememberPremiumLoginUrl(url),
    );
    await this.#bestEffort('Failed to clear stale premium login cookies before load', async () => {
      await sessions.clearPremiumLoginSession(reason, { loginGenerationAtStart });
      // A clearing forgets its addresses, but this page is about to set cookies again.
      sessions.rememberPremiumLoginUrl(url);
    });
    await this.#bestEffort('Failed to clear stale premium login storage before load', () =>
      popup.page.clearStorage(url),
    );
    if (popup.isClosed) return;
    // The query holds the one-time code of this sign-in.
    const { origin, pathname } = new URL(url);
    log.info('Premium login popup loading auth page', { url: origin + pathname });
    try {
      await popup.page.load(url);
      popup.showOverlay(null);
    } catch (error) {
      // Another attempt has taken the place of this one.
      if (hasErrorCode(error, 'ERR_ABORTED')) return;
      const code = readLoadFailure(error);
      const isRefused = code.startsWith('ERR_CERT_');
      popup.showOverlay({ kind: 'failed', reason: isRefused ? 'certificate' : 'load', code });
    }
  }

  showPremiumLoginPreloadFailure(error: unknown): void {
    const code = errorMessage(error);
    this.#deps.log.error('Premium login popup aborted before auth page navigation', { code });
    this.#current?.popup.showOverlay({ kind: 'failed', reason: 'internal', code });
  }

  /** Removes what a failed sign-in left behind, unless a later one has opened another popup. */
  async clearPremiumLoginCacheIfCurrent(popup: LoginPopup, reason: string): Promise<void> {
    const current = this.#current;
    if (current?.popup !== popup) return;
    await this.#bestEffort('Failed to clear premium login cache after failure', async () => {
      await this.#deps.sessions.clearPremiumLoginSession(reason);
      if (current.url) await popup.page.clearStorage(current.url);
    });
  }

  async #bestEffort(warning: string, step: () => unknown): Promise<void> {
    try {
      await step();
    } catch (error) {
      this.#deps.log.warn(warning, { error: errorMessage(error) });
    }
  }
}

/** Returns the browser's name of the failure, such as "ERR_NAME_NOT_RESOLVED", if it has one. */
function readLoadFailure(error: unknown): string {
  const reason = error instanceof CodedError ? error.trpcDetails?.reason : undefined;
  return reason ?? errorMessage(error);
}
