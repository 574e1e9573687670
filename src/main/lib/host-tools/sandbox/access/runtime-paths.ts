import { existsSync, realpathSync, statSync } from 'node:fs';
import path from 'node:path';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { toolOutputDirectory } from '#platform/agent-sdk/session/output-store.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import type { ExecutionFilesystemPolicy } from '../../shell/sandbox-policy.ts';
import { type AccessRequest, isReading, requestedPath } from './access-request.ts';

const sessionIdPattern = /^[A-Za-z0-9-]+$/;

/** Returns whether the execution's own policy already covers the request. */
export function isVzxRuntimeAccessPreauthorized(
  request: AccessRequest,
  policy: ExecutionFilesystemPolicy,
): boolean {
  const { operation, targetPath } = request;
  const file = requestedPath(request);
  if (!file) return false;
  if (isReading(operation) && !policy.strictReadControl) return true;
  const files = operation === 'rename' && targetPath ? [file, targetPath] : [file];
  const below = (roots: string[]) => (target: string) =>
    roots.some((root) => isPathInside(root, target));
  if (operation === 'delete' || files.some(below(policy.deniedPaths))) return false;
  if (files.every(below(policy.readwritePaths))) return true;
  return isReading(operation) && below(policy.readonlyPaths)(file);
}

/** Returns the real path of a file that need not exist, or null for device and network paths. */
export function canonicalizeRuntimePath(reported: string, cwd: string): string | null {
  const file = reported
    .trim()
    .replace(/^\\[\\?]\?\\UNC\\/i, '\\\\')
    .replace(/^\\[\\?]\?\\/, '');
  if (file === '' || file.startsWith('\\Device\\') || file.startsWith('\\\\')) return null;
  const absolute = path.normalize(path.isAbsolute(file) ? file : path.join(cwd, file));
  if (!path.isAbsolute(absolute)) return null;
  const missing: string[] = [];
  for (let current = absolute; ; current = path.dirname(current)) {
    if (existsSync(current)) return path.join(realpathSync.native(current), ...missing);
    if (current === path.dirname(current)) return null;
    missing.unshift(path.basename(current));
  }
}

/** Returns the real directory in which an engine session stores long tool results, if it exists. */
export function resolveVzxSdkSessionTempDirectory(
  { sdkSessionId, cwd }: { sdkSessionId: string; cwd: string },
  base = getDevizovevPath('tmp'),
): string | undefined {
  if (!sessionIdPattern.test(sdkSessionId)) return undefined;
  const candidate = toolOutputDirectory(base, cwd, sdkSessionId);
  try {
    if (!isPathInside(base, candidate) || !statSync(candidate).isDirectory()) return undefined;
    const directory = realpathSync.native(candidate);
    return isPathInside(realpathSync.native(base), directory) ? directory : undefined;
  } catch {
    // The session has not stored anything yet.
    return undefined;
  }
}
