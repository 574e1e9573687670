import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { isAppId } from '#shared/apps/structure.ts';
import { errorMessage } from '#shared/errors.ts';
import type { InstallationRecord } from './installation-record.ts';
import type { AppPackageStore, InstallationRegistry } from './package-store.ts';

export interface DamagedApp {
  readonly appId: string;
  /** Changes with the damaged record. */
  readonly revision: string;
  /** True if installing the application again repairs it. */
  readonly canRepair: boolean;
}

/** Returns the applications whose record cannot be read or whose files are gone. */
export async function findDamaged(
  store: AppPackageStore,
  { apps, rejectedApps }: InstallationRegistry,
): Promise<DamagedApp[]> {
  const missing = await findMissingPackages(store, apps);
  const damaged = [
    ...Array.from(rejectedApps, ([appId, { value }]) => ({ appId, record: value })),
    ...Array.from(missing.keys(), (appId) => ({ appId, record: apps.get(appId) as unknown })),
  ];
  return damaged.map(({ appId, record }) => ({
    appId,
    revision: canonicalJsonDigest(record),
    canRepair: isAppId(appId),
  }));
}

/** Describes everything that is wrong with the installations, each with its application. */
export async function listFaults(
  store: AppPackageStore,
  { apps, rejectedApps }: InstallationRegistry,
): Promise<{ appId: string; message: string }[]> {
  const rejected = Array.from(rejectedApps, ([appId, { message }]) => ({ appId, message }));
  const missing = Array.from(await findMissingPackages(store, apps), ([appId, message]) => ({
    appId,
    message,
  }));
  return [...rejected, ...missing];
}

/** Returns what is wrong with the files of installations, by application. */
export async function findMissingPackages(
  store: AppPackageStore,
  apps: ReadonlyMap<string, InstallationRecord>,
): Promise<Map<string, string>> {
  const faults = new Map<string, string>();
  for (const [appId, record] of apps) {
    await store.assertPackageRoot(record).catch((error: unknown) => {
      faults.set(appId, errorMessage(error));
    });
  }
  return faults;
}
