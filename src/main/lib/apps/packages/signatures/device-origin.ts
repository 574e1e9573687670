import { stat } from 'node:fs/promises';
import { getAuthBaseUrl } from '#main/auth/api/base-urls.ts';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { OPEN_PLATFORM_NKAPP_JWKS_PATH } from '#shared/profile/manifest/nkapp-runtime.ts';
import { readLocalArchiveSignature } from './archive-signature.ts';
import { DeviceSigningKeys } from './device-signing-keys.ts';
import type { OriginVerification } from './origin-verification.ts';

let current: { readonly url: string; readonly keys: DeviceSigningKeys } | undefined;

/** Returns the keys that sign packages in the current environment. */
export function getDeviceSigningKeys(): DeviceSigningKeys {
  const url = readDirectoryUrl();
  if (current?.url === url) return current.keys;
  const keys = new DeviceSigningKeys({
    cacheDirectory: getDevizovevPath('nkapps-state', 'signing-keys'),
    url,
    packaged: AppProfile.getBundledNkappSigningKeys(url)?.jwks ?? { keys: [] },
    fetch: (input, init) => getNetworkRuntime().getFetch()(input, init),
    now: Date.now,
    log: createCategoryLogger('AppSignatures'),
  });
  current = { url, keys };
  return keys;
}

function readDirectoryUrl(): string {
  const { url } = AppProfile.nkappSigningSource;
  if (AppProfile.nkappSigningSourceStrategy === 'fixed' && url) return url;
  return new URL(OPEN_PLATFORM_NKAPP_JWKS_PATH, getAuthBaseUrl()).href;
}

/** Finds out who has signed a package. */
export async function verifyPackageOrigin(
  archivePath: string,
  signal?: AbortSignal,
): Promise<OriginVerification> {
  const { size: sizeBytes } = await stat(archivePath);
  const snapshot = { path: archivePath, sizeBytes, ...(signal && { signal }) };
  const signature = await readLocalArchiveSignature(snapshot);
  return signature.verify(await getDeviceSigningKeys().getTrust());
}
