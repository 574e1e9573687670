import type { PagePreferenceUpdate } from './app-connectors/self-control.ts';
import { authWindowEventMembers, type AuthWindowEvents } from './auth-events.ts';
import type { IdentityCompletion } from './chat-session/completions.ts';
import { chatWindowEventMembers, type ChatWindowEvents } from './chat-session/window-events.ts';
import type { ManagedResourcesNotice } from './skills/enterprise-market.ts';
import type { ScreenCapture, ScreenCaptureFailure } from './screen-capture.ts';
import type { VmStatusEvent } from './vm-status.ts';
import type { OldAccountEvents } from './data-import/old-account.ts';
import type {
  SelectiveMigrationEvents,
  SelectiveMigrationRequests,
} from './data-import/selective-requests.ts';
import type { DeskLogEntry } from './desktop-api/desk-log-entry.ts';
import type { HarmonyShareEvents, HarmonyShareRequests } from './desktop-api/harmony-share.ts';
import type {
  LowerHalfSplitEvents,
  LowerHalfSplitMessages,
  LowerHalfSplitRequests,
} from './desktop-api/lower-half-split.ts';
import type { HostCommand, TaskNotification, TrayTarget } from './desktop-api/presence.ts';
import type {
  SystemEvents,
  SystemMessages,
  SystemRequests,
} from './desktop-api/system-requests.ts';
import type {
  WindowEvents,
  WindowMessages,
  WindowRequests,
} from './desktop-api/window-requests.ts';
import type { FeatureFlags } from './feature-flags.ts';
import type { CampaignBar } from './home/campaign-bar.ts';
import type {
  CreditsGrowthCard,
  CreditsGrowthCardRuntime,
  DailyCheckIn,
  InviteLink,
} from './promotion/credits-card.ts';
import type { LocalIdentityScope } from './identity.ts';
import {
  imChannelWindowEventMembers,
  type ImChannelWindowEvents,
} from './im-channels/window-events.ts';
import type { PendingOrganizationTarget } from './in-app-browser/pending-organization.ts';
import type { ApplicationLanguage } from './locale/languages.ts';
import { memoryWindowEventMembers, type MemoryWindowEvents } from './memory/memory-events.ts';
import type {
  ProfileOverridePayload,
  ProfileOverrideRequests,
} from './profile/override-payload.ts';
import type { AsrSdkDevEvents, AsrSdkDevRequests } from './voice/asr-sdk-dev.ts';
import type { NativeCaptureEvents, NativeCaptureRequests } from './voice/native-capture.ts';
import {
  voiceWindowEventMembers,
  type VoiceWindowEvents,
  type VoiceWindowMessages,
} from './voice/window-events.ts';
import type { UpdateEvents, UpdateRequests } from './updates/update-requests.ts';

/** A line that a page writes to the log. */
export interface PageLogEntry {
  level: 'debug' | 'info' | 'warn' | 'error';
  category: string;
  message: string;
  data?: unknown;
}

/** Says whether the identity was verified again, resumed after a pause, or is no longer valid. */
export type LocalIdentityChange = 'lease-renewed' | 'authorization-continuation' | 'invalidated';

/** Why a window closes: by itself, or together with the application. */
export type WindowCloseReason = 'window' | 'quit';

/** The view that the main window should show. */
export type NavigationTarget =
  | { settingsTab: string }
  | { mainView: 'embedded-app'; embeddedAppId: string }
  | { mainView: string; shareId?: string; enterpriseInstallToken?: string }
  /** Shows an installed application or, with a text in `use`, begins a task with it. */
  | { mainView: 'office-apps'; tab?: string; id?: string; use?: string }
  | { feedback: true; prefillContent?: string };

export interface NotificationClick {
  chatId?: string;
  subChatId?: string;
  requestId?: string;
  /** The task in the background that needs the user. */
  backgroundTaskId?: string;
  /** The settings page that says more. */
  settingsPage?: string;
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
export interface DesktopRequests
  extends
    AsrSdkDevRequests,
    HarmonyShareRequests,
    LowerHalfSplitRequests,
    NativeCaptureRequests,
    ProfileOverrideRequests,
    SelectiveMigrationRequests,
    SystemRequests,
    UpdateRequests,
    WindowRequests {
  /** Returns null until the service has answered. */
  'feature-announcement:get-disabled': () => boolean | null;
  'operation:campaign-bar:get-current': () => CampaignBar | null;
  'operation:credits-card:get': () => CreditsGrowthCard | null;
  'operation:credits-card:get-runtime': () => CreditsGrowthCardRuntime;
  'operation:credits-card:get-invite-link': () => InviteLink;
  /** Refused if the expected identity is no longer active. */
  'operation:credits-card:claim-check-in': (expected?: LocalIdentityScope) => {
    dailyCheckIn?: DailyCheckIn;
  };
  'shell:open-external': (url: string) => void;
  /** Refused unless exactly this member is waiting for their organisation. */
  'shell:open-external-with-pending-org': (
    url: string,
    expected: PendingOrganizationTarget,
  ) => void;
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
  'quickpick:hide': () => void;
  /** Brings the main window to the front, with the given conversation open in it. */
  'quickpick:open-main-with-task': (
    chatId: string | null,
    subChatId: string | null,
    ...context: unknown[]
  ) => void;
  'quickpick:set-content-height': (pixels: number) => void;
  /** Closes the calling window, as its frame's button does. */
  'workbench:close-window': () => void;
  /** Says whether the page had a tab to close. */
  'workbench:answer-close': (requestId: string, isClosed: boolean) => void;
  /** Reports the keys that close a tab, which the main process looks for in embedded web pages. */
  'workbench:set-close-hotkeys': (hotkeys: string[]) => void;
}

/** The one-way messages of pages, by channel: their arguments. */
export interface DesktopMessages
  extends LowerHalfSplitMessages, SystemMessages, VoiceWindowMessages, WindowMessages {
  'vadavor:log': [entry: DeskLogEntry];
  /** The page listens for "tray:open-chat" from now on. */
  'tray:navigation-ready': [scope: LocalIdentityScope];
  /** The tasks that wait for the user. */
  'tray:update-pending-chats': [chatIds: string[], scope: LocalIdentityScope];
  /** The most recently used tasks have changed. */
  'tray:refresh-menu': [scope: LocalIdentityScope];
  'tray:update-unseen-tasks': [tasks: unknown];
}

/** A connector that a link proposes. Nothing about it has been checked. */
export interface LinkedConnector {
  name: string;
  /** An entry of an `mcpServers` object. */
  entry: Record<string, unknown>;
}

/** The events that the main process sends to pages, by channel: their payloads. */
export interface DesktopEvents
  extends
    AsrSdkDevEvents,
    AuthWindowEvents,
    ChatWindowEvents,
    HarmonyShareEvents,
    ImChannelWindowEvents,
    LowerHalfSplitEvents,
    MemoryWindowEvents,
    NativeCaptureEvents,
    OldAccountEvents,
    SelectiveMigrationEvents,
    SystemEvents,
    VoiceWindowEvents,
    UpdateEvents,
    WindowEvents {
  'deeplink:connector-browser': { enable: boolean };
  'deeplink:mcp-add': LinkedConnector;
  'devizovev-connector:navigate': NavigationTarget;
  'devizovev-connector:update-preference': PagePreferenceUpdate;
  'application-language:changed': ApplicationLanguage;
  'keyboard:changed': { attached: boolean };
  'notification:clicked': NotificationClick;
  'tray:open-chat': TrayTarget;
  'host:command': HostCommand;
  'task-notification:show': TaskNotification & { identityScope: LocalIdentityScope };
  'local-identity:status': LocalIdentityChange;
  'model-catalog:refreshed': ModelCatalogRefreshed;
  /** Holds only the flags that changed. */
  'feature-flags:updated': Partial<FeatureFlags>;
  /** Says why windows close from now on. */
  'window-close-reason:changed': WindowCloseReason;
  'vm:status': VmStatusEvent;
  'vm:boot-output': string;
  'feature-announcement:updated': { disabled: boolean | null };
  'operation:campaign-bar:updated': CampaignBar | null;
  'plugin-market-source:updated': { mode: string; fallbackToLocalOnServerError: boolean };
  'profile-override:updated': ProfileOverridePayload;
  /** What members may do in their organisation's market has changed. */
  'market-capability-settings:changed': undefined;
  /** Says what the organisation has installed or updated. */
  'managed-resources:changed': ManagedResourcesNotice;
  /** The quick pick has appeared. */
  'quickpick:shown': undefined;
  /** Asks the page to close its active tab. */
  'workbench:close-requested': { requestId: string };
  'zuvadez:captured': ScreenCapture;
  'zuvadez:failed': ScreenCaptureFailure;
}

/** Maps the request members of `desktopApi` that belong to no page bridge group to their channels. */
export const desktopApiRequests = {
  writeLog: 'log:write',
  hasPhysicalKeyboard: 'keyboard:is-attached',
  getFeatureAnnouncementDisabled: 'feature-announcement:get-disabled',
  getCampaignBar: 'operation:campaign-bar:get-current',
  getCreditsGrowthCard: 'operation:credits-card:get',
  getCreditsGrowthCardRuntime: 'operation:credits-card:get-runtime',
  getCreditsGrowthCardInviteLink: 'operation:credits-card:get-invite-link',
  claimDailyCheckIn: 'operation:credits-card:claim-check-in',
  getProfileOverride: 'profile-override:get-current',
  switchAppMode: 'profile-override:switch-mode',
  updateModePreferences: 'profile-override:update-mode-preferences',
  refreshModeContext: 'profile-override:refresh-mode-context',
  isStartupAuthorizationSatisfied: 'startup-authorization:is-satisfied',
  invokeFloatingSurface: 'floating-surface:invoke',
  minimizeWindow: 'window:minimize',
  focusMainWindow: 'window:focus-main-window',
  openMainWindowWithChat: 'window:open-main-with-chat',
  captureScreenshot: 'window:capture-screenshot',
  extractKnowledgeBaseZipArchive: 'knowledge-base:extract-zip-archive',
  getOsPrefersDark: 'theme:get-os-prefers-dark',
  getThemeAppearance: 'theme-appearance:get',
  updateThemeAppearance: 'theme-appearance:update',
  peekIdentityCompletions: 'app:peek-identity-completions',
  ackIdentityCompletions: 'app:ack-identity-completions',
  closeWindow: 'workbench:close-window',
  answerWorkbenchClose: 'workbench:answer-close',
  setCloseHotkeys: 'workbench:set-close-hotkeys',
  enterLowerHalfSplit: 'lower-half-split:enter',
  updateLowerHalfSplitTarget: 'lower-half-split:update-target',
  exitLowerHalfSplit: 'lower-half-split:request-exit',
  getLowerHalfSplitState: 'lower-half-split:get-state',
  getLowerHalfSplitTarget: 'lower-half-split:get-target',
} as const satisfies Record<string, keyof DesktopRequests>;

/** Maps the event members of `desktopApi` that belong to no page bridge group to their channels. */
export const desktopApiEvents = {
  onApplicationLanguageChanged: 'application-language:changed',
  onPhysicalKeyboardChanged: 'keyboard:changed',
  onNotificationClicked: 'notification:clicked',
  onHostCommand: 'host:command',
  onTaskNotification: 'task-notification:show',
  onModelCatalogRefreshed: 'model-catalog:refreshed',
  onFeatureFlagsUpdated: 'feature-flags:updated',
  onWindowCloseReasonChanged: 'window-close-reason:changed',
  onVmStatus: 'vm:status',
  onVmBootOutput: 'vm:boot-output',
  onFeatureAnnouncementUpdated: 'feature-announcement:updated',
  onCampaignBarChanged: 'operation:campaign-bar:updated',
  onPluginMarketSourceUpdated: 'plugin-market-source:updated',
  onProfileOverrideUpdated: 'profile-override:updated',
  onMainWindowNavigate: 'main-window:navigate',
  onThemeAppearanceChanged: 'theme-appearance:changed',
  onMarketCapabilitySettingsChanged: 'market-capability-settings:changed',
  onManagedResourcesChanged: 'managed-resources:changed',
  onWorkbenchCloseRequested: 'workbench:close-requested',
  onZuvadezCaptured: 'zuvadez:captured',
  onZuvadezFailed: 'zuvadez:failed',
  onLowerHalfSplitTargetChanged: 'lower-half-split:target-changed',
  onLowerHalfSplitStateChanged: 'lower-half-split:state-changed',
  onCaptionWidthChanged: 'caption-buttons:width-changed',
  onOldAccountAuthCompleted: 'migration:old-account-auth-completed',
  ...authWindowEventMembers,
  ...chatWindowEventMembers,
  ...imChannelWindowEventMembers,
  ...memoryWindowEventMembers,
  ...voiceWindowEventMembers,
} as const satisfies Record<string, keyof DesktopEvents>;
