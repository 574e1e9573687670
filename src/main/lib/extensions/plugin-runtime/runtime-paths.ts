import { lstat, realpath, rm } from 'node:fs/promises';
import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { CodedError, errorCode } from '#shared/errors.ts';

/** Reports a path that leaves the plugin or skill folder that it came from. */
export class PluginRuntimePathError extends CodedError {
  constructor(message?: string) {
    super('PLUGIN_RUNTIME_PATH_INVALID', { message });
  }
}

/**
 * Returns the path of a file in a folder that the user has chosen to trust. A link inside that folder may lead out
 * of it. Throws `PluginRuntimePathError` for a path outside.
 */
export async function resolveTrustedPluginRuntimePath(
  sourceRoot: string,
  candidate: string,
): Promise<string> {
  const lexical = path.resolve(candidate);
  const [realRoot, realCandidate] = await Promise.all([realpath(sourceRoot), realpath(lexical)]);
  if (isPathInside(realRoot, realCandidate)) return realCandidate;
  if (isPathInside(path.resolve(sourceRoot), lexical)) return lexical;
  throw new PluginRuntimePathError(`Runtime path escapes its source root: ${candidate}`);
}

/** Returns the file's real path. Throws `PluginRuntimePathError` if that lies outside the root's real path. */
export async function resolvePluginRuntimeContainedPath(
  root: string,
  candidate: string,
): Promise<string> {
  const [realRoot, realCandidate] = await Promise.all([
    realpath(root),
    realpath(path.resolve(root, candidate)),
  ]);
  if (isPathInside(realRoot, realCandidate)) return realCandidate;
  throw new PluginRuntimePathError(`Runtime path escapes its source root: ${candidate}`);
}

/** Deletes the file of MCP servers that a manifest's `mcpServers` names. An object value names no file. */
export async function removePluginRuntimeDeclaredMcpFile(
  sourceRoot: string,
  declared: unknown,
): Promise<void> {
  if (typeof declared !== 'string') return;
  const root = path.resolve(sourceRoot);
  const file = path.resolve(root, declared);
  if (file === root || !isPathInside(root, file)) {
    throw new PluginRuntimePathError(
      `Runtime MCP declaration escapes its source root: ${declared}`,
    );
  }
  const found = await lstatIfExists(file);
  if (!found) return;
  if (!found.isFile()) {
    throw new PluginRuntimePathError(`Runtime MCP declaration is not a regular file: ${declared}`);
  }
  // A linked folder on the way would lead the deletion out of the copy.
  if (!isPathInside(await realpath(root), await realpath(file))) {
    throw new PluginRuntimePathError(
      `Runtime MCP declaration escapes its source root: ${declared}`,
    );
  }
  await rm(file, { force: true });
}

/** Returns the path with "/" separators. `label` says in the error what kind of path it is. */
export function normalizeRuntimePolicyPath(
  relativePath: string,
  label: string,
  caseInsensitive?: boolean,
  platform = process.platform,
): string {
  const isWindows = platform === 'win32';
  const normalized = path.posix.normalize(
    isWindows ? relativePath.replaceAll('\\', '/') : relativePath,
  );
  const isOutside =
    relativePath === '' ||
    normalized === '.' ||
    normalized === '..' ||
    normalized.startsWith('../') ||
    path.posix.isAbsolute(normalized) ||
    (isWindows && path.win32.isAbsolute(relativePath));
  if (isOutside) {
    throw new PluginRuntimePathError(`Runtime ${label} escapes its source root: ${relativePath}`);
  }
  return (caseInsensitive ?? isWindows) ? normalized.toLowerCase() : normalized;
}

export async function lstatIfExists(
  file: string,
): Promise<Awaited<ReturnType<typeof lstat>> | undefined> {
  try {
    return await lstat(file);
  } catch (error) {
    if (isMissingPathError(error)) return undefined;
    throw error;
  }
}

export function isMissingPathError(error: unknown): boolean {
  return ['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '');
}
