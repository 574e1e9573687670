import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { getOpenPlatform } from '../open-platform/open-platform.ts';
import { AppsService } from './apps-service.ts';
import type { AppsHost } from './identity-apps.ts';
import { readLocalArchive } from '../packages/management/local-archives.ts';
import { ExternalBundleInstallWorkflow } from './external-bundle-install.ts';
import { getAppMarkets } from './market-sources.ts';
import { externalAppInstallService } from './opened-packages.ts';
import { getNkappAdmission } from './platform-gate.ts';

let host: AppsHost | undefined;
let service: AppsService | undefined;
const needed = new Emitter();

/** Fires when a window wants to see or change the applications. */
export const onAppsNeeded = needed.on;

export function getAppsService(): AppsService {
  if (!host) needed.emit();
  if (service) return service;
  const admission = getNkappAdmission();
  const created = new AppsService({
    readHost: () => host,
    readSources: () => getAppMarkets().getMarketSources(),
    admission,
    readIdentityKey: () => getChatIdentityScope()?.identityKey ?? null,
    revokeRemoved: (app) => getOpenPlatform().revokeRemoved(app),
    log: createCategoryLogger('Apps'),
  });
  service = created;
  admission.subscribe(created.handleHostChange);
  return created;
}

let bundleInstall: ExternalBundleInstallWorkflow | undefined;

/** Returns what asks about packages that were opened together. */
export function getExternalBundleInstall(): ExternalBundleInstallWorkflow {
  return (bundleInstall ??= new ExternalBundleInstallWorkflow({
    queue: externalAppInstallService,
    apps: getAppsService(),
    readHost: () => {
      const isReady = host?.lifecycle.managementSnapshot.status === 'ready';
      return isReady && getNkappAdmission().read().userAppsEnabled ? host : undefined;
    },
    readArchive: readLocalArchive,
  }));
}

/** Ends the installation of packages that were opened together, after the current one. */
export function endBundleInstall(): void {
  bundleInstall?.dispose();
  bundleInstall = undefined;
}

/** Makes the installed applications of the active identity known to its windows, until they are disposed. */
export function connectAppsHost(connected: AppsHost): Dispose {
  host = connected;
  const handleChange = (): void => service?.handleHostChange();
  const unsubscribe = connected.lifecycle.onManagementChanged(handleChange);
  handleChange();
  return () => {
    unsubscribe();
    if (host !== connected) return;
    host = undefined;
    handleChange();
  };
}
