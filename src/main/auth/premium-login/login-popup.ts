import { MAIN_PARTITION, siteStorage } from '#main/auth/web-sessions/partition-cleaner.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { LOGIN_WINDOW_SLOT, type LoginWindowState } from '#shared/account/login-window.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { CodedError } from '#shared/errors.ts';
import type { LoginPopup } from './premium-login-window.ts';

const windowSize = { width: 520, height: 720 };

/** The newest sign-in window. There is never more than one for long, because each replaces the one before. */
let shown: { state: LoginWindowState; changed: Emitter; messages: Emitter<string> } | undefined;

/** Opens the window for an organisation's sign-in page. Throws "GUESTS_UNAVAILABLE" where no site can be embedded. */
export async function openLoginPopup(): Promise<LoginPopup> {
  const { app, windows, guests } = getShell();
  if (app.mode === 'any-browser') throw new CodedError('GUESTS_UNAVAILABLE');
  const session = await guests.session(MAIN_PARTITION);
  const state: LoginWindowState = { site: '', overlay: { kind: 'loading' } };
  const popup = { state, changed: new Emitter(), messages: new Emitter<string>() };
  shown = popup;
  const change = (part: Partial<LoginWindowState>): void => {
    Object.assign(state, part);
    popup.changed.emit();
  };
  const window = await windows.open({
    role: 'sign-in',
    address: '/sign-in-window.html',
    bounds: windowSize,
  });
  const place = { host: window.page, slot: LOGIN_WINDOW_SLOT };
  try {
    const guest = await guests.create({ ...place, partition: MAIN_PARTITION, url: 'about:blank' });
    guest.onNavigated((address) => change({ site: URL.parse(address)?.host ?? '' }));
    // Some services continue in a window of their own.
    guest.onNewWindow((request) => {
      if (request.hasUserGesture) void request.accept(place);
    });
    return {
      get isClosed() {
        return window.isClosed;
      },
      page: {
        load: (url) => guest.load(url),
        clearStorage: (url) => session.clearStorage(new URL(url).origin, siteStorage),
      },
      showOverlay: (overlay) => change({ overlay }),
      onMessage: popup.messages.on,
      close: () => void window.close({ force: true }),
    };
  } catch (error) {
    await window.close({ force: true });
    throw error;
  }
}

/** Yields what the sign-in window shows besides the site, now and after each change. */
export async function* followLoginWindow(signal?: AbortSignal): AsyncGenerator<LoginWindowState> {
  if (!shown) return;
  const { state, changed } = shown;
  const changes = eventStream(changed.on, signal);
  yield { ...state };
  for await (const _change of changes) yield { ...state };
}

/** Passes on what the user has chosen in the sign-in window. */
export function sendFromLoginWindow(channel: string): void {
  shown?.messages.emit(channel);
}
