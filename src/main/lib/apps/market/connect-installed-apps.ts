import path from 'node:path';
import { askInDialog } from '#main/lib/desktop/ask-in-dialog.ts';
import { getLanguage, t } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { PackageInspection } from '../packages/inspect.ts';
import {
  NkappPackageManagementService,
  type PackageLifecycle,
  type PackageStore,
} from '../packages/management/package-management.ts';
import { describeAppAccess } from '#shared/apps/access.ts';
import { nameOfApp } from '#shared/apps/app-name.ts';
import { describeReplaced, type ReplacedApp } from '#shared/apps/describe-replaced.ts';
import {
  type AppPackageManagementBinding,
  toAppPackageManagement,
} from '../host/package-management.ts';
import { verifyPackageOrigin } from '../packages/signatures/device-origin.ts';
import { nameInstalledApp } from '../views/app-catalogs.ts';
import { connectAppsHost } from './apps-platform.ts';
import type { AppsHost } from './identity-apps.ts';
import { getNkappAdmission } from './platform-gate.ts';
import { AppsError } from './public-error.ts';
import { findReplaced } from './selected-package.ts';

interface InstalledApps extends Pick<
  AppsHost,
  'assertRuntimeCompatibility' | 'isHostIntegrationApp' | 'debug'
> {
  readonly lifecycle: PackageLifecycle;
  readonly packageStore: PackageStore;
  /** Lets applications manage others. */
  readonly management: AppPackageManagementBinding;
  /** The directory that holds everything about the identity's applications. */
  readonly root: string;
  readonly protectedAppIds?: ReadonlySet<string>;
}

/** Lets the windows of the active identity see and change its installed applications. */
export function connectInstalledApps({
  lifecycle,
  packageStore,
  management,
  root,
  protectedAppIds,
  ...host
}: InstalledApps): Dispose {
  const nameOf = (appId: string): string => {
    const app = lifecycle.managementSnapshot.items.find((item) => item.appId === appId);
    return app ? nameInstalledApp(appId, app) : appId;
  };
  const packages = new NkappPackageManagementService({
    stagingRoot: path.join(root, 'nkapps-staging'),
    lifecycle,
    packageStore,
    assertUserAccess: () => {
      if (!getNkappAdmission().read().userAppsEnabled) throw new AppsError('apps-disabled');
    },
    verifyOrigin: verifyPackageOrigin,
    async confirmOrigin(inspection, { origin }, { appId: callerId }) {
      if (callerId === undefined) return askAboutOrigin(inspection);
      const { manifest } = inspection;
      const { items } = lifecycle.managementSnapshot;
      const isInstalled = items.some(({ appId }) => appId === manifest.id);
      const findsData = !isInstalled && (await packages.hasData(manifest.id));
      const replaced = findReplaced(manifest, items, findsData);
      return askAboutInstallation(inspection, nameOf(callerId), origin === 'official', replaced);
    },
    confirmRemoval: async (appId, { appId: callerId = appId }) =>
      askAboutRemoval(nameOf(appId), nameOf(callerId)),
    log: createCategoryLogger('AppPackages'),
    ...(protectedAppIds && { protectedAppIds }),
  });
  const service = toAppPackageManagement(packages);
  management.bind(service);
  const disconnect = connectAppsHost({ ...host, lifecycle, packages });
  return () => {
    management.unbind(service);
    disconnect();
  };
}

function askAboutOrigin({ manifest }: PackageInspection): Promise<boolean> {
  const title = t('apps.install.title', { name: nameOfApp(manifest, getLanguage()) });
  return askInDialog({
    title,
    text: t('apps.install.unofficial'),
    action: t('apps.install.anyway'),
  });
}

/** Asks whether an application may install another one, and says what that may do. */
function askAboutInstallation(
  { manifest, rawManifest, toolPageServers }: PackageInspection,
  caller: string,
  isOfficial: boolean,
  replaced: ReplacedApp,
): Promise<boolean> {
  const access = describeAppAccess(rawManifest, toolPageServers).map((item) =>
    'names' in item
      ? t(`apps.access.${item.kind}`, { names: item.names.join(', ') })
      : t(`apps.access.${item.kind}`),
  );
  const detail = [
    t('apps.manage.install', { caller }),
    ...access.map((text) => `• ${text}`),
    describeReplaced(replaced, t),
    !isOfficial && t('apps.install.unofficial'),
  ].filter(Boolean);
  const action = t(isOfficial ? 'apps.manage.install.action' : 'apps.install.anyway');
  const title = t('apps.install.title', { name: nameOfApp(manifest, getLanguage()) });
  return askInDialog({ title, text: detail.join('\n'), action });
}

function askAboutRemoval(name: string, caller: string): Promise<boolean> {
  const title = t('apps.remove.title', { name });
  return askInDialog({
    title,
    text: t('apps.manage.remove', { caller }),
    action: t('apps.remove.action'),
  });
}
