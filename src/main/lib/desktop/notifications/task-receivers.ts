import type { ShellWindow } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { TaskNotification, TaskViewPreferences } from '#shared/desktop-api/presence.ts';

/** A page that may have stopped without a word counts as looking for this long. */
const viewLifetimeMs = 15_000;

interface Subscription<Scope> {
  preferences: TaskViewPreferences & { scope: Scope };
  emit: (notification: TaskNotification) => void;
  /** False once the page shows another document. */
  isCurrentDocument: () => boolean;
  receivedAt: number;
}

interface LocalTarget {
  chatId: string;
  subChatId?: string;
}

type WorkspaceWindow = Pick<ShellWindow, 'isClosed' | 'isVisible' | 'isFocused' | 'role'> & {
  page: Pick<ShellWindow['page'], 'id'>;
};

interface Deps<Scope, Window> {
  /** Returns the scope whose tasks are notified, or undefined while there is none. */
  getScope: () => Scope | undefined;
  isSameScope: (a: Scope, b: Scope) => boolean;
  getWindows: () => readonly Window[];
  getMainWindow: () => Window | undefined;
  now: () => number;
}

/** Knows which task each page shows, so that nobody is notified of what is in view. */
export class TaskReceivers<Scope, Window extends WorkspaceWindow = ShellWindow> {
  readonly #deps: Deps<Scope, Window>;
  readonly #receivers = new Map<number, Subscription<Scope>>();
  readonly #readiness = new Set<() => void>();

  constructor(deps: Deps<Scope, Window>) {
    this.#deps = deps;
  }

  /** Takes what a page shows, until the page reports again, is closed or falls silent. */
  subscribeTaskNotifications(
    pageId: number | undefined,
    preferences: Subscription<Scope>['preferences'],
    emit: Subscription<Scope>['emit'],
    isCurrentDocument: () => boolean,
  ): Dispose {
    const { getScope, isSameScope, now } = this.#deps;
    const scope = getScope();
    const isAccepted =
      pageId !== undefined &&
      isCurrentDocument() &&
      scope !== undefined &&
      isSameScope(preferences.scope, scope);
    if (!isAccepted) return () => {};
    for (const [id, known] of this.#receivers) {
      if (!known.isCurrentDocument()) this.#receivers.delete(id);
    }
    const subscription = { preferences, emit, isCurrentDocument, receivedAt: now() };
    this.#receivers.set(pageId, subscription);
    for (const notify of Array.from(this.#readiness)) notify();
    return () => {
      if (this.#receivers.get(pageId) === subscription) this.#receivers.delete(pageId);
    };
  }

  /** Calls the listener whenever a page subscribes. */
  onReady(listener: () => void): Dispose {
    this.#readiness.add(listener);
    return () => void this.#readiness.delete(listener);
  }

  /** Returns the workspace page that shows notifications inside the window. */
  receiver(scope: Scope): (Subscription<Scope> & { window: Window }) | undefined {
    const { getWindows, getMainWindow, isSameScope } = this.#deps;
    const main = getMainWindow();
    const window =
      main?.role === 'workspace' ? main : getWindows().find(({ role }) => role === 'workspace');
    if (!window || window.isClosed) return undefined;
    const subscription = this.#receivers.get(window.page.id);
    if (!subscription?.isCurrentDocument()) return undefined;
    return isSameScope(subscription.preferences.scope, scope)
      ? { ...subscription, window }
      : undefined;
  }

  /** Returns whether the user is looking at the task. `localTarget` names one of this computer. */
  isViewed(sessionId: string | undefined, scope: Scope, localTarget?: LocalTarget): boolean {
    const { getWindows, isSameScope, now } = this.#deps;
    return Array.from(this.#receivers).some(([pageId, subscription]) => {
      const { preferences, receivedAt } = subscription;
      if (!subscription.isCurrentDocument() || now() - receivedAt > viewLifetimeMs) return false;
      if (preferences.isCovered || !isSameScope(preferences.scope, scope)) return false;
      const isShown = localTarget
        ? preferences.viewedLocalChatId === localTarget.chatId &&
          (localTarget.subChatId === undefined ||
            preferences.viewedLocalSubChatId === localTarget.subChatId)
        : sessionId !== undefined && preferences.viewedSessionId === sessionId;
      if (!isShown) return false;
      const window = getWindows().find(({ page }) => page.id === pageId);
      return window !== undefined && !window.isClosed && window.isVisible && window.isFocused;
    });
  }
}
