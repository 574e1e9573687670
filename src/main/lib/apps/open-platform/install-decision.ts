import {
  type InstallDecision,
  type OpenPlatformApp,
  type OpenPlatformErrorCode,
  openPlatformErrorCodes,
} from '#shared/apps/open-platform.ts';
import { compareRuntimeVersions, isAppVersion } from '#shared/apps/versions.ts';
import { errorCode } from '#shared/errors.ts';
import { isPlainRecord, isRecord, parseJson } from '#shared/json.ts';
import { OPEN_PLATFORM_PROVIDER } from '../constants.ts';
import type { ManagementItem } from '../packages/lifecycle/catalogs.ts';
import { NkappRuntimeCompatibilityError } from '../packages/lifecycle/compatibility.ts';
import { classifyManifestFormat } from '../packages/manifest/manifest.ts';
import { OpenPlatformHttpError } from './http-client.ts';

/** Orders two versions of applications. Throws "invalid-version" if one of them is none. */
export function compareAppVersions(a: string, b: string): -1 | 0 | 1 {
  if (!isAppVersion(a) || !isAppVersion(b)) throw new OpenPlatformHttpError('invalid-version');
  return compareRuntimeVersions(a, b);
}

/** Returns the manifest that the platform gives for an application's package, if it has one. */
export function readOpenPlatformManifest({
  app,
  launch,
}: OpenPlatformApp): Record<string, unknown> | undefined {
  if (launch.mode !== 'package' || !launch.manifest) return undefined;
  const manifest = parseJson(launch.manifest);
  if (!isPlainRecord(manifest)) throw new OpenPlatformHttpError('invalid-metadata');
  if (classifyManifestFormat(manifest) === 'nkapp-unknown-version') {
    throw new OpenPlatformHttpError('manifest-unsupported');
  }
  const { id, version, runtime } = manifest;
  // The whole manifest is checked in the package itself.
  if (typeof id !== 'string' || !isAppVersion(version) || !isPlainRecord(runtime)) {
    throw new OpenPlatformHttpError('invalid-metadata');
  }
  if (id !== app.manifest_app_id) throw new OpenPlatformHttpError('identity_mismatch');
  if (version !== launch.package_version) throw new OpenPlatformHttpError('invalid-metadata');
  return manifest;
}

/** What is installed under the id of the application's package. */
type InstalledState = Pick<ManagementItem, 'version' | 'archiveSha256' | 'installationSource'>;

export interface PackageDecisionOptions {
  readonly origin: string;
  /** False for a part of the product, which only the product itself replaces. */
  readonly canReplace: boolean;
}

/** Decides from where the application comes and which version it has. */
export function decideOpenPlatformPackage(
  { app, launch }: OpenPlatformApp,
  installed: InstalledState | undefined,
  { origin, canReplace }: PackageDecisionOptions,
): InstallDecision {
  const block = (reason: OpenPlatformErrorCode) => ({ action: 'blocked', reason }) as const;
  if (launch.mode !== 'package' || !launch.manifest || !app.manifest_app_id) {
    return block('package_unavailable');
  }
  if (!installed) return { action: 'install' };
  if (!canReplace) return block('app_protected');
  const { installationSource: source, archiveSha256, version } = installed;
  const isOwn =
    source?.provider === OPEN_PLATFORM_PROVIDER &&
    source.appId === app.app_id &&
    source.origin === origin;
  if (!isOwn) return block('installation_source_conflict');
  if (archiveSha256 === launch.package_sha256)
    return { action: 'none', reason: 'already_installed' };
  const isNewer = compareAppVersions(launch.package_version, version) > 0;
  // The user decides whether to go back to an earlier version.
  return { action: isNewer ? 'update' : 'replace' };
}

/** Knows which packages run here. */
export interface CompatibilityHost {
  readonly assertRuntimeCompatibility?: (rawManifest: unknown) => void;
}

/** Decides what installing the application would do. `host` is undefined until applications can run. */
export function decideOpenPlatformInstallation(
  detail: OpenPlatformApp,
  installed: InstalledState | undefined,
  options: PackageDecisionOptions,
  host: CompatibilityHost | undefined,
): InstallDecision {
  const decision = decideOpenPlatformPackage(detail, installed, options);
  const { action } = decision;
  if (action === 'none' || action === 'blocked') return decision;
  const block = (reason: OpenPlatformErrorCode) =>
    ({ action: 'blocked', reason, availableAction: action }) as const;
  try {
    const manifest = readOpenPlatformManifest(detail);
    if (!host) return block('host_not_ready');
    host.assertRuntimeCompatibility?.(manifest);
    return decision;
  } catch (error) {
    const code = openPlatformInstallationError(error);
    const isExplained = code === 'identity_mismatch' || code.startsWith('RUNTIME_');
    if (isExplained) return block(code);
    throw error;
  }
}

/** Returns the code under which pages explain why an installation has failed. */
export function openPlatformInstallationError(error: unknown): OpenPlatformErrorCode {
  const seen = new Set<unknown>();
  for (let level = error; isRecord(level) && !seen.has(level); level = level.cause) {
    seen.add(level);
    if (level instanceof NkappRuntimeCompatibilityError) return level.compatibilityReason;
    const code = openPlatformErrorCodes.find((known) => known === errorCode(level));
    if (code) return code;
  }
  return 'installation_failed';
}
