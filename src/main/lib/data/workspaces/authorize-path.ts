import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { isPathInside, withoutNested } from '#platform/system/path-inside.ts';
import { CodedError } from '#shared/errors.ts';

/** The files and directories in which programs keep keys and passwords. */
const sensitiveNames: ReadonlySet<string> = new Set([
  '.aws',
  '.azure',
  '.docker',
  '.env',
  '.git-credentials',
  '.gnupg',
  '.kube',
  '.netrc',
  '.ssh',
]);

type MemberPath =
  | { ok: true; path: string }
  | {
      ok: false;
      kind:
        | 'invalid-root'
        | 'empty'
        | 'nul-byte'
        | 'absolute'
        | 'windows-root'
        | 'colon'
        | 'root-itself'
        | 'escape'
        | 'sensitive';
    };

/**
 * Returns the real path of an existing file inside one of the roots. Use it instead of the given path. Throws
 * `FILE_ACCESS_DENIED` for any other file.
 */
export async function authorizeExistingPath(
  file: string,
  roots: readonly string[],
): Promise<string> {
  if (!path.isAbsolute(file)) throw accessDenied('Local file path must be absolute');
  const [target, realRoots] = await Promise.all([realpath(file), resolveRoots(roots)]);
  if (!realRoots.some((root) => isPathInside(root, target))) {
    throw accessDenied('Local file path is outside the current conversation workspace');
  }
  return target;
}

/** Returns the real paths of the folders that exist, except for those inside another one. */
export async function resolveRoots(roots: readonly string[]): Promise<string[]> {
  const found = await Promise.all(
    withoutNested(roots).map((root) => realpath(root).catch(() => undefined)),
  );
  return found.filter((root) => root !== undefined);
}

/**
 * Resolves a relative path inside a workspace. It does not follow links, so pass the result to
 * `authorizeExistingPath` before opening it.
 */
export function resolveWorkspaceMemberPath(root: string, member: string): MemberPath {
  if (!path.isAbsolute(root)) return { ok: false, kind: 'invalid-root' };
  if (member === '') return { ok: false, kind: 'empty' };
  if (member.includes('\0')) return { ok: false, kind: 'nul-byte' };
  if (path.isAbsolute(member)) return { ok: false, kind: 'absolute' };
  if (/^(?:[a-z]:|\\\\)/i.test(member)) return { ok: false, kind: 'windows-root' };
  if (member.includes(':')) return { ok: false, kind: 'colon' };
  const target = path.join(root, member);
  if (path.relative(root, target) === '') return { ok: false, kind: 'root-itself' };
  if (!isPathInside(root, target)) return { ok: false, kind: 'escape' };
  if (isSensitivePath(path.relative(root, target))) return { ok: false, kind: 'sensitive' };
  return { ok: true, path: target };
}

export function isSensitivePath(file: string): boolean {
  return file.split(path.sep).some((name) => sensitiveNames.has(name.toLowerCase()));
}

export function accessDenied(message: string): CodedError {
  const code = 'FILE_ACCESS_DENIED';
  return new CodedError(code, { message, details: { kind: 'file', reason: code } });
}
