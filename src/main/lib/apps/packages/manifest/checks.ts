import path from 'node:path';
import { AppStructureError, isDisplayText } from '#shared/apps/structure.ts';
import { isPlainRecord } from '#shared/json.ts';
import { AppPackageError } from '../errors.ts';

/** Reports a fault of the manifest, with the key path of the field. */
export function manifestError(message: string, field: string, cause?: unknown): AppPackageError {
  return new AppPackageError('APP_PACKAGE_MANIFEST_INVALID', 'inspect', message, {
    details: { field },
    ...(cause !== undefined && { cause }),
  });
}

/** Runs a check of the structure. Its failure becomes a fault of the manifest. */
export function checkStructure<Result>(field: string, check: () => Result): Result {
  try {
    return check();
  } catch (error) {
    if (!(error instanceof AppStructureError)) throw error;
    throw manifestError(error.message, field, error);
  }
}

export function requireManifestRecord(value: unknown, field: string): Record<string, unknown> {
  if (!isPlainRecord(value)) throw manifestError(`${field} 必须是对象。`, field);
  return value;
}

/** Returns the value as a record. Throws if it has any other key than the given ones. */
export function requireManifestRecordOf(
  value: unknown,
  keys: readonly string[],
  field: string,
): Record<string, unknown> {
  const record = requireManifestRecord(value, field);
  const unknownKey = Object.keys(record).find((key) => !keys.includes(key));
  if (unknownKey === undefined) return record;
  throw manifestError(`${field} 包含不支持的字段：${unknownKey}。`, `${field}.${unknownKey}`);
}

export function requireManifestText(value: unknown, maxLength: number, field: string): string {
  if (isDisplayText(value, maxLength)) return value;
  throw manifestError(`${field} 必须是 1 至 ${maxLength} 个字符的文本。`, field);
}

/** Returns a path of the package in its normal form. Throws if it is absolute or leads out of the package. */
export function normalizeManifestRelativePath(
  value: unknown,
  field: string,
  { allowDot = false }: { allowDot?: boolean } = {},
): string {
  if (typeof value !== 'string' || !value || /[\0\\]|^\/|^[A-Za-z]:/.test(value)) {
    throw manifestError('Manifest 包含不安全的相对路径。', field);
  }
  const normal = path.posix.normalize(value);
  const escapes = normal === '..' || normal.startsWith('../') || normal.endsWith('/');
  if (escapes || (normal === '.' && !allowDot)) {
    throw manifestError('Manifest 包含越过包根的路径。', field);
  }
  return normal;
}

/** Returns the path of a file that the manifest declares. Throws if the package does not hold it. */
export function requirePackageFile(
  value: unknown,
  field: string,
  packageFiles: ReadonlySet<string>,
): string {
  const packagePath = normalizeManifestRelativePath(value, field);
  if (packageFiles.has(packagePath)) return packagePath;
  throw missingArtifact('Manifest 声明的文件不存在。', field, packagePath);
}

export function missingArtifact(
  message: string,
  field: string,
  packagePath: string,
): AppPackageError {
  const code = 'APP_PACKAGE_DECLARED_ARTIFACT_MISSING';
  return new AppPackageError(code, 'inspect', message, { details: { field, packagePath } });
}
