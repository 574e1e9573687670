import { nonProductionOrigins, serviceOrigins } from '../origins.ts';
import { isPlainAddress } from '../urls.ts';
import { nkappPublicKeys } from './public-keys.ts';

/** A packaged copy of the key set at `sourceUrl`, so that packages can be verified offline. */
export interface NkappSigningKeys {
  readonly sourceUrl: string;
  readonly jwks: { readonly keys: readonly (JsonWebKey & { kid: string; status: string })[] };
}

/** Where each deployment's web origin lists the keys that sign applications. */
export const OPEN_PLATFORM_NKAPP_JWKS_PATH = '/open-platform/v1/nkapp/jwks.json';

export const NKAPP_CN_BUNDLED_SIGNING_KEYS: readonly NkappSigningKeys[] = [
  keySet(nonProductionOrigins.test.web, nkappPublicKeys.test),
  keySet(nonProductionOrigins.staging.web, nkappPublicKeys.production),
  keySet(serviceOrigins.account, nkappPublicKeys.production),
];

const hourMs = 3_600_000;

/** The defaults and limits of the application platform. */
export const NKAPP_RUNTIME_CONFIG = {
  defaultEnabled: false,
  defaultAccess: { visible: true, enabled: true },
  mutableHostIntegrationAppIds: [],
  globalModelHostIntegrationAppIds: [],
  autoUpdate: {
    enabled: false,
    startupDelayMs: 30_000,
    intervalMs: 6 * hourMs,
    maxCandidateAgeMs: 7 * 24 * hourMs,
  },
  rolloutKey: 'nkapp:enabled-v2',
  sidebar: {
    text: { officeAppsTitleZhCN: '应用', officeAppsTitleEn: 'Apps' },
    position: 'extensions',
  },
  processScopes: ['cell', 'installation', 'pool'],
  threadScopes: ['process-main', 'cell', 'installation'],
  realms: ['native', 'cell-context'],
  platforms: ['darwin', 'win32', 'openharmony', 'linux'],
  /** Applies when no composition assigns another recipe. */
  baselineRecipe: {
    id: 'cell-process',
    processScope: 'cell',
    threadScope: 'process-main',
    realm: 'native',
  },
  idlePool: { maxTimeoutMs: 2_147_483_647 },
} as const;

/** The built-in office component is the only application that integrates with the host. */
const officeAppId = 'com.nuvikwork.nkoffice';

export const DEFAULT_MUTABLE_HOST_INTEGRATION_APP_IDS = [officeAppId];
export const DEFAULT_GLOBAL_MODEL_HOST_INTEGRATION_APP_IDS = [officeAppId];
export const DEFAULT_STATE_VIEW_HOST_INTEGRATION_APP_IDS = [officeAppId];

/** Returns the canonical form of an HTTPS URL without credentials or fragment, else undefined. */
export function normalizeNkappSigningKeysUrl(value: unknown): string | undefined {
  if (typeof value !== 'string' || value !== value.trim() || value.includes('#')) return undefined;
  return isPlainAddress(value, { path: true, query: true }) ? new URL(value).href : undefined;
}

function keySet(origin: string, key: { kid: string; x: string; y: string }): NkappSigningKeys {
  return {
    sourceUrl: origin + OPEN_PLATFORM_NKAPP_JWKS_PATH,
    jwks: {
      keys: [{ ...key, kty: 'EC', crv: 'P-256', alg: 'ES256', use: 'sig', status: 'active' }],
    },
  };
}
