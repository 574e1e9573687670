import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { getOpenPlatform } from '../open-platform/open-platform.ts';
import { type AppsHost, AppsService } from './apps-service.ts';
import { getAppMarkets } from './market-sources.ts';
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
