import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { authorizeExistingPath } from '#main/lib/data/workspaces/authorize-path.ts';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import type {
  BrowserContext,
  BrowseRequest,
  BrowserRoot,
} from '#shared/files/workspace-browser.ts';
import { fail } from './failure.ts';

interface ResolvedTarget {
  rootId: string;
  /** Uses "/" on every system. */
  relativePath: string;
  /** The real path. */
  filePath: string;
}

export function assertRelativePath(relativePath: string, { allowEmpty = false } = {}): void {
  const isClean =
    !path.isAbsolute(relativePath) &&
    !relativePath.includes('\0') &&
    !relativePath.split(/[/\\]/).includes('..');
  if (!isClean || (relativePath === '' && !allowEmpty)) fail('Workspace file is unavailable');
}

export function findRoot({ roots }: BrowserContext, rootId: string): BrowserRoot {
  return roots.find(({ id }) => id === rootId) ?? fail('Task workspace root is unavailable');
}

/** Finds a file, or a directory that is an artifact, inside the task's folders. */
export async function resolveTarget(
  { target }: Pick<BrowseRequest, 'target'>,
  context: BrowserContext,
): Promise<ResolvedTarget> {
  if ('rootId' in target) {
    assertRelativePath(target.relativePath);
    const root = findRoot(context, target.rootId);
    const found = await findInRoot(root, path.join(root.path, target.relativePath), false);
    return found ?? fail('Workspace file is unavailable');
  }
  const isDirectory = target.type === 'artifact-directory';
  if (isDirectory) assertIdentityFileAccess(target.filePath, 'local-artifact');
  for (const root of context.roots) {
    const found = await findInRoot(root, target.filePath, isDirectory);
    if (found) return found;
  }
  return fail('Workspace file is unavailable');
}

async function findInRoot(
  root: BrowserRoot,
  file: string,
  isDirectory: boolean,
): Promise<ResolvedTarget | undefined> {
  try {
    const filePath = await authorizeExistingPath(file, [root.path]);
    const stats = await stat(filePath);
    if (isDirectory ? !stats.isDirectory() : !stats.isFile()) return undefined;
    const relativePath = path.relative(await realpath(root.path), filePath);
    return { rootId: root.id, relativePath: relativePath.replaceAll(path.sep, '/'), filePath };
  } catch {
    // The file is missing or lies outside this root.
    return undefined;
  }
}
