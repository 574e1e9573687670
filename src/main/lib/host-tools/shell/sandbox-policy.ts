import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';

export interface ExecutionFilesystemPolicy {
  /** If false, everything that is not sensitive may be read. */
  strictReadControl: boolean;
  readwritePaths: string[];
  readonlyPaths: string[];
  /** No approval opens these paths. */
  deniedPaths: string[];
}

/**
 * Says what one command or file tool may reach. All paths are real. Where entries nest, the innermost one
 * decides: a task's folder is writable although it lies in the application's data.
 */
export interface SandboxPolicy extends ExecutionFilesystemPolicy {
  /** These hold keys and private data, and stay hidden until the user approves them. */
  sensitivePaths: string[];
  /** Those of the read-only paths that the user has opened. The others hold programs. */
  openedPaths?: string[];
  homeDirectory: string;
}

export type PathAccess = 'readwrite' | 'readonly' | 'sensitive' | 'denied' | 'none';

export interface PathRule {
  path: string;
  access: PathAccess;
}

/** Lists the policy's entries, outermost first. For a path that is listed twice, the wider access wins. */
export function listPathRules(policy: SandboxPolicy): PathRule[] {
  const rules = new Map<string, PathAccess>();
  for (const entry of policy.sensitivePaths) rules.set(entry, 'sensitive');
  for (const entry of policy.readonlyPaths) rules.set(entry, 'readonly');
  for (const entry of policy.readwritePaths) rules.set(entry, 'readwrite');
  return Array.from(rules, ([entry, access]) => ({ path: entry, access })).sort(outermostFirst);
}

export function outermostFirst(a: PathRule, b: PathRule): number {
  return a.path.length - b.path.length;
}

/** Returns the innermost of the sorted rules that contains the path. */
export function findPathRule(rules: readonly PathRule[], target: string): PathRule | undefined {
  return rules.findLast((rule) => containsRealPath(rule.path, target));
}

/** Real paths can be compared as text, which is much faster than `isPathInside` for the many rules of a policy. */
export function containsRealPath(root: string, target: string): boolean {
  return target === root || target.startsWith(root.endsWith(path.sep) ? root : root + path.sep);
}

/** Returns the access that the policy gives to a real path, which need not exist. */
export function getPathAccess(policy: SandboxPolicy, target: string): PathAccess {
  if (policy.deniedPaths.some((denied) => isPathInside(denied, target))) return 'denied';
  const rule = findPathRule(listPathRules(policy), target);
  const isRuleForHome = !rule || isPathInside(rule.path, policy.homeDirectory);
  // A start-up file such as ".bash_profile" is sensitive even before it exists.
  if (isRuleForHome && isHiddenInHome(policy.homeDirectory, target)) return 'sensitive';
  if (rule?.access === 'readwrite' && findGitDirectory(target, rule.path)) return 'readonly';
  return rule?.access ?? (policy.strictReadControl ? 'none' : 'readonly');
}

/** Returns the outermost ".git" of a path. The user's Git runs programs that its files name. */
export function findGitDirectory(file: string, root = path.parse(file).root): string | undefined {
  const names = path.relative(root, file).split(path.sep);
  const index = names.findIndex((name) => name.toLowerCase() === '.git');
  return index === -1 ? undefined : path.join(root, ...names.slice(0, index + 1));
}

function isHiddenInHome(home: string, target: string): boolean {
  return isPathInside(home, target) && path.relative(home, target).startsWith('.');
}
