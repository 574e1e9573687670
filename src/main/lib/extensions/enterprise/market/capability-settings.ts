import { isRecord } from '#shared/json.ts';
import type {
  CapabilityEntry,
  CapabilityKind,
  CapabilitySettings,
} from '#shared/skills/enterprise-market.ts';

const openEntry: CapabilityEntry = {
  publicMarketVisible: true,
  personalUploadEnabled: true,
  teamSubmissionEnabled: true,
};

/** What members may do unless their organisation says otherwise. */
export const DEFAULT_CAPABILITY_SETTINGS: CapabilitySettings = {
  skill: openEntry,
  plugin: openEntry,
  connector: openEntry,
};

/** The premium edition's defaults. Members submit only where the organisation has enabled it. */
export const DEFAULT_CAPABILITY_ENTRIES: CapabilitySettings = {
  skill: { ...openEntry, teamSubmissionEnabled: false },
  plugin: { ...openEntry, teamSubmissionEnabled: false },
  connector: { ...openEntry, teamSubmissionEnabled: false },
};

const kinds: Readonly<Record<string, CapabilityKind>> = {
  skill: 'skill',
  plugin: 'plugin',
  expert_kit: 'plugin',
  connector: 'connector',
};

/** Reads the settings of the organisation's service. Missing fields have their defaults. */
export function normalizeCapabilitySettings(response: unknown): CapabilitySettings {
  const settings = isRecord(response) ? response.settings : undefined;
  return applyEntries(DEFAULT_CAPABILITY_SETTINGS, settings, (entry, fallback) => ({
    publicMarketVisible: readFlag(entry.public_market_visible, fallback.publicMarketVisible),
    personalUploadEnabled: readFlag(entry.personal_upload_enabled, fallback.personalUploadEnabled),
    teamSubmissionEnabled: readFlag(entry.team_submission_enabled, fallback.teamSubmissionEnabled),
  }));
}

/** Reads the settings of the premium edition, where a missing permission to submit means no. */
export function buildCapabilitySettingsFromResourceSettings(settings: unknown): CapabilitySettings {
  return applyEntries(DEFAULT_CAPABILITY_ENTRIES, settings, (entry, fallback) => ({
    publicMarketVisible: readFlag(entry.public_market_enabled, fallback.publicMarketVisible),
    personalUploadEnabled: readFlag(entry.personal_upload_enabled, fallback.personalUploadEnabled),
    teamSubmissionEnabled: entry.team_submission_enabled === true,
  }));
}

function applyEntries(
  defaults: CapabilitySettings,
  entries: unknown,
  read: (entry: Record<string, unknown>, fallback: CapabilityEntry) => CapabilityEntry,
): CapabilitySettings {
  const settings = { ...defaults };
  for (const entry of Array.isArray(entries) ? entries.filter(isRecord) : []) {
    const { resource_type: type } = entry;
    const kind = typeof type === 'string' && Object.hasOwn(kinds, type) ? kinds[type] : undefined;
    if (kind) settings[kind] = read(entry, defaults[kind]);
  }
  return settings;
}

function readFlag(value: unknown, fallback: boolean): boolean {
  return typeof value === 'boolean' ? value : fallback;
}
