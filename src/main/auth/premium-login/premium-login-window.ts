import type { WebSessions } from '#main/auth/web-sessions/web-sessions.ts';
import type { Listen } from '#platform/shell/api.ts';
import { PREMIUM_LOGIN_POPUP_IPC } from '#shared/embedded-apps/bridge-channels.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { buildErrorHtml, buildLoadingHtml, type LoadFailure } from './overlay-pages.ts';

/** A window with the sign-in page, and an overlay that covers it while it loads or after it has failed. */
export interface LoginPopup {
  readonly isClosed: boolean;
  page: { load(url: string): Promise<void>; clearStorage(url: string): Promise<void> };
  overlay: { load(url: string): Promise<void>; setVisible(isVisible: boolean): void };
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
  #current: { popup: LoginPopup; url?: string; overlayHtml?: string } | undefined;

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

  /** Makes the overlay visible. The same page is not loaded a second time. */
  showOverlay(html: string): void {
    const current = this.#current;
    if (!current || current.popup.isClosed) return;
    const { overlay } = current.popup;
    overlay.setVisible(true);
    if (html === current.overlayHtml) return;
    current.overlayHtml = html;
    const url = `data:text/html;charset=utf-8,${encodeURIComponent(html)}`;
    const warning = 'Failed to load overlay content in premium login popup';
    void this.#bestEffort(warning, () => overlay.load(url));
  }

  async loadPremiumLoginAuthPage(url: string): Promise<void> {
    const { sessions, log } = this.#deps;
    const current = this.#current;
    if (!current) return;
    const { popup } = current;
    const reason = 'stale_before_login';
    const loginGenerationAtStart = sessions.beginPremiumLoginRound();
    current.url = url;
    this.showOverlay(buildLoadingHtml());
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
    await popup.page.load(url).then(
      () => popup.overlay.setVisible(false),
      (error: unknown) => this.#showLoadFailure(popup, errorMessage(error)),
    );
  }

  showPremiumLoginPreloadFailure(error: unknown): void {
    const code = errorMessage(error);
    this.#deps.log.error('Premium login popup aborted before auth page navigation', { code });
    const detail = '打开登录页前发生内部错误，请重试，或改在默认浏览器里完成登录。';
    this.#showFailure({ detail, code, cert: false });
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

  #showLoadFailure(popup: LoginPopup, code: string): void {
    if (this.#current?.popup !== popup) return;
    const detail = '请检查网络后重试，或改在默认浏览器里完成登录。';
    this.#showFailure({ detail, code, cert: code.includes('ERR_CERT_') });
  }

  #showFailure(failure: Omit<LoadFailure, 'heading'>): void {
    this.showOverlay(buildErrorHtml({ heading: '登录页面加载失败', ...failure }));
  }

  async #bestEffort(warning: string, step: () => unknown): Promise<void> {
    try {
      await step();
    } catch (error) {
      this.#deps.log.warn(warning, { error: errorMessage(error) });
    }
  }
}
