import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';

export type PluginContentKind = 'skills' | 'commands';

export interface DeclaredPluginPath {
  fullPath: string;
  relativePath: string;
}

/** Returns the file or folder that a manifest declares. Throws if the path could leave the plugin's folder. */
export function resolveDeclaredPluginPath(
  root: string,
  declaredPath: string,
  kind: string,
): DeclaredPluginPath {
  const resolved = findDeclaredPath(root, declaredPath);
  if (resolved) return resolved;
  throw new Error(`Invalid declared plugin ${kind} path: ${declaredPath}`);
}

/** Returns undefined instead of throwing. */
export function findDeclaredPath(
  root: string,
  declaredPath: string,
): DeclaredPluginPath | undefined {
  const text = declaredPath.trim();
  if (isAbsoluteAnywhere(text) || text.includes('\0')) return undefined;
  const relativePath = text.replaceAll('\\', '/').replace(/^\.\//, '');
  const segments = relativePath.split('/');
  if (segments.some((segment) => segment === '' || segment === '..')) return undefined;
  const fullPath = path.resolve(root, ...segments);
  return isPathInside(path.resolve(root), fullPath) ? { fullPath, relativePath } : undefined;
}

/** Returns the path for a bare name, which stands for an entry of the kind's folder. */
export function expandBareName(declaredPath: string, kind: PluginContentKind): string {
  const text = declaredPath.trim();
  return /[/\\]/.test(text) || text === '' ? text : `${kind}/${text}`;
}

/** Rewrites a manifest's list of skills or commands to the explicit form that engines require. */
export function normalizePluginContentPathsForSdk(
  list: unknown,
  kind: PluginContentKind,
): { value: unknown; changed: boolean } {
  if (!Array.isArray(list)) return { value: list, changed: false };
  const value = list.map((entry: unknown) =>
    typeof entry === 'string' ? toExplicitPath(entry, kind) : entry,
  );
  return { value, changed: value.some((entry, index) => entry !== list[index]) };
}

/** Returns the absolute path of a file inside a plugin's folder. */
export function resolveSafePluginRelativePath(root: string, relativePath: string): string {
  const target = path.resolve(root, relativePath);
  const isSafe =
    relativePath !== '' &&
    !relativePath.includes('\0') &&
    !path.isAbsolute(relativePath) &&
    isPathInside(path.resolve(root), target);
  if (!isSafe) throw new Error('Invalid file path');
  return target;
}

export function isAbsoluteAnywhere(text: string): boolean {
  return path.posix.isAbsolute(text) || path.win32.isAbsolute(text) || /^[a-z]:/i.test(text);
}

function toExplicitPath(entry: string, kind: PluginContentKind): string {
  const declared = expandBareName(entry, kind);
  return declared.startsWith(`${kind}/`) ? `./${declared}` : entry;
}
