import * as z from 'zod';
import {
  assertLocalIdentityScope,
  captureLocalIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import type { HarmonyShareService } from '#main/lib/desktop/harmony/share/share-service.ts';
import { desktopApiIpc, type DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { HARMONY_SHARE_IPC } from '#shared/desktop-api/channels.ts';
import {
  harmonyAcknowledgementSchema,
  harmonyOutgoingRequestSchema,
} from '#shared/desktop-api/harmony-share.ts';

interface Deps {
  ipc: Pick<DesktopApiIpc, 'handle'>;
  getShare: () => Promise<HarmonyShareService>;
  /** Returns the real path of a file that the page may read. Throws for any other file. */
  authorizeFile: (path: string) => Promise<string>;
}

const noArguments = z.tuple([]);

/** Lets pages share files with nearby devices on HarmonyOS. */
export function registerHarmonyShareHandlers(deps: Deps = createDeps()): void {
  const { ipc, getShare, authorizeFile } = deps;
  ipc.handle(HARMONY_SHARE_IPC.INITIALIZE, noArguments, async ({ page }) =>
    (await getShare()).initialize(page.id),
  );
  ipc.handle(HARMONY_SHARE_IPC.TAKE_PENDING, noArguments, async () =>
    (await getShare()).takePending(),
  );
  ipc.handle(
    HARMONY_SHARE_IPC.PREPARE_OUTGOING,
    z.tuple([harmonyOutgoingRequestSchema]),
    async ({ page }, request) => {
      const files = await Promise.all(request.files.map(authorizeFile));
      return (await getShare()).prepareOutgoing({ ...request, files }, page.id);
    },
  );
  ipc.handle(HARMONY_SHARE_IPC.CLEAR_OUTGOING, z.tuple([z.string()]), async (_from, transferId) =>
    (await getShare()).clearOutgoing(transferId),
  );
  ipc.handle(
    HARMONY_SHARE_IPC.ACKNOWLEDGE_RECEIVED,
    z.tuple([harmonyAcknowledgementSchema]),
    async (_from, request) => (await getShare()).acknowledgeReceived(request),
  );
}

function createDeps(): Deps {
  return {
    ipc: desktopApiIpc,
    getShare: async () =>
      (await import('#main/lib/desktop/harmony/harmony-desktop.ts')).getHarmonyDesktop().share,
    async authorizeFile(path) {
      const { getLocalFileAccess } = await import('#main/lib/files/access/local-file-access.ts');
      const scope = captureLocalIdentityScope();
      const file = await runWithChatIdentityScope(scope, () =>
        getLocalFileAccess().authorize(path),
      );
      assertLocalIdentityScope(scope);
      return file;
    },
  };
}
