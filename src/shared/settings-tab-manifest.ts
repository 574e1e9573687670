import type { TextKey } from './locale/translate.ts';

interface SettingsTab {
  /** The name of the page in the settings. */
  title: TextKey;
  description: TextKey;
  /** Lets agents find the page under `connectorKey`. */
  exposed: boolean;
  connectorKey: string;
  kind: string;
  supportedActions: readonly ('query' | 'open' | 'update')[];
}

const readOnly = ['query', 'open'] as const;
const openOnly = ['open'] as const;

/** Describes the pages of the settings for agents. The ids are those of the `settingsPages`. */
const settingsTabManifest = {
  preferences: {
    title: 'devizovev-connector.settings.preferences.title',
    description: 'devizovev-connector.settings.preferences.desc',
    exposed: true,
    connectorKey: 'nuvikwork.settings.preferences',
    kind: 'settings',
    supportedActions: ['query', 'open', 'update'],
  },
  keyboard: {
    title: 'devizovev-connector.settings.keyboard.title',
    description: 'devizovev-connector.settings.keyboard.desc',
    exposed: true,
    connectorKey: 'nuvikwork.settings.keyboard',
    kind: 'settings',
    supportedActions: readOnly,
  },
  'voice-input': {
    title: 'devizovev-connector.settings.voice.title',
    description: 'devizovev-connector.settings.voice.desc',
    exposed: true,
    connectorKey: 'nuvikwork.settings.voice_input',
    kind: 'settings',
    supportedActions: ['query', 'open', 'update'],
  },
  profile: {
    title: 'devizovev-connector.settings.profile.title',
    description: 'devizovev-connector.settings.profile.desc',
    exposed: true,
    connectorKey: 'nuvikwork.settings.profile',
    kind: 'settings',
    supportedActions: readOnly,
  },
  permissions: {
    title: 'settings.permissions',
    description: 'devizovev-connector.settings.permissions.desc',
    exposed: true,
    connectorKey: 'nuvikwork.settings.permissions',
    kind: 'settings',
    supportedActions: ['query', 'open', 'update'],
  },
  experimental: {
    title: 'devizovev-connector.settings.experimental.title',
    description: 'devizovev-connector.settings.experimental.desc',
    exposed: true,
    connectorKey: 'nuvikwork.settings.experimental',
    kind: 'settings',
    supportedActions: readOnly,
  },
  models: {
    title: 'settings.models',
    description: 'devizovev-connector.settings.models.desc',
    exposed: true,
    connectorKey: 'nuvikwork.settings.models',
    kind: 'settings',
    supportedActions: openOnly,
  },
  network: {
    title: 'settings.network',
    description: 'devizovev-connector.settings.network.desc',
    exposed: true,
    connectorKey: 'nuvikwork.settings.network',
    kind: 'settings',
    supportedActions: openOnly,
  },
  memory: {
    title: 'memory.title',
    description: 'devizovev-connector.settings.memory.desc',
    exposed: true,
    connectorKey: 'nuvikwork.settings.memory',
    kind: 'settings',
    supportedActions: openOnly,
  },
  security: {
    title: 'securityCenter.title',
    description: 'devizovev-connector.settings.security.desc',
    exposed: true,
    connectorKey: 'nuvikwork.settings.security',
    kind: 'settings',
    supportedActions: openOnly,
  },
  'web-search': {
    title: 'webSearch.title',
    description: 'devizovev-connector.settings.webSearch.desc',
    exposed: true,
    connectorKey: 'nuvikwork.settings.web_search',
    kind: 'settings',
    supportedActions: openOnly,
  },
  about: {
    title: 'settings.about',
    description: 'devizovev-connector.settings.about.desc',
    exposed: true,
    connectorKey: 'nuvikwork.settings.about',
    kind: 'settings',
    supportedActions: openOnly,
  },
} as const satisfies Record<string, SettingsTab>;

export type SettingsTabId = keyof typeof settingsTabManifest;

/** The ids of all pages of the settings, for links. */
export const settingsPageIds: readonly string[] = [
  ...Object.keys(settingsTabManifest),
  'data-import',
  'developer',
  'im-channels',
  'phone',
  'quick-pick',
  'recordings',
  'screen-capture',
  'slides-templates',
  'usage',
  'usage-data',
];

export interface SettingsSectionInfo {
  id: string;
  key: string;
  title: TextKey;
  description: TextKey;
}

export function getManifestEntry(tabId: string): SettingsTab | undefined {
  return Object.hasOwn(settingsTabManifest, tabId)
    ? settingsTabManifest[tabId as SettingsTabId]
    : undefined;
}

/** Returns the settings pages that agents can read or open, in the order of the settings. */
export function getSettingsSections(): SettingsSectionInfo[] {
  return Object.entries(settingsTabManifest)
    .filter(([, { exposed }]) => exposed)
    .map(([id, { connectorKey: key, title, description }]) => ({ id, key, title, description }));
}
