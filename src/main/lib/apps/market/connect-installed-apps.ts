import path from 'node:path';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { PackageInspection } from '../packages/inspect.ts';
import {
  NkappPackageManagementService,
  type PackageLifecycle,
  type PackageStore,
} from '../packages/management/package-management.ts';
import { verifyPackageOrigin } from '../packages/signatures/device-origin.ts';
import { connectAppsHost } from './apps-platform.ts';
import type { AppsHost } from './apps-service.ts';
import { getNkappAdmission } from './platform-gate.ts';
import { AppsError } from './public-error.ts';

interface InstalledApps extends Pick<
  AppsHost,
  'assertRuntimeCompatibility' | 'isHostIntegrationApp'
> {
  readonly lifecycle: PackageLifecycle;
  readonly packageStore: PackageStore;
  /** The directory that holds everything about the identity's applications. */
  readonly root: string;
  readonly protectedAppIds?: ReadonlySet<string>;
}

/** Lets the windows of the active identity see and change its installed applications. */
export function connectInstalledApps({
  lifecycle,
  packageStore,
  root,
  protectedAppIds,
  ...host
}: InstalledApps): Dispose {
  const packages = new NkappPackageManagementService({
    stagingRoot: path.join(root, 'nkapps-staging'),
    lifecycle,
    packageStore,
    assertUserAccess: () => {
      if (!getNkappAdmission().read().userAppsEnabled) throw new AppsError('apps-disabled');
    },
    verifyOrigin: verifyPackageOrigin,
    confirmOrigin: askAboutOrigin,
    log: createCategoryLogger('AppPackages'),
    ...(protectedAppIds && { protectedAppIds }),
  });
  return connectAppsHost({ ...host, lifecycle, packages });
}

async function askAboutOrigin({ manifest: { name } }: PackageInspection): Promise<boolean> {
  const { dialogs, windows } = getShell();
  const answer = await dialogs.message(windows.focused() ?? null, {
    kind: 'question',
    text: t('apps.install.title', { name }),
    detail: t('apps.install.unofficial'),
    buttons: [t('apps.install.anyway'), t('common.cancel')],
  });
  return answer === 0;
}
