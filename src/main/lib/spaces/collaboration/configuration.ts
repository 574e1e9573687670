import * as z from 'zod';
import { loadDovriDotEnv } from '#main/lib/config/device-environment/device-environment.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { buildValues } from '#shared/build-values.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { GatewayDiscovery } from '#shared/profile/deployments.ts';
import { isPublicHttpsUrl } from '#shared/profile/urls.ts';
import type { SpaceDevSession } from '../api/dev-session.ts';

type SyncDiscovery = Omit<GatewayDiscovery, 'keyId'> & { keyId?: number };

export interface CollaborationConfiguration {
  enabled: boolean;
  appKey: string;
  /** Separates what the deployments and developers of one computer store. */
  gatewayNamespace: string;
  /** Null if the deployment has no device gateway, so that nobody tells this computer of changes. */
  syncDiscovery: SyncDiscovery | null;
  /** How long a message is sent again by itself. */
  operationRetryWindowMs: number;
}

const defaultRetryWindowMs = 10 * 60_000;
const contractVersion = 1;

const httpsEndpoint = z.string().refine(isPublicHttpsUrl);

const discoverySchema = z.object({
  url: httpsEndpoint,
  publicKeyB64: z.string().refine(isCanonicalKey),
  keyId: z
    .int()
    .min(1)
    .max(2 ** 31 - 1)
    .optional(),
});

/** Throws "CONFIGURATION" unless the record names a gateway that can be trusted. */
export function validateCollaborationSyncDiscovery(value: unknown): SyncDiscovery {
  const { data } = discoverySchema.safeParse(value);
  if (!data) throw new CodedError('CONFIGURATION');
  return data;
}

function isCanonicalKey(text: string): boolean {
  const unpadded = text.replace(/=$/, '');
  if (!/^[A-Za-z\d+/]{43}$/.test(unpadded)) return false;
  return Buffer.from(text, 'base64').toString('base64') === `${unpadded}=`;
}

/** Throws "CONFIGURATION" unless the sync package offers the functions that this version of the application calls. */
export function requireSyncContract(syncPackage: unknown): void {
  const names = [
    'getNodeSyncContractVersion',
    'getNodeChannelSyncContractVersion',
    'getNodeReliabilityContractVersion',
  ];
  const versions = isRecord(syncPackage) ? names.map((name) => call(syncPackage[name])) : [];
  if (versions.length === 0 || versions.some((version) => version !== contractVersion))
    throw new CodedError('CONFIGURATION');
}

function call(read: unknown): unknown {
  try {
    return typeof read === 'function' ? read() : undefined;
  } catch {
    return undefined;
  }
}

/** Lets a developer switch the spaces on or off for one run of the application. */
export const collaborationDebugSettings = {
  getStartupOverride(
    environment = loadDovriDotEnv(),
    { isPackaged } = buildValues,
  ): { enabled: boolean } | undefined {
    const value = isPackaged ? undefined : environment.NUVIKWORK_COLLABORATION?.trim();
    return value ? { enabled: value !== 'off' } : undefined;
  },
  getStatus: (): { enabled: boolean } => ({
    enabled: AppProfile.policy.collaborationSpace.imSdkConfiguration().enabled,
  }),
};

export function isCollaborationSpaceEnabled(): boolean {
  const settings = collaborationDebugSettings;
  return (settings.getStartupOverride() ?? settings.getStatus()).enabled;
}

export function readCollaborationConfiguration(
  syncDiscovery: GatewayDiscovery | null,
): CollaborationConfiguration {
  const policy: Partial<CollaborationConfiguration> &
    Pick<CollaborationConfiguration, 'appKey' | 'gatewayNamespace'> =
    AppProfile.policy.collaborationSpace.imSdkConfiguration();
  const { appKey, gatewayNamespace, operationRetryWindowMs = defaultRetryWindowMs } = policy;
  const enabled = isCollaborationSpaceEnabled();
  return { enabled, appKey, gatewayNamespace, syncDiscovery, operationRetryWindowMs };
}

/** Returns the configuration that holds while a development session replaces the account, if there is one. */
export function readEffectiveCollaborationConfiguration(
  configuration: CollaborationConfiguration,
  devSession: SpaceDevSession | undefined,
): CollaborationConfiguration {
  const { enabled, gatewayNamespace, syncDiscovery } = configuration;
  if (!enabled || !devSession) return configuration;
  const { base } = devSession;
  return {
    ...configuration,
    gatewayNamespace: `local-${sha256Hex(`${gatewayNamespace}\0${base}`)}`,
    syncDiscovery: syncDiscovery && { ...syncDiscovery, url: `${base}/discovery/v1/lookup` },
  };
}
