import * as z from 'zod';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';

/** Reads archives that the user adds to a knowledge base. */
export function registerKnowledgeBaseHandlers(): void {
  const schema = z.tuple([z.union([z.string().min(1), z.instanceof(Uint8Array)])]);
  desktopApiIpc.handle('knowledge-base:extract-zip-archive', schema, (_from, zip) =>
    runWithChatIdentityScope(captureLocalIdentityScope(), async () => {
      const [{ extractKnowledgeBaseZipArchive }, { getLocalFileAccess }] = await Promise.all([
        import('#main/lib/knowledge-bases/zip-archive.ts'),
        import('#main/lib/files/access/local-file-access.ts'),
      ]);
      const zipPath = typeof zip === 'string' ? await getLocalFileAccess().authorize(zip) : zip;
      return extractKnowledgeBaseZipArchive({ zipPath });
    }),
  );
}
