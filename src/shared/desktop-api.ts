import type { Dispose } from './async/disposable.ts';
import type { IdentityCompletion } from './chat-session/completions.ts';
import { chatWindowEventMembers, type ChatWindowEvents } from './chat-session/window-events.ts';
import type { LocalIdentityScope } from './identity.ts';

/** What a page adds to the log of the pages. */
export interface PageLogEntry {
  level: 'debug' | 'info' | 'warn' | 'error';
  category: string;
  message: string;
  data?: unknown;
}

/** The same identity was verified again, or is back after a pause; or anything else has happened to it. */
export type LocalIdentityChange = 'lease-renewed' | 'authorization-continuation' | 'invalidated';

/** Where the main window is to go. */
export type NavigationTarget =
  | { settingsTab: string }
  | { mainView: 'embedded-app'; embeddedAppId: string }
  | { mainView: string }
  | { feedback: true };

export interface NotificationClick {
  chatId?: string;
  subChatId?: string;
  requestId?: string;
}

/** There is a new list of models: whoever shows one reads it again. */
export interface ModelCatalogRefreshed {
  /** Milliseconds. */
  timestamp: number;
  modelCount: number;
}

/** What pages ask of the desktop: the channel, its arguments and its answer. */
export interface DesktopRequests {
  'shell:open-external': (url: string) => void;
  'deeplink:renderer-ready': () => void;
  'deeplink:renderer-not-ready': () => void;
  'log:write': (entry: PageLogEntry) => void;
  'app:peek-identity-completions': (scope: LocalIdentityScope) => IdentityCompletion[];
  'app:ack-identity-completions': (eventIds: string[], scope: LocalIdentityScope) => void;
}

/** What the main process tells pages: the channel and what it carries. */
export interface DesktopEvents extends ChatWindowEvents {
  'deeplink:connector-browser': { enable: boolean };
  'devizovev-connector:navigate': NavigationTarget;
  'notification:clicked': NotificationClick;
  'local-identity:status': LocalIdentityChange;
  'model-catalog:refreshed': ModelCatalogRefreshed;
}

/** The members of `desktopApi` that ask, by channel. */
export const desktopApiRequests = {
  openExternal: 'shell:open-external',
  notifyDeeplinkRendererReady: 'deeplink:renderer-ready',
  notifyDeeplinkRendererNotReady: 'deeplink:renderer-not-ready',
  writeLog: 'log:write',
  peekIdentityCompletions: 'app:peek-identity-completions',
  ackIdentityCompletions: 'app:ack-identity-completions',
} as const satisfies Record<string, keyof DesktopRequests>;

/** The members of `desktopApi` that listen, by channel. Each returns what ends the listening. */
export const desktopApiEvents = {
  onDeeplinkConnectorBrowser: 'deeplink:connector-browser',
  onDevizOvevConnectorNavigate: 'devizovev-connector:navigate',
  onNotificationClicked: 'notification:clicked',
  onLocalIdentityStatusChanged: 'local-identity:status',
  onModelCatalogRefreshed: 'model-catalog:refreshed',
  ...chatWindowEventMembers,
} as const satisfies Record<string, keyof DesktopEvents>;

type Requests = typeof desktopApiRequests;
type Events = typeof desktopApiEvents;

export type DesktopApi = {
  readonly [Member in keyof Requests]: (
    ...args: Parameters<DesktopRequests[Requests[Member]]>
  ) => Promise<ReturnType<DesktopRequests[Requests[Member]]>>;
} & {
  readonly [Member in keyof Events]: (
    listener: (event: DesktopEvents[Events[Member]]) => void,
  ) => Dispose;
};
