import { isDeepStrictEqual } from 'node:util';
import type { ManagementItem } from '../packages/lifecycle/catalogs.ts';
import type {
  NkappPackageManagementService,
  PackageCaller,
  StagedPackage,
} from '../packages/management/package-management.ts';
import type { InstallCandidate } from '../packages/store/install-package.ts';
import type { OperationResult } from './app-operations.ts';
import { AppsError } from './public-error.ts';

/** A downloaded release, as the user has agreed to it. */
export interface InstallRequest {
  readonly appId: string;
  readonly version: string;
  readonly archiveSha256: string;
  readonly archive: Uint8Array;
  readonly nkappRawMeta: Readonly<Record<string, unknown>>;
  readonly toolPageServers?: readonly string[];
  /** The installation that is replaced. */
  readonly previous?: Pick<ManagementItem, 'installationId' | 'archiveSha256' | 'operationId'>;
}

/** Installs a downloaded release if the package is what was offered. */
export async function installRelease(
  packages: NkappPackageManagementService,
  caller: PackageCaller,
  request: InstallRequest,
): Promise<OperationResult> {
  const { appId, archive, previous } = request;
  const file = { fileName: `${appId}.nkapp`, content: archive };
  const staged = await packages.stageContent(caller, file);
  try {
    assertSamePackage(staged, request);
    return await packages.installStaged(caller, {
      token: staged.token,
      channel: 'market',
      conflictStrategy: previous ? 'replace' : 'abort',
      beforeCommit: (candidate) => assertHostInstallExpectation(candidate, request),
    });
  } catch (error) {
    await packages.discardStaged(caller, staged.token).catch(() => {});
    throw error;
  }
}

function assertSamePackage(staged: StagedPackage, request: InstallRequest): void {
  const { appId, version } = staged.package;
  const isSame =
    appId === request.appId &&
    version === request.version &&
    staged.archiveSha256 === request.archiveSha256;
  if (!isSame) throw new AppsError('release-changed');
}

/** Throws unless the package is the offered release and replaces exactly the expected installation. */
function assertHostInstallExpectation(
  { inspection, previous: replaced }: InstallCandidate,
  { appId, version, archiveSha256, nkappRawMeta, toolPageServers = [], previous }: InstallRequest,
): void {
  const { manifest, rawManifest } = inspection;
  // The user has agreed to the servers that the marketplace has named.
  const isWithinConsent = inspection.toolPageServers.every((name) =>
    toolPageServers.includes(name),
  );
  const isOffered =
    manifest.id === appId &&
    manifest.version === version &&
    inspection.archiveSha256 === archiveSha256 &&
    isDeepStrictEqual(rawManifest, nkappRawMeta) &&
    isWithinConsent;
  if (!isOffered) throw new AppsError('release-changed');
  const isExpected =
    replaced?.installationId === previous?.installationId &&
    replaced?.archiveSha256 === previous?.archiveSha256 &&
    replaced?.operationId === previous?.operationId;
  if (!isExpected) throw new AppsError('installation-changed');
}
