import type { ArchiveEntry } from '#platform/reader-process/requests.ts';
import type { AppPackageLimits } from '../../constants.ts';
import { AppPackageError } from '../errors.ts';

/** A file or directory of an archive. */
export interface ArchiveEntryRecord {
  /** The path in Unicode NFC, without a slash at its end. */
  readonly canonicalPath: string;
  readonly kind: 'file' | 'directory';
  readonly uncompressedSize: number;
}

const maxSegmentLength = 255;
const typeMask = 0o170000;
const unixTypes = { regular: 0o100000, directory: 0o040000, link: 0o120000 } as const;

// Windows also reserves these names with an extension, and takes the superscript digits for digits.
const reservedDeviceName = /^(?:con|prn|aux|nul|conin\$|conout\$|(?:com|lpt)[\d¹²³])(?:\.|$)/i;
// eslint-disable-next-line no-control-regex
const forbiddenCharacters = /[<>:"|?*\\\u0000-\u001f\u007f]/;

export function validateArchiveEntry(
  entry: ArchiveEntry,
  limits: AppPackageLimits,
): ArchiveEntryRecord {
  const kind = getEntryKind(entry);
  if (entry.isUnsupported) {
    throw unsafeEntry('NKAPP 归档包含加密或不受支持的压缩条目。', entry.name);
  }
  const canonicalPath = canonicalizeEntryPath(entry.name, limits);
  return { canonicalPath, kind, uncompressedSize: entry.size };
}

function getEntryKind({ name: fileName, mode }: ArchiveEntry): ArchiveEntryRecord['kind'] {
  const unixType = mode & typeMask;
  const isDirectoryName = fileName.endsWith('/');
  const { regular, directory, link } = unixTypes;
  if (unixType === link) throw unsafeEntry('NKAPP 归档不能包含符号链接。', fileName);
  if (unixType !== 0 && unixType !== regular && unixType !== directory) {
    throw unsafeEntry('NKAPP 归档包含不受支持的特殊文件。', fileName);
  }
  if (unixType === regular && isDirectoryName) {
    throw unsafeEntry('NKAPP 归档的文件类型与路径不一致。', fileName);
  }
  if (unixType === directory && !isDirectoryName) {
    throw unsafeEntry('NKAPP 归档的目录类型与路径不一致。', fileName);
  }
  return isDirectoryName ? 'directory' : 'file';
}

/** Returns the form of an entry's name that means the same file on every operating system. */
export function canonicalizeEntryPath(name: string, limits: AppPackageLimits): string {
  if (!name || /[\0\\]|^\/|^[A-Za-z]:/.test(name)) {
    throw unsafeEntry('NKAPP 归档包含绝对路径或非标准路径。', name);
  }
  const relative = name.replace(/\/$/, '');
  if (!relative || relative.includes('//')) {
    throw unsafeEntry('NKAPP 归档包含空路径段。', name);
  }
  const canonicalPath = relative.normalize('NFC');
  if (canonicalPath.length > limits.maxPathLength) throw limitExceeded('maxPathLength', name);
  const segments = canonicalPath.split('/');
  if (segments.length > limits.maxPathDepth) throw limitExceeded('maxPathDepth', name);
  if (!segments.every(isPortableSegment)) {
    throw unsafeEntry('NKAPP 归档包含跨平台不安全的路径段。', name);
  }
  return canonicalPath;
}

function isPortableSegment(segment: string): boolean {
  return (
    segment !== '' &&
    segment.length <= maxSegmentLength &&
    Buffer.byteLength(segment) <= maxSegmentLength &&
    !forbiddenCharacters.test(segment) &&
    // This covers "." and "..", too.
    !/[.\s]$/.test(segment) &&
    !isReservedDeviceName(segment)
  );
}

function isReservedDeviceName(name: string): boolean {
  return reservedDeviceName.test(name);
}

/** Throws if two entries would get in each other's way on a file system that ignores case. */
export function assertNoArchivePathCollisions(records: readonly ArchiveEntryRecord[]): void {
  const known = new Map<string, { path: string; kind: string; isExplicit: boolean }>();
  const register = (path: string, kind: string, isExplicit: boolean): void => {
    const key = path.normalize('NFC').toLocaleLowerCase('en-US');
    const existing = known.get(key);
    if (!existing) {
      known.set(key, { path, kind, isExplicit });
      return;
    }
    if (existing.path !== path) throw unsafeEntry('NKAPP 归档包含仅大小写不同的冲突路径。', path);
    if (existing.kind !== kind) throw unsafeEntry('NKAPP 归档中的文件与目录路径冲突。', path);
    if (existing.isExplicit && isExplicit) throw unsafeEntry('NKAPP 归档包含重复条目。', path);
    existing.isExplicit ||= isExplicit;
  };
  for (const { canonicalPath, kind } of records) {
    for (let end = canonicalPath.indexOf('/'); end > 0; end = canonicalPath.indexOf('/', end + 1)) {
      register(canonicalPath.slice(0, end), 'directory', false);
    }
    register(canonicalPath, kind, true);
  }
}

function unsafeEntry(message: string, packagePath: string): AppPackageError {
  return new AppPackageError('APP_PACKAGE_UNSAFE_ENTRY', 'inspect', message, {
    details: { packagePath },
  });
}

const limitMessages: Readonly<Record<keyof AppPackageLimits, string>> = {
  maxEntries: 'NKAPP 归档条目数量超过上限。',
  maxPathLength: 'NKAPP 归档条目路径过长。',
  maxPathDepth: 'NKAPP 归档条目路径层级过深。',
  maxTotalUncompressedBytes: 'NKAPP 解压后总大小超过上限。',
  maxManifestBytes: 'NKAPP 清单文件超过大小上限。',
  maxArchiveBytes: 'NKAPP 归档超过大小上限。',
};

export function limitExceeded(
  limit: keyof AppPackageLimits,
  packagePath?: string,
): AppPackageError {
  return new AppPackageError(
    'APP_PACKAGE_ARCHIVE_LIMIT_EXCEEDED',
    'inspect',
    limitMessages[limit],
    { details: { limit, ...(packagePath !== undefined && { packagePath }) } },
  );
}
