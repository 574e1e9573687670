import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { InAppBrowserEvent } from '#shared/in-app-browser/records.ts';
import {
  getInAppBrowserSessionKey,
  type InAppBrowserSessionRef,
} from '#shared/in-app-browser/session-ref.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { BrowserContentScopeRegistry } from './tabs/content-scopes.ts';

type Listener = (event: InAppBrowserEvent, windowId: number | undefined) => void;

interface Deps {
  scopes: BrowserContentScopeRegistry;
  log: Pick<CategoryLogger, 'warn'>;
}

/** Tells each window what happens in the sessions that it shows. */
export class BrowserEvents {
  readonly #deps: Deps;
  readonly #listeners = new Set<Listener>();
  /** The window that shows a cloud task's session, by session key. */
  readonly cloudWindows = new Map<string, number>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  subscribe(listener: Listener): Dispose {
    // A copy, because one function may be subscribed twice.
    const entry: Listener = (event, windowId) => listener(event, windowId);
    this.#listeners.add(entry);
    return () => void this.#listeners.delete(entry);
  }

  /** A cloud task's event goes to the window that shows the task. */
  emit(event: InAppBrowserEvent, windowId?: number): void {
    const target = this.#targetOf(sessionOf(event), windowId);
    if (target === 'none') return;
    for (const listener of Array.from(this.#listeners)) {
      try {
        listener(event, target);
      } catch (error) {
        const details = { error: errorMessage(error) };
        this.#deps.log.warn('In-app browser event listener failed', details);
      }
    }
  }

  #targetOf(session: InAppBrowserSessionRef, windowId?: number): number | undefined | 'none' {
    if (!('subChatId' in session)) {
      return this.cloudWindows.get(getInAppBrowserSessionKey(session)) ?? 'none';
    }
    return windowId ?? this.#deps.scopes.ownerOf(session.subChatId);
  }
}

function sessionOf(event: InAppBrowserEvent): InAppBrowserSessionRef {
  switch (event.type) {
    case 'session-snapshot':
      return event.snapshot;
    case 'download':
      return event.record;
    case 'guest-suspend-request':
      return event.input;
    case 'session-released':
      return event;
    case 'host-command':
      return event.args[0];
  }
}
