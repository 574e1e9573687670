import { exposeFeatureFlag } from '#main/lib/remote-config/page-flags.ts';
import { appsFlag } from '#shared/apps/flags.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { getNkappAdmission } from './platform-gate.ts';

/** Tells the windows whether to offer applications. */
export function exposeAppsFlag(): Dispose {
  const admission = getNkappAdmission();
  return exposeFeatureFlag(appsFlag, {
    get: () => admission.read().userAppsEnabled,
    onChange: admission.subscribe,
  });
}
