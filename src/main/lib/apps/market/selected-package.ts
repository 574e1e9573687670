import { getLanguage } from '#main/lib/desktop/language.ts';
import { nameOfApp } from '#shared/apps/app-name.ts';
import type { ReplacedApp } from '#shared/apps/describe-replaced.ts';
import type { SelectedAppPackage } from '#shared/apps/installed-apps.ts';
import type { PackageInspection } from '../packages/inspect.ts';
import type { ManagementItem } from '../packages/lifecycle/catalogs.ts';
import type {
  NkappPackageManagementService,
  PackageCaller,
  StagedPackage,
} from '../packages/management/package-management.ts';
import { hasNamesake } from '../views/app-catalogs.ts';
import type { OperationResult } from './app-operations.ts';
import { AppsError } from './public-error.ts';

/** Says what a package is that the user has chosen, and what it would replace. */
export function describeSelected(
  staged: StagedPackage,
  items: readonly ManagementItem[],
  findsData: boolean,
): SelectedAppPackage {
  const { appId, version } = staged.package;
  const { inspection, originVerification } = staged;
  const installed = items.find((app) => app.appId === appId);
  return {
    token: staged.token,
    archiveSha256: staged.archiveSha256,
    appId,
    version,
    manifest: inspection.rawManifest,
    toolPageServers: inspection.toolPageServers,
    originVerification,
    ...findReplaced(inspection.manifest, items, findsData),
    ...(installed && {
      installedRevision: installed.revision,
      replacesOfficial:
        installed.originVerification?.origin === 'official' &&
        originVerification.origin !== 'official',
    }),
  };
}

/**
 * Returns for which other application users could take this one, or whose data it gets. `findsData` says that one which was
 * removed has left data for it.
 */
export function findReplaced(
  manifest: PackageInspection['manifest'],
  items: readonly ManagementItem[],
  findsData: boolean,
): ReplacedApp {
  const installed = items.find((app) => app.appId === manifest.id);
  return {
    ...(findsData && { findsData }),
    ...(hasNamesake(manifest.id, manifest, items) && { hasNamesake: true }),
    ...(installed && {
      installedVersion: installed.version,
      installedName: nameOfApp(installed, getLanguage()),
    }),
  };
}

/** Installs a chosen package if it still replaces what the user was told. */
export function installSelected(
  packages: NkappPackageManagementService,
  caller: PackageCaller,
  { token, appId }: Pick<SelectedAppPackage, 'token' | 'appId'>,
  replaced: ManagementItem | undefined,
): Promise<OperationResult> {
  return packages.installStaged(caller, {
    token,
    channel: 'local',
    conflictStrategy: 'replace',
    beforeCommit: ({ inspection, previous }) => {
      if (inspection.manifest.id !== appId) throw new AppsError('release-changed');
      if (previous?.operationId === replaced?.operationId) return;
      throw new AppsError('installation-changed');
    },
  });
}
