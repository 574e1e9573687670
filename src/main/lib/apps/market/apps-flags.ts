import { exposeFeatureFlag, type FlagSource } from '#main/lib/remote-config/page-flags.ts';
import { appsFlag, appsInSidebarFlag } from '#shared/apps/flags.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { getNkappAdmission } from './platform-gate.ts';

/** Tells the windows whether and where to offer applications. */
export function exposeAppsFlags(): Dispose {
  const admission = getNkappAdmission();
  const isOffered = (): boolean => admission.read().userAppsEnabled;
  const isInSidebar = (): boolean =>
    isOffered() && AppProfile.sidebar.officeAppsPosition() === 'top-level';
  const follow = (get: () => boolean): FlagSource<boolean> => ({
    get,
    onChange: (listener) => {
      const disposals = [admission.subscribe(listener), AppProfile.onRuntimeChange(listener)];
      return () => disposeAll(disposals);
    },
  });
  const flags = [
    exposeFeatureFlag(appsFlag, follow(isOffered)),
    exposeFeatureFlag(appsInSidebarFlag, follow(isInSidebar)),
  ];
  return () => disposeAll(flags);
}
