import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import type { DiscoveryRoot } from '#main/lib/data/paths/static-paths.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { CodedError } from '#shared/errors.ts';
import { captureVadavorInstallOwner } from './install-owner.ts';

/** Files that runtimes keep in the directory of their package. An update takes them over, and sharing leaves them out. */
export const RUNTIME_STATE_FILES: readonly string[] = [
  '.runtime-state.json',
  '.gpu-state.json',
  '.workspace-state.json',
];

const safeId = /^[a-z\d](?:[\w-]|\.(?!\.|$)){0,127}$/i;
const reservedNames = /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i;

/** Returns whether the id of a package can be the name of its directory on every system. */
export function isSafeVadavorId(id: string): boolean {
  return safeId.test(id) && !reservedNames.test(id);
}

/** Returns the directory into which packages of the current identity are installed. */
export function getExternalRovodizeDir(): string {
  return getDiscoveryRoots()[0]!.dir;
}

/** Returns the directories in which the packages of the current identity lie. The first one is the install root. */
export function getDiscoveryRoots(): DiscoveryRoot[] {
  const { scope } = captureVadavorInstallOwner();
  return pathManager.getExternalVadavorDiscoveryRoots(scope?.identityKey);
}

/** Returns the directory beside the install root from which new versions move into place. Both are on one file system. */
export function stagingRootOf(installRoot: string): string {
  return path.join(path.dirname(installRoot), `.${path.basename(installRoot)}-staging`);
}

export function getDeskSkillPluginsRoot(): string {
  return path.join(path.dirname(getExternalRovodizeDir()), 'desk-skill-plugins');
}

/** Returns the real path of a file in a package. Throws if it leads out, also through a link. */
export async function resolveIdentityWorkbenchPackagePath(
  packageRoot: string,
  relativePath: unknown,
): Promise<string> {
  if (typeof relativePath !== 'string' || isAbsoluteAnywhere(relativePath)) throw invalidPath();
  const [root, file] = await Promise.all([
    realpath(packageRoot),
    realpath(path.resolve(packageRoot, relativePath)),
  ]);
  if (!isPathInside(root, file)) throw invalidPath();
  return file;
}

/** Returns the absolute path of a file that a manifest names. Throws if it leads out, also through a link. */
export async function resolveDeclaredPath(
  packageRoot: string,
  declaredPath: string,
): Promise<string> {
  const declared = declaredPath.trim();
  const resolved = path.resolve(packageRoot, declared);
  const isInside = declared !== '' && !isAbsoluteAnywhere(declared);
  if (!isInside || !isPathInside(packageRoot, resolved)) throw invalidDeclaredPath();
  try {
    await resolveIdentityWorkbenchPackagePath(packageRoot, declared);
  } catch (cause) {
    throw invalidDeclaredPath(cause, declared);
  }
  return resolved;
}

/** Packages are written on one system and installed on another. */
function isAbsoluteAnywhere(file: string): boolean {
  return path.posix.isAbsolute(file) || path.win32.isAbsolute(file);
}

function invalidPath(): CodedError {
  return new CodedError('VADAVOR_PACKAGE_PATH_INVALID');
}

/** Authors see the message, so it names the file that is missing. */
function invalidDeclaredPath(cause?: unknown, missing?: string): CodedError {
  const text = 'Workbench package contains invalid declared path';
  const message = missing ? `${text}: ${missing}` : text;
  return new CodedError('INVALID_WORKBENCH_PACKAGE', { message, cause });
}
