import type { SessionReference } from '#shared/apps/errors.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';

/** The conversation that the user looks at. */
export interface ViewedConversation {
  /** Returns undefined while the window shows something else. */
  readonly read: () => { readonly subChatId: string; readonly webContentsId: number } | undefined;
  /** Calls the listener whenever the window says what it shows. That may be the same as before. */
  readonly onReported: (listener: () => void) => Dispose;
  /** Calls the listener once the window has closed. */
  readonly onWindowClosed: (webContentsId: number, listener: () => void) => Dispose;
}

interface OwnedSession extends SessionReference {
  readonly appId: string;
}

interface Deps {
  readonly viewed: ViewedConversation;
  /** Returns undefined for a conversation that belongs to no application. */
  readonly findSession: (subChatId: string) => OwnedSession | undefined;
  /** Calls the listener when the Main of an application has started. */
  readonly onMainStarted: (listener: (appId: string) => void) => Dispose;
  /** Tells the application which of its sessions is open, or null if none is. */
  readonly notify: (appId: string, session: SessionReference | null) => void;
}

/** Tells applications which of their sessions the user has open, until disposed. */
export function followActiveSession({ viewed, findSession, onMainStarted, notify }: Deps): Dispose {
  let viewedId: string | undefined;
  let active: OwnedSession | undefined;
  let window: { readonly id: number; readonly stopObserving: Dispose } | undefined;
  const announce = ({ appId, kind, sessionId }: OwnedSession): void =>
    notify(appId, { kind, sessionId });
  const observe = (id: number): void => {
    if (window?.id === id) return;
    window?.stopObserving();
    const handleClosed = (): void => {
      window = undefined;
      show(undefined);
    };
    window = { id, stopObserving: viewed.onWindowClosed(id, handleClosed) };
  };
  const update = (): void => {
    const shown = viewed.read();
    if (shown) observe(shown.webContentsId);
    show(shown?.subChatId);
  };
  const show = (subChatId: string | undefined): void => {
    if (subChatId === viewedId) return;
    const previous = active;
    viewedId = subChatId;
    active = subChatId === undefined ? undefined : findSession(subChatId);
    if (previous && previous.appId !== active?.appId) notify(previous.appId, null);
    if (active) announce(active);
  };
  const disposals = [
    viewed.onReported(update),
    onMainStarted((appId) => {
      if (active?.appId === appId) announce(active);
    }),
  ];
  update();
  return () => disposeAll([...disposals, () => window?.stopObserving()]);
}
