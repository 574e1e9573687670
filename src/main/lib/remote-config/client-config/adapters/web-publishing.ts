import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { ModuleRegistration, ModuleState } from '../adapter-registry.ts';
import { ENTERPRISE_SETTINGS_SOURCE_ID, WEB_PUBLISHING_MODULE_KEY } from '../module-keys.ts';
import { type ConfigValue, holdValue } from './held-value.ts';

export interface WebPublishingSettings {
  publishEnabled: boolean;
  /** The ids of the other capabilities, for diagnostics. */
  unknownIds: string[];
}

/** Reads whether the organisation lets its members publish pages. Throws if the settings do not say. */
export function normalizeEnterpriseWebPublishingSettings(settings: unknown): WebPublishingSettings {
  const capabilities = isRecord(settings) ? settings.capabilities : undefined;
  if (!Array.isArray(capabilities)) throw invalid('are missing capabilities');
  const entries = capabilities.filter(isRecord).filter(({ id }) => typeof id === 'string');
  const [publish, duplicate] = entries.filter(({ id }) => id === 'publish');
  if (!publish) throw invalid('are missing publish capability');
  if (typeof publish.enabled !== 'boolean') throw invalid('contain invalid publish enabled field');
  if (duplicate) throw invalid('contain duplicate publish capability');
  const unknownIds = entries.filter((entry) => entry !== publish).map(({ id }) => String(id));
  return { publishEnabled: publish.enabled, unknownIds };
}

function invalid(problem: string): Error {
  return new Error(`Enterprise web publishing settings ${problem}`);
}

type State = ModuleState<WebPublishingSettings | null> | undefined;

const state = holdValue<State>(undefined);

/** Holds the organisation's settings, with the phase of their lane. */
export const enterpriseWebPublishing: ConfigValue<State> = state;

export const enterpriseWebPublishingModule: ModuleRegistration<WebPublishingSettings | null> = {
  sourceId: ENTERPRISE_SETTINGS_SOURCE_ID,
  moduleKey: WEB_PUBLISHING_MODULE_KEY,
  syncMode: 'push-primary-with-pull-fallback',
  refreshPolicy: {
    requestTimeoutMs: 5000,
    minimumAttemptIntervalMs: 30_000,
    failureRetryDelaysMs: [5000, 30_000, 120_000],
  },
  cachePolicy: { persistence: 'module-table' },
  prepare(raw) {
    try {
      return {
        ok: true,
        value: raw === null ? null : normalizeEnterpriseWebPublishingSettings(raw),
      };
    } catch (error) {
      return { ok: false, reason: errorMessage(error) };
    }
  },
  serialize: (value) =>
    value && { capabilities: [{ id: 'publish', enabled: value.publishEnabled }] },
  onState: state.set,
};
