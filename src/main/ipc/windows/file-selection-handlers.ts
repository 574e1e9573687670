import * as z from 'zod';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { desktopApiIpc, type DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { createTrustEvent, desktopApiTrust } from '#main/lib/desktop/ipc/desktop-api-trust.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import {
  type FileSelectionPort,
  FileSelectionWindowService,
} from '#main/lib/desktop/window-services/file-selection.ts';
import type { Page, Sender } from '#platform/shell/api.ts';
import { FILE_SELECTION_WINDOW_IPC } from '#shared/desktop-api/window-requests.ts';
import {
  fileSelectionClaimSchema,
  fileSelectionCommitSchema,
  fileSelectionRequestSchema,
  fileSelectionResponseSchema,
} from '#shared/desktop-api/window-services.ts';

/** Lets a window hand selected text of a file to the composer of the main window. */
export function registerFileSelectionHandlers(
  service: FileSelectionWindowService = createService(),
  ipc: Pick<DesktopApiIpc, 'handle'> = desktopApiIpc,
): void {
  const channels = FILE_SELECTION_WINDOW_IPC;
  ipc.handle(channels.prepare, z.tuple([fileSelectionRequestSchema]), (from, request) =>
    withIdentity(() => service.prepare(portOf(from), request)),
  );
  ipc.handle(channels.commit, z.tuple([fileSelectionCommitSchema]), (from, ticket) =>
    withIdentity(() => service.commit(portOf(from), ticket)),
  );
  ipc.handle(channels.claim, z.tuple([fileSelectionClaimSchema]), (from, claim) =>
    withIdentity(() => service.claim(portOf(from), claim)),
  );
  ipc.handle(channels.cancel, z.tuple([fileSelectionCommitSchema]), (from, { ticketId }) =>
    withIdentity(() => service.cancel(portOf(from), ticketId)),
  );
  ipc.handle(channels.response, z.tuple([fileSelectionResponseSchema]), (from, response) =>
    withIdentity(() => service.respond(portOf(from), response)),
  );
  ipc.handle(channels.invalidate, z.tuple([]), (from) => service.invalidateTargets(portOf(from)));
}

function withIdentity<Result>(work: () => Result): Result {
  return runWithChatIdentityScope(captureLocalIdentityScope(), work);
}

function createService(): FileSelectionWindowService {
  return new FileSelectionWindowService({
    findDestination(source) {
      const window = windowManager.getMainWorkspaceWindow();
      if (!window || portId(window.page) === source.id) return undefined;
      return createPort(window.page, desktopApiTrust.capture(createTrustEvent(window)));
    },
  });
}

function portOf(from: Sender): FileSelectionPort {
  return createPort(from.page, desktopApiTrust.capture(from));
}

function createPort(page: Page, isCurrent: () => boolean): FileSelectionPort {
  return {
    id: portId(page),
    isCurrent,
    post: (message) => page.send(FILE_SELECTION_WINDOW_IPC.message, message),
  };
}

function portId(page: Page): string {
  return String(page.id);
}
