import { authWindowEventMembers, type AuthWindowEvents } from './auth-events.ts';
import type { IdentityCompletion } from './chat-session/completions.ts';
import { chatWindowEventMembers, type ChatWindowEvents } from './chat-session/window-events.ts';
import type { ManagedResourcesNotice } from './skills/enterprise-market.ts';
import type { VmStatusEvent } from './vm-status.ts';
import type { DeskLogEntry } from './desktop-api/desk-log-entry.ts';
import type { FeatureFlags } from './feature-flags.ts';
import type { LocalIdentityScope } from './identity.ts';
import { memoryWindowEventMembers, type MemoryWindowEvents } from './memory/memory-events.ts';
import type {
  ProfileOverridePayload,
  ProfileOverrideRequests,
} from './profile/override-payload.ts';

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
export interface DesktopRequests extends ProfileOverrideRequests {
  /** Returns null until the service has answered. */
  'feature-announcement:get-disabled': () => boolean | null;
  'shell:open-external': (url: string) => void;
  'shell:open-path': (path: string, option?: OpenPathOption) => void;
  'shell:reveal-in-file-manager': (path: string) => void;
  'file:read-local': (path: string) => Uint8Array;
  'file:stat-local': (path: string) => LocalFileStat;
  'deeplink:renderer-ready': () => void;
  'deeplink:renderer-not-ready': () => void;
  'startup-authorization:is-satisfied': () => boolean;
  /** Returns false only on a tablet without a keyboard. Asking also starts the change events. */
  'keyboard:is-attached': () => boolean;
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
export interface DesktopEvents extends AuthWindowEvents, ChatWindowEvents, MemoryWindowEvents {
  'deeplink:connector-browser': { enable: boolean };
  'devizovev-connector:navigate': NavigationTarget;
  'keyboard:changed': { attached: boolean };
  'notification:clicked': NotificationClick;
  'local-identity:status': LocalIdentityChange;
  'model-catalog:refreshed': ModelCatalogRefreshed;
  /** Holds only the flags that changed. */
  'feature-flags:updated': Partial<FeatureFlags>;
  'vm:status': VmStatusEvent;
  'vm:boot-output': string;
  'feature-announcement:updated': { disabled: boolean | null };
  'plugin-market-source:updated': { mode: string; fallbackToLocalOnServerError: boolean };
  'profile-override:updated': ProfileOverridePayload;
  /** What members may do in their organisation's market has changed. */
  'market-capability-settings:changed': undefined;
  /** Says what the organisation has installed or updated. */
  'managed-resources:changed': ManagedResourcesNotice;
}

/** Maps the request members of `desktopApi` that belong to no page bridge group to their channels. */
export const desktopApiRequests = {
  writeLog: 'log:write',
  hasPhysicalKeyboard: 'keyboard:is-attached',
  getFeatureAnnouncementDisabled: 'feature-announcement:get-disabled',
  getProfileOverride: 'profile-override:get-current',
  switchAppMode: 'profile-override:switch-mode',
  updateModePreferences: 'profile-override:update-mode-preferences',
  refreshModeContext: 'profile-override:refresh-mode-context',
  isStartupAuthorizationSatisfied: 'startup-authorization:is-satisfied',
  peekIdentityCompletions: 'app:peek-identity-completions',
  ackIdentityCompletions: 'app:ack-identity-completions',
} as const satisfies Record<string, keyof DesktopRequests>;

/** Maps the event members of `desktopApi` that belong to no page bridge group to their channels. */
export const desktopApiEvents = {
  onPhysicalKeyboardChanged: 'keyboard:changed',
  onNotificationClicked: 'notification:clicked',
  onModelCatalogRefreshed: 'model-catalog:refreshed',
  onFeatureFlagsUpdated: 'feature-flags:updated',
  onVmStatus: 'vm:status',
  onVmBootOutput: 'vm:boot-output',
  onFeatureAnnouncementUpdated: 'feature-announcement:updated',
  onPluginMarketSourceUpdated: 'plugin-market-source:updated',
  onProfileOverrideUpdated: 'profile-override:updated',
  onMarketCapabilitySettingsChanged: 'market-capability-settings:changed',
  onManagedResourcesChanged: 'managed-resources:changed',
  ...authWindowEventMembers,
  ...chatWindowEventMembers,
  ...memoryWindowEventMembers,
} as const satisfies Record<string, keyof DesktopEvents>;
