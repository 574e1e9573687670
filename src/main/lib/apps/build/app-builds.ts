import path from 'node:path';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { getSetting, onSettingChanged } from '#main/lib/data/settings/settings.ts';
import { vzxService } from '#main/lib/host-tools/shell/sandbox-service.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { HostIdentityLease } from '../identity/host-identity.ts';
import { AppBuildJobs, type AppBuilder, type AppBuildOwner } from './build-jobs.ts';
import { probeAppBuildSandbox } from './build-sandbox.ts';
import { appBuildsSetting } from './toolchain.ts';

interface InstalledEntry extends AppBuildOwner {
  readonly installationRevision: string;
  readonly enabled: boolean;
  readonly available: boolean;
}

interface InstalledCatalog {
  readonly read: () => { readonly status: string; readonly entries: readonly InstalledEntry[] };
  readonly subscribe: (listener: () => void) => Dispose;
}

export interface AppBuildServices {
  readonly jobsDirectory: string;
  readonly settings: { readonly onChanged: (listener: (key: string) => void) => Dispose };
  readonly onIdentityChanged: (listener: () => void) => Dispose;
  readonly installedCatalog: InstalledCatalog;
  readonly builder: AppBuilder;
}

const stores = new Map<string, AppBuildJobs>();

/** Returns the build jobs of an installation, which end with it, with the identity and when the toolchain changes. */
export function getAppBuildJobs(
  { appId, installationId }: AppBuildOwner,
  { jobsDirectory, settings, installedCatalog, builder, ...services }: AppBuildServices,
): AppBuildJobs {
  const key = JSON.stringify([jobsDirectory, appId, installationId]);
  const known = stores.get(key);
  if (known) return known;
  const jobs = new AppBuildJobs(jobsDirectory, { appId, installationId }, builder);
  const findEntry = (): InstalledEntry | undefined =>
    installedCatalog
      .read()
      .entries.find((entry) => entry.appId === appId && entry.installationId === installationId);
  const revision = findEntry()?.installationRevision;
  const end = (): void => {
    if (stores.get(key) !== jobs) return;
    stores.delete(key);
    disposeAll(watches);
    void jobs.dispose();
  };
  const watches = [
    settings.onChanged((changed) => {
      if (changed === appBuildsSetting.key) end();
    }),
    services.onIdentityChanged(end),
    installedCatalog.subscribe(() => {
      if (installedCatalog.read().status !== 'ready') return;
      const entry = findEntry();
      const isSame = entry?.installationRevision === revision && entry?.enabled && entry.available;
      if (!isSame) end();
    }),
  ];
  stores.set(key, jobs);
  return jobs;
}

/** Returns what builds need for the identity of the lease. */
export function createAppBuildServices(
  { scope }: HostIdentityLease,
  installedCatalog: InstalledCatalog,
): AppBuildServices {
  const { platform } = process;
  const inApplication = (file: string): string => path.join(applicationDirectory(), file);
  return {
    jobsDirectory: pathManager.getSdkResourceDir('app-build-jobs', scope?.identityKey),
    settings: { onChanged: onSettingChanged },
    onIdentityChanged: (listener) => onIdentityChanged(getAuthManagerV2(), listener),
    installedCatalog,
    builder: {
      platform,
      backend: vzxService.backend,
      probeSandbox: () =>
        probeAppBuildSandbox({
          platform,
          backend: vzxService.backend,
          run: runProgram,
          harmonyProgram: inApplication('resources/app-build-sandbox'),
        }),
      readToolchain: () => getSetting(appBuildsSetting).toolchain,
      ownToolchain: inApplication('resources/app-toolchain'),
      fetch: getNetworkRuntime().getFetch(),
      sdkDocument: inApplication('dist/uvt-runtime/nuvikwork.d.ts'),
    },
  };
}
