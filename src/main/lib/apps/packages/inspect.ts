import { listToolPageServers } from '#shared/apps/access.ts';
import { isGeneratedJsonValue } from '#shared/apps/descriptors/schema-descriptors.ts';
import type { AppManifest, NkappFormat } from '#shared/apps/manifest.ts';
import type { AppToolCatalog } from '#shared/apps/tool-catalog.ts';
import { isPlainRecord } from '#shared/json.ts';
import { assertPlainNames } from '#shared/package-names.ts';
import type { AppPackageLimits } from '../constants.ts';
import { AppPackageError } from './errors.ts';
import { checkStructure, manifestError } from './manifest/checks.ts';
import { classifyManifestFormat, normalizeManifest } from './manifest/manifest.ts';
import { normalizeToolCatalog } from './manifest/tool-catalog.ts';
import { type OriginVerification, resolveTrustLevel } from './signatures/origin-verification.ts';
import type { ArchiveEntryRecord } from './archive/entry-paths.ts';
import { collectEntries, readDeclarationFile } from './archive/read-archive.ts';
import type { ArchiveSnapshot } from './archive/snapshots.ts';

const manifestFile = 'manifest.json';

/** A file or directory of a package. */
export interface PackageEntry extends ArchiveEntryRecord {
  readonly archivePath: string;
  /** Relative to the root of the package. */
  readonly packagePath: string;
}

interface SnapshotManifest {
  readonly entries: readonly PackageEntry[];
  readonly packageFiles: ReadonlySet<string>;
  /** The folder of the archive that holds the package, if it is not the archive itself. */
  readonly packageRootPrefix?: string;
  /** The manifest as it stands in the package, with which releases are compared. */
  readonly rawManifest: Readonly<Record<string, unknown>>;
  readonly totalUncompressedBytes: number;
}

interface SnapshotIdentity {
  readonly archiveSha256?: string;
  readonly archiveSizeBytes?: number;
}

/** Which format a package has, even if this version of the product cannot install it. */
export type FormatProbe = SnapshotIdentity & { readonly packageRootPrefix?: string } & (
    | {
        readonly format: Exclude<NkappFormat, 'nkapp-unknown-version'>;
        readonly manifestVersion: number;
        readonly type: string;
      }
    | {
        readonly format: 'nkapp-unknown-version';
        readonly declaredManifestVersion: number | string | null;
        readonly declaredType: string | null;
      }
  );

export interface PackageInspection extends SnapshotIdentity {
  readonly format: NkappFormat;
  readonly fileCount: number;
  readonly totalUncompressedBytes: number;
  readonly packageRootPrefix?: string;
  readonly rawManifest: Readonly<Record<string, unknown>>;
  readonly manifest: AppManifest;
  /** The servers that the pages of the tools may reach. */
  readonly toolPageServers: readonly string[];
}

interface InspectionOptions {
  readonly requireInstallableFormat?: boolean;
  /** The verified origin of the package. Without one, it may only declare what is open to everybody. */
  readonly origin?: OriginVerification;
}

/**
 * Checks a package without unpacking it, and returns what it declares. Throws an `AppPackageError` for the first thing
 * that is wrong. Inspect only snapshots, so that what was checked is also what gets installed.
 */
export async function inspectSnapshot(
  snapshot: ArchiveSnapshot | string,
  limits: AppPackageLimits,
  { requireInstallableFormat = false, origin }: InspectionOptions = {},
): Promise<{ inspection: PackageInspection; entries: readonly PackageEntry[] }> {
  const path = typeof snapshot === 'string' ? snapshot : snapshot.path;
  const content = await readSnapshotManifest(path, limits);
  const { entries, packageFiles, packageRootPrefix, rawManifest, totalUncompressedBytes } = content;
  const { format } = createProbeResult(snapshot, packageRootPrefix, rawManifest);
  if (requireInstallableFormat) assertInstallableFormat(format);
  const trustLevel = resolveTrustLevel(rawManifest.id, origin);
  const normalized = normalizeManifest(rawManifest, format, { packageFiles, trustLevel });
  const toolCatalog = await readToolCatalog(path, limits, content, normalized.manifest);
  checkNames(normalized.manifest, toolCatalog);
  const inspection = {
    format,
    ...identifySnapshot(snapshot),
    fileCount: packageFiles.size,
    totalUncompressedBytes,
    ...(packageRootPrefix !== undefined && { packageRootPrefix }),
    rawManifest,
    ...normalized,
    toolPageServers: listToolPageServers(toolCatalog),
  };
  return { inspection, entries };
}

/** Installed applications keep the names that they have. */
function checkNames(
  { name, author, displayName }: AppManifest,
  toolCatalog: AppToolCatalog | undefined,
): void {
  const tools = toolCatalog?.tools ?? [];
  const localized = [displayName, ...tools.map((tool) => tool.displayName)];
  try {
    assertPlainNames([name, author, ...localized.flatMap((names) => [names?.en, names?.zh])]);
  } catch (error) {
    throw manifestError('名称不能包含不可见字符或引号。', 'name', error);
  }
}

function assertInstallableFormat(format: NkappFormat): void {
  if (format !== 'nkapp-unknown-version') return;
  throw manifestError('此版本的应用无法安装该 NKAPP 格式，请先更新。', 'manifestVersion');
}

export async function readSnapshotManifest(
  path: string,
  limits: AppPackageLimits,
): Promise<SnapshotManifest> {
  const { entries, packageRootPrefix } = resolvePackageEntries(await collectEntries(path, limits));
  const files = entries.filter(({ kind }) => kind === 'file');
  const manifest = files.find(({ packagePath }) => packagePath === manifestFile);
  if (!manifest) {
    const message = 'NKAPP 根目录缺少 manifest.json。';
    throw new AppPackageError('APP_PACKAGE_MANIFEST_MISSING', 'inspect', message);
  }
  const rawManifest = await readJson(path, limits, manifest);
  if (!isPlainRecord(rawManifest)) {
    throw manifestError('manifest.json 必须是 JSON 对象。', manifestFile);
  }
  return {
    entries,
    packageFiles: new Set(files.map(({ packagePath }) => packagePath)),
    ...(packageRootPrefix !== undefined && { packageRootPrefix }),
    rawManifest,
    totalUncompressedBytes: entries.reduce((sum, entry) => sum + entry.uncompressedSize, 0),
  };
}

/** Finds the root of the package: the archive itself, or the one folder that holds everything. */
function resolvePackageEntries(records: readonly ArchiveEntryRecord[]): {
  entries: readonly PackageEntry[];
  packageRootPrefix?: string;
} {
  const [folder = ''] = records[0]?.canonicalPath.split('/') ?? [];
  const isBelow = ({ canonicalPath, kind }: ArchiveEntryRecord): boolean =>
    canonicalPath.startsWith(`${folder}/`) || (canonicalPath === folder && kind === 'directory');
  const prefix = folder && records.every(isBelow) ? `${folder}/` : '';
  const entries = records
    .filter(({ canonicalPath }) => canonicalPath.length > prefix.length)
    .map((record) => ({
      ...record,
      archivePath: record.canonicalPath,
      packagePath: record.canonicalPath.slice(prefix.length),
    }));
  return { entries, ...(prefix && { packageRootPrefix: folder }) };
}

async function readJson(
  path: string,
  limits: AppPackageLimits,
  { archivePath, packagePath }: PackageEntry,
): Promise<unknown> {
  const bytes = await readDeclarationFile(path, limits, archivePath);
  const invalid = (cause?: unknown) =>
    manifestError(`${packagePath} 不是有效的 JSON。`, packagePath, cause);
  let value: unknown;
  try {
    value = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
  } catch (error) {
    throw invalid(error);
  }
  // Checks that follow the data's depth could otherwise exhaust the stack.
  if (!isGeneratedJsonValue(value)) throw invalid();
  return value;
}

export function createProbeResult(
  snapshot: ArchiveSnapshot | string,
  packageRootPrefix: string | undefined,
  rawManifest: Readonly<Record<string, unknown>>,
): FormatProbe {
  const format = classifyManifestFormat(rawManifest);
  const { manifestVersion, type } = rawManifest;
  const common = {
    ...identifySnapshot(snapshot),
    ...(packageRootPrefix !== undefined && { packageRootPrefix }),
  };
  if (format !== 'nkapp-unknown-version') {
    return { ...common, format, manifestVersion: Number(manifestVersion), type: String(type) };
  }
  const isVersion = typeof manifestVersion === 'number' || typeof manifestVersion === 'string';
  return {
    ...common,
    format,
    declaredManifestVersion: isVersion ? manifestVersion : null,
    declaredType: typeof type === 'string' ? type : null,
  };
}

function identifySnapshot(snapshot: ArchiveSnapshot | string): SnapshotIdentity {
  if (typeof snapshot === 'string') return {};
  return { archiveSha256: snapshot.sha256, archiveSizeBytes: snapshot.sizeBytes };
}

/** Returns the Tool Catalog that the manifest names, after checking it. */
async function readToolCatalog(
  path: string,
  limits: AppPackageLimits,
  { entries }: SnapshotManifest,
  manifest: AppManifest,
): Promise<AppToolCatalog | undefined> {
  const { toolCatalog } = manifest.runtime;
  const entry = entries.find(({ packagePath }) => packagePath === toolCatalog);
  if (!entry) return undefined;
  const document = await readJson(path, limits, entry);
  return checkStructure('runtime.toolCatalog', () => normalizeToolCatalog(document, manifest));
}
