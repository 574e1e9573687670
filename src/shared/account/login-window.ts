/** What covers an organisation's sign-in page while it loads, or after it could not be shown. */
export type LoginOverlay =
  | { kind: 'loading' }
  /** "internal" means that the page was never requested. `code` is the text of the error. */
  | { kind: 'failed'; reason: 'load' | 'certificate' | 'internal'; code: string };

/** What the sign-in window shows besides the site itself. */
export interface LoginWindowState {
  /** The host of the page, because users enter their password there. */
  site: string;
  overlay: LoginOverlay | null;
}

/** The place of the site in the sign-in window. */
export const LOGIN_WINDOW_SLOT = 'premium-login';
