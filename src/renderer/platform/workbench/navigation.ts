import { useSyncExternalStore } from 'react';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';

/**
 * Lists the main views and their parameters. Add your view here and contribute its component. All values are
 * strings, because they are stored in the URL to survive a reload.
 */
export interface MainViews {
  'new-chat': { localProjectId?: string };
  /** Opens a task at the given message, or at its end. */
  chat: { chatId: string; subChatId?: string; messageId?: string; match?: string };
  /** Opens a task that runs in the background. */
  'background-task': { taskId: string; messageId?: string; match?: string };
  /** Lists the archived tasks. */
  archive: object;
  trash: object;
  /** Lists the scheduled tasks or, on the tab "runLogs", their runs. */
  cron: { tab?: string; taskId?: string };
  /** Lists the messages of the service. */
  notifications: object;
  /** Lists the business dashboards, or shows one. */
  dashboards: { id?: string };
  /** Lists the reference kits on a tab, "mine" or "market", or shows the one of the tab whose id is given. */
  'reference-kits': { tab?: string; id?: string };
  /** Shows what is known of the user's brand. */
  'brand-memory': object;
  /** Lists the shops that the user runs on e-commerce platforms. */
  shops: object;
  /** Invites others. */
  referral: object;
  /** Lists the tasks for which users get points. */
  'task-center': object;
  /** Shows the conversation with the user's assistant. */
  'personal-assistant': object;
  /** Shows a page of the guide, such as "models", or the list of its pages. */
  guide: { page?: string };
  /** Lists the published pages. */
  pages: object;
  /** Lists the user's artifacts, or shows the one that is named. */
  'artifact-space': { resourceType?: string; resourceId?: string };
  /** Shows the partner's canvas. */
  'flicko-view': object;
  /** Shows the organisation's material library. */
  'material-library': object;
  /** Lists the knowledge bases or shows one. A featured one has the prefix "featured:". */
  'knowledge-bases': { notebook?: string; sourceId?: string };
  /** Lists the spaces that the user shares with others, or shows one. */
  spaces: { id?: string };
  /** Opens a settings page, at one of its tabs if it has any. */
  settings: { page?: string; tab?: string };
  /** Lists the user's connectors, or those of a market. `detail` names a built-in one to describe. */
  connectors: { tab?: string; detail?: string };
  /**
   * Lists the skills on a tab, or describes one. A link to a shared skill carries `shareId`, and a token if the
   * skill belongs to the organisation.
   */
  skills: ExtensionPage & { shareId?: string; enterpriseInstallToken?: string };
  /** Lists the plugins on a tab, or describes one. A link to a shared plugin carries `shareId`. */
  plugins: ExtensionPage & { shareId?: string };
  /**
   * Lists the applications on a tab, "market" or "installed", or describes the one whose id is given. With a text in
   * `use`, which may be empty, a new task with that application begins.
   */
  'office-apps': { tab?: string; id?: string; use?: string };
  /**
   * Shows a web application that the organisation has added to the window. `replacedView` names the market view in
   * whose place it is shown, if any.
   */
  'embedded-app': { route: string; replacedView?: string };
  /** Lists the workbenches, where there are no other applications. */
  'workbench-market': object;
  /** Shows an application, at its main view unless another one is named, beside a conversation with its agent. */
  nkapp: { appId: string; viewId?: string; chatId?: string };
}

/** Without an `id`, the page lists what the tab holds. */
interface ExtensionPage {
  tab?: string;
  /** Where the described skill or plugin is: "installed", "market", "enterprise" or "plugin". */
  source?: string;
  /** The folder of an installed one, and otherwise its id in the market. */
  id?: string;
}

export type MainViewType = keyof MainViews;
export type MainView<Type extends MainViewType = MainViewType> = {
  [Each in Type]: { type: Each } & MainViews[Each];
}[Type];

/** Returns the task whose conversation a view shows, if any. */
export function taskOf(view: MainView): string | undefined {
  return 'chatId' in view ? view.chatId : undefined;
}

const home: MainView = { type: 'new-chat' };

interface Deps {
  /** Returns whether a component is registered for the view. */
  canShow: (type: string) => boolean;
}

/** Tracks the current main view. It uses the browser's history, so the back and forward buttons work. */
export class MainNavigation {
  readonly #deps: Deps;
  readonly #changed = new Emitter();
  readonly #revisited = new Emitter();
  #hash: string | undefined;
  #current: MainView = home;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Fires when the user asks for the view that is already there. */
  readonly onRevisited = this.#revisited.on;

  readonly subscribe = (listener: () => void): Dispose => {
    const unlisten = this.#changed.on(listener);
    window.addEventListener('popstate', listener);
    return () => {
      unlisten();
      window.removeEventListener('popstate', listener);
    };
  };

  /** Returns the current view, as the same object until it changes. */
  readonly getCurrent = (): MainView => {
    const { hash } = window.location;
    if (hash !== this.#hash) {
      this.#hash = hash;
      this.#current = this.#read(hash);
    }
    return this.#current;
  };

  /**
   * Shows a view and returns whether it did. A caller that awaited something passes `isCurrent`, which cancels
   * the navigation if it is no longer wanted.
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
    if (address === addressOf(this.getCurrent())) {
      this.#revisited.emit();
      return true;
    }
    if (replace) window.history.replaceState(null, '', address);
    else window.history.pushState(null, '', address);
    this.#changed.emit();
    return true;
  }

  /**
   * Opens `next`, by default a new task, in place of a view that has nothing to show, unless the user has already gone
   * elsewhere.
   */
  leave(view: MainView, next = home): void {
    const isCurrent = (): boolean => addressOf(this.getCurrent()) === addressOf(view);
    this.navigate(next, { isCurrent, replace: true });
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
