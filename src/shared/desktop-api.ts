import { authWindowEventMembers, type AuthWindowEvents } from './auth-events.ts';
import type { IdentityCompletion } from './chat-session/completions.ts';
import { chatWindowEventMembers, type ChatWindowEvents } from './chat-session/window-events.ts';
import type { DeskLogEntry } from './desktop-api/desk-log-entry.ts';
import type { LocalIdentityScope } from './identity.ts';

/** A line that a page writes to the log. */
export interface PageLogEntry {
  level: 'debug' | 'info' | 'warn' | 'error';
  category: string;
  message: string;
  data?: unknown;
}

/** Says whether the identity was verified again, resumed after a pause, or is no longer valid. */
export type LocalIdentityChange = 'lease-renewed' | 'authorization-continuation' | 'invalidated';

/** The view that the main window should show. */
export type NavigationTarget =
  | { settingsTab: string }
  | { mainView: 'embedded-app'; embeddedAppId: string }
  | { mainView: string; shareId?: string; enterpriseInstallToken?: string }
  | { feedback: true };

export interface NotificationClick {
  chatId?: string;
  subChatId?: string;
  requestId?: string;
}

/** Announces a new model list, so that pages fetch it again. */
export interface ModelCatalogRefreshed {
  /** Milliseconds since the epoch. */
  timestamp: number;
  modelCount: number;
}

/** Names the conversation that a file belongs to, which authorizes files in that conversation's folders. */
export interface OpenPathOption {
  subChatId: string;
}

interface LocalFileStat {
  size: number;
  mtimeMs: number;
  isFile: boolean;
  isDirectory: boolean;
}

/** The requests of pages, by channel: their arguments and replies. */
export interface DesktopRequests {
  'shell:open-external': (url: string) => void;
  'shell:open-path': (path: string, option?: OpenPathOption) => void;
  'shell:reveal-in-file-manager': (path: string) => void;
  'file:read-local': (path: string) => Uint8Array;
  'file:stat-local': (path: string) => LocalFileStat;
  'deeplink:renderer-ready': () => void;
  'deeplink:renderer-not-ready': () => void;
  'startup-authorization:is-satisfied': () => boolean;
  'log:write': (entry: PageLogEntry) => void;
  'app:peek-identity-completions': (scope: LocalIdentityScope) => IdentityCompletion[];
  /** Returns the tasks whose turns completed since the last call. It is refused in identity mode. */
  'app:get-pending-completions': () => string[];
  'app:ack-identity-completions': (eventIds: string[], scope: LocalIdentityScope) => void;
}

/** The one-way messages of pages, by channel: their arguments. */
export interface DesktopMessages {
  'vadavor:log': [entry: DeskLogEntry];
}

/** The events that the main process sends to pages, by channel: their payloads. */
export interface DesktopEvents extends AuthWindowEvents, ChatWindowEvents {
  'deeplink:connector-browser': { enable: boolean };
  'devizovev-connector:navigate': NavigationTarget;
  'notification:clicked': NotificationClick;
  'local-identity:status': LocalIdentityChange;
  'model-catalog:refreshed': ModelCatalogRefreshed;
}

/** Maps the request members of `desktopApi` that belong to no page bridge group to their channels. */
export const desktopApiRequests = {
  writeLog: 'log:write',
  isStartupAuthorizationSatisfied: 'startup-authorization:is-satisfied',
  peekIdentityCompletions: 'app:peek-identity-completions',
  ackIdentityCompletions: 'app:ack-identity-completions',
} as const satisfies Record<string, keyof DesktopRequests>;

/** Maps the event members of `desktopApi` that belong to no page bridge group to their channels. */
export const desktopApiEvents = {
  onNotificationClicked: 'notification:clicked',
  onModelCatalogRefreshed: 'model-catalog:refreshed',
  ...authWindowEventMembers,
  ...chatWindowEventMembers,
} as const satisfies Record<string, keyof DesktopEvents>;
