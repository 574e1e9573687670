import { constants } from 'node:fs';
import { access, lstat, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { authorizeExistingPath } from '#main/lib/data/workspaces/authorize-path.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { errorCode } from '#shared/errors.ts';
import type { NavigationRequest } from '#shared/files/file-actions.ts';
import {
  authorizeArtifactFileAccess,
  NavigationError,
  type NavigationFailureReason,
  type SandboxFileAccess,
} from './artifact-file-access.ts';

interface Context {
  chatId: string;
  worktreePath: string;
  allowedRoots: string[];
}

interface Admission {
  executionEnv: string;
  assertCurrent: () => void;
}

interface Deps {
  /** Throws for an unknown conversation. */
  context: (subChatId: string) => Context;
  environment: (chatId: string, subChatId: string) => Admission;
  /** Returns the folder that an imported task had on its former computer. */
  relocationSourceWorktree?: (chatId: string) => string | undefined;
  sandbox: SandboxFileAccess;
}

interface Capture {
  context: Context;
  admission: Admission;
  signature: string;
}

type Outcome<Fields> =
  | ({ success: true } & Fields)
  | { success: false; reason: NavigationFailureReason };

interface TreePlace {
  filePath: string;
  canonicalFilePath: string;
  rootPath: string;
  isWorktreeRoot: boolean;
  relativeSegments: string[];
}

/** Finds where a file that an agent named really is. Failures are results, so that no path or stack leaks. */
export class ArtifactFileNavigationService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Resolves a readable file. `assertPath` gets the grant "local-artifact" for one outside the task's folders. */
  resolveLocalArtifactOpen(
    request: NavigationRequest,
    assertPath?: (file: string, grant?: 'local-artifact') => void,
  ): Promise<Outcome<{ filePath: string; outsideAllowedRoots: boolean }>> {
    return this.#attempt(request, async ({ context, admission }) => {
      if (admission.executionEnv !== 'local' || /^[/\\]{2}/.test(request.filePath)) {
        throw new NavigationError('not-supported');
      }
      const roots = await resolveRoots(context);
      const isInside = (file: string | null) =>
        file !== null && roots.some(({ canonical }) => isPathInside(canonical, file));
      let filePath = await resolveReadableFile(request.filePath);
      if (!isInside(filePath)) {
        const relocated = await resolveReadableFile(this.relocateImportedPath(request));
        if (isInside(relocated)) filePath = relocated;
      }
      if (filePath === null) throw new NavigationError('access-denied');
      admission.assertCurrent();
      const outsideAllowedRoots = !isInside(filePath);
      assertPath?.(filePath, outsideAllowedRoots ? 'local-artifact' : undefined);
      return { filePath, outsideAllowedRoots };
    });
  }

  /** Returns the file's place in the task's tree. The file itself need not exist, but its folder must. */
  navigate(request: NavigationRequest): Promise<Outcome<TreePlace>> {
    const { subChatId, filePath } = request;
    return this.#attempt(request, async (capture) => {
      const { allowedRoots, worktreePath } = capture.context;
      const file = await resolveNavigationFile(filePath, allowedRoots);
      const recheckSandbox = await this.#authorizeVzx(subChatId, capture, filePath);
      const roots = (await resolveRoots(capture.context))
        .filter(({ canonical }) => isPathInside(canonical, file))
        .toSorted((a, b) => b.canonical.length - a.canonical.length);
      const root = roots.find(({ configured }) => configured === worktreePath) ?? roots[0];
      if (!root) throw new NavigationError('access-denied');
      await this.#recheck(subChatId, capture, [
        [file, (current) => resolveNavigationFile(filePath, current)],
        [root.canonical, (current) => authorizeExistingPath(root.configured, current)],
      ]);
      await recheckSandbox();
      return {
        filePath,
        canonicalFilePath: file,
        rootPath: root.canonical,
        isWorktreeRoot: root.configured === worktreePath,
        relativeSegments: path.relative(root.canonical, file).split(path.sep).filter(Boolean),
      };
    });
  }

  /** Maps a path below an imported task's former folder to its current one. */
  relocateImportedPath({ subChatId, filePath }: NavigationRequest): string | null {
    try {
      const { chatId, worktreePath } = this.#deps.context(subChatId);
      const source = this.#deps.relocationSourceWorktree?.(chatId);
      const relative = source && path.relative(source, filePath);
      if (!relative || relative.startsWith('..') || path.isAbsolute(relative)) return null;
      return path.join(worktreePath, relative);
    } catch {
      return null;
    }
  }

  async #attempt<Fields>(
    { subChatId, filePath }: NavigationRequest,
    work: (capture: Capture) => Promise<Fields>,
  ): Promise<Outcome<Fields>> {
    try {
      if (!path.isAbsolute(filePath)) throw new NavigationError('access-denied');
      return { success: true, ...(await work(this.#capture(subChatId))) };
    } catch (error) {
      return {
        success: false,
        reason: error instanceof NavigationError ? error.reason : 'access-denied',
      };
    }
  }

  #capture(subChatId: string): Capture {
    try {
      if (subChatId.trim() === '') throw new NavigationError('source-invalid');
      const context = this.#deps.context(subChatId);
      const admission = this.#deps.environment(context.chatId, subChatId);
      if (!['local', 'vzx', 'vm'].includes(admission.executionEnv))
        throw new NavigationError('not-supported');
      admission.assertCurrent();
      return { context, admission, signature: JSON.stringify(context) };
    } catch (error) {
      throw error instanceof NavigationError ? error : new NavigationError('source-invalid');
    }
  }

  /** Captures again, and throws if anything differs from the earlier capture. */
  #recapture(subChatId: string, { admission, signature }: Capture): Capture {
    admission.assertCurrent();
    const now = this.#capture(subChatId);
    if (now.signature !== signature || now.admission.executionEnv !== admission.executionEnv) {
      throw new NavigationError('access-denied');
    }
    return now;
  }

  #authorizeVzx(subChatId: string, capture: Capture, filePath: string) {
    const { chatId, worktreePath: cwd } = capture.context;
    const { executionEnv } = capture.admission;
    const assertCurrent = (): void => void this.#recapture(subChatId, capture);
    const request = { executionEnv, chatId, subChatId, cwd, filePath, assertCurrent };
    return authorizeArtifactFileAccess({ ...request, operation: 'read' }, this.#deps.sandbox);
  }

  async #recheck(
    subChatId: string,
    capture: Capture,
    checks: [expected: string, resolve: (allowedRoots: string[]) => Promise<string>][],
  ): Promise<void> {
    const now = this.#recapture(subChatId, capture);
    for (const [expected, resolve] of checks) {
      if ((await resolve(now.context.allowedRoots)) !== expected)
        throw new NavigationError('access-denied');
    }
    now.admission.assertCurrent();
    capture.admission.assertCurrent();
  }
}

async function resolveNavigationFile(filePath: string, allowedRoots: string[]): Promise<string> {
  try {
    const file = await authorizeExistingPath(filePath, allowedRoots);
    if (!(await stat(file)).isFile()) throw new NavigationError('not-supported');
    return file;
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
  // A dangling link exists although its target does not.
  if ((await lstat(filePath).catch(errorCode)) !== 'ENOENT')
    throw new NavigationError('access-denied');
  const parent = await authorizeExistingPath(path.dirname(filePath), allowedRoots);
  if (!(await stat(parent)).isDirectory()) throw new NavigationError('access-denied');
  return path.join(parent, path.basename(filePath));
}

async function resolveRoots({ allowedRoots }: Context) {
  const roots = await Promise.all(
    allowedRoots.map((configured) =>
      realpath(configured).then(
        (canonical) => [{ configured, canonical }],
        () => [],
      ),
    ),
  );
  return roots.flat();
}

async function resolveReadableFile(file: string | null): Promise<string | null> {
  if (file === null) return null;
  try {
    const real = await realpath(file);
    await access(real, constants.R_OK);
    return (await stat(real)).isFile() ? real : null;
  } catch {
    return null;
  }
}
