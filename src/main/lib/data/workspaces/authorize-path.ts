import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { CodedError } from '#shared/errors.ts';

/** What programs keep keys and passwords in. */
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
 * The real path of something that exists inside one of the roots, wherever links on the way to it lead. Use
 * it in place of the given one. Fails with "FILE_ACCESS_DENIED" for anything else.
 */
export async function authorizeExistingPath(
  file: string,
  roots: readonly string[],
): Promise<string> {
  if (!path.isAbsolute(file)) throw accessDenied('Local file path must be absolute');
  const [target, realRoots] = await Promise.all([
    realpath(file),
    // One that is gone holds nothing.
    Promise.all(roots.map((root) => realpath(root).catch(() => undefined))),
  ]);
  if (!realRoots.some((root) => root !== undefined && isPathInside(root, target))) {
    throw accessDenied('Local file path is outside the current conversation workspace');
  }
  return target;
}

/**
 * Where a path from a text of the conversation leads inside its workspace. It looks at the words only: pass
 * the result to `authorizeExistingPath` before anything is opened.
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

export function accessDenied(reason: string): CodedError {
  return new CodedError('FILE_ACCESS_DENIED', { details: { kind: 'file', reason } });
}
