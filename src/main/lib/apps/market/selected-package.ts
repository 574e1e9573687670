import { getLanguage } from '#main/lib/desktop/language.ts';
import { type NamedApp, nameOfApp } from '#shared/apps/app-name.ts';
import type { SelectedAppPackage } from '#shared/apps/installed-apps.ts';
import type { ManagementItem } from '../packages/lifecycle/catalogs.ts';
import type {
  NkappPackageManagementService,
  PackageCaller,
  StagedPackage,
} from '../packages/management/package-management.ts';
import type { OperationResult } from './app-operations.ts';
import { AppsError } from './public-error.ts';

/**
 * Says what a package is that the user has chosen, and what it would replace. `findsData` says that an application which was
 * removed has left data for it.
 */
export function describeSelected(
  staged: StagedPackage,
  items: readonly ManagementItem[],
  findsData: boolean,
): SelectedAppPackage {
  const { appId, version } = staged.package;
  const { inspection, originVerification } = staged;
  const installed = items.find((app) => app.appId === appId);
  const name = readableName(inspection.manifest);
  const hasNamesake = items.some((app) => app.appId !== appId && readableName(app) === name);
  return {
    token: staged.token,
    archiveSha256: staged.archiveSha256,
    appId,
    version,
    manifest: inspection.rawManifest,
    toolPageServers: inspection.toolPageServers,
    originVerification,
    ...(findsData && { findsData }),
    ...(hasNamesake && { hasNamesake }),
    ...(installed && {
      installedVersion: installed.version,
      installedName: nameOfApp(installed, getLanguage()),
      installedRevision: installed.revision,
      replacesOfficial:
        installed.originVerification?.origin === 'official' &&
        originVerification.origin !== 'official',
    }),
  };
}

/** Returns what users take for the same name. */
function readableName(app: NamedApp): string {
  return nameOfApp(app, getLanguage())
    .normalize('NFKC')
    .toLowerCase()
    .replaceAll(/\s+/g, ' ')
    .trim();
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
