import { stat } from 'node:fs/promises';
import * as z from 'zod';
import {
  assertLocalIdentityScope,
  captureLocalIdentityScope,
  requireChatIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { desktopApiIpc, type DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import type { FileService } from '#main/lib/files/access/file-service.ts';
import type { LocalFileAccess } from '#main/lib/files/access/local-file-access.ts';
import type { ShellApp } from '#platform/shell/api.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';

interface Deps {
  ipc: Pick<DesktopApiIpc, 'handle'>;
  /** Defaults to the instance that the `local-file` scheme uses. */
  access?: Pick<LocalFileAccess, 'authorize'>;
  app: Pick<ShellApp, 'openPath' | 'showInFolder'>;
}

const pathSchema = z.string().min(1);
const pathOnly = z.tuple([pathSchema]);
const pathWithOption = z.tuple([pathSchema, z.object({ subChatId: z.string() }).optional()]);

/** Opens, reveals and reads local files, under the same access rules as the `local-file` scheme. */
export function registerFileHandlers(
  deps: Deps = { ipc: desktopApiIpc, app: getShell().app },
): void {
  const { ipc } = deps;
  let loading: Promise<FileService> | undefined;
  const withFiles = <Result>(work: (files: FileService) => Promise<Result>): Promise<Result> =>
    withIdentity(async () => work(await (loading ??= loadFileService(deps))));
  ipc.handle('shell:open-path', pathWithOption, (_from, path, option) =>
    withFiles((files) => files.openFile(fileAt(path, option?.subChatId))),
  );
  ipc.handle('shell:reveal-in-file-manager', pathOnly, (_from, path) =>
    withFiles((files) => files.showInFolder(fileAt(path))),
  );
  ipc.handle('file:read-local', pathOnly, (_from, path) =>
    withFiles((files) => files.readDocument(fileAt(path))),
  );
  ipc.handle('file:stat-local', pathOnly, (_from, path) =>
    withFiles(async (files) => {
      const stats = await stat(await files.authorize(fileAt(path)));
      const { size, mtimeMs } = stats;
      return { size, mtimeMs, isFile: stats.isFile(), isDirectory: stats.isDirectory() };
    }),
  );
}

/** Loads the file code with the first request, so that the window does not wait for it. */
async function loadFileService(deps: Deps): Promise<FileService> {
  const [{ FileService }, { getLocalFileAccess }, { isSecretFile }] = await Promise.all([
    import('#main/lib/files/access/file-service.ts'),
    import('#main/lib/files/access/local-file-access.ts'),
    import('#main/lib/files/access/secret-files.ts'),
  ]);
  const { access = getLocalFileAccess(), app } = deps;
  // The user may have signed out while the path was being checked.
  const assertSameIdentity = (): void => assertLocalIdentityScope(requireChatIdentityScope());
  return new FileService({
    authorize: ({ path, subChatId }) => access.authorize(path, subChatId),
    isSecret: isSecretFile,
    openPath(file) {
      assertSameIdentity();
      return app.openPath(file);
    },
    showInFolder(file) {
      assertSameIdentity();
      return app.showInFolder(file);
    },
  });
}

/** Without a conversation, only picked files and files in the allowed roots are authorized. */
function fileAt(path: string, subChatId = ''): ConversationFile {
  return { path, subChatId };
}

async function withIdentity<Result>(work: () => Promise<Result>): Promise<Result> {
  const scope = captureLocalIdentityScope();
  const result = await runWithChatIdentityScope(scope, work);
  assertLocalIdentityScope(scope);
  return result;
}
