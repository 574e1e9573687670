import { useSyncExternalStore } from 'react';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';

/**
 * What the main area can show, and with what. Add your view here; its component comes with your
 * contribution. All values are texts, because they stand in the address and so survive a reload.
 */
export interface MainViews {
  'new-chat': { localProjectId?: string };
  /** At a message, or where the conversation ends. */
  chat: { chatId: string; subChatId?: string; messageId?: string; match?: string };
  /** Tasks that were put away. */
  archive: object;
  trash: object;
  settings: { page?: string };
  /** Two of the settings pages, as links from outside name them. */
  connectors: object;
  skills: object;
}

export type MainViewType = keyof MainViews;
export type MainView<Type extends MainViewType = MainViewType> = {
  [Each in Type]: { type: Each } & MainViews[Each];
}[Type];

const home: MainView = { type: 'new-chat' };

interface Deps {
  /** Whether there is a component for the view. */
  canShow: (type: string) => boolean;
}

/** Where the main area is and was. The browser keeps the history, so its keys and buttons go back too. */
export class MainNavigation {
  readonly #deps: Deps;
  readonly #changed = new Emitter();
  #hash: string | undefined;
  #current: MainView = home;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly subscribe = (listener: () => void): Dispose => {
    const unlisten = this.#changed.on(listener);
    window.addEventListener('popstate', listener);
    return () => {
      unlisten();
      window.removeEventListener('popstate', listener);
    };
  };

  /** The same object until the view changes. */
  readonly getCurrent = (): MainView => {
    const { hash } = window.location;
    if (hash !== this.#hash) {
      this.#hash = hash;
      this.#current = this.#read(hash);
    }
    return this.#current;
  };

  /**
   * Shows a view and answers whether it did. Who had to wait before passes `isCurrent`: nothing happens if
   * the reason to go there has gone meanwhile.
   */
  navigate(
    view: MainView,
    {
      isCurrent = () => true,
      replace = false,
    }: { isCurrent?: () => boolean; replace?: boolean } = {},
  ): boolean {
    if (!this.#deps.canShow(view.type) || !isCurrent()) return false;
    const address = addressOf(view);
    if (address === addressOf(this.getCurrent())) return true;
    if (replace) window.history.replaceState(null, '', address);
    else window.history.pushState(null, '', address);
    this.#changed.emit();
    return true;
  }

  #read(hash: string): MainView {
    const [, type = '', query] = /^#\/([\w-]+)(?:\?(.*))?$/.exec(hash) ?? [];
    if (!this.#deps.canShow(type)) return home;
    return { ...Object.fromEntries(new URLSearchParams(query)), type } as MainView;
  }
}

function addressOf({ type, ...values }: MainView): string {
  const given = Object.entries(values).filter(([, value]) => value !== undefined);
  const query = new URLSearchParams(Object.fromEntries(given)).toString();
  return `#/${type}${query && `?${query}`}`;
}

export function useMainView(navigation: MainNavigation): MainView {
  return useSyncExternalStore(navigation.subscribe, navigation.getCurrent);
}
