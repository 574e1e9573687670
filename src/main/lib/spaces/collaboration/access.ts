import { windowManager } from '#main/lib/desktop/window-manager.ts';
import type { Sender, ShellWindow } from '#platform/shell/api.ts';
import { getDesktopApiDocumentIdentity } from '#shared/desktop-api/access.ts';
import { CodedError } from '#shared/errors.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import { CollaborationAccessError } from './collaboration-errors.ts';

/** Where a call comes from. */
export interface WindowRequest {
  webContentsId: number;
  senderFrameIsMain: boolean;
  senderFrameUrl: string;
}

type FoundWindow = Pick<ShellWindow, 'role' | 'isClosed'> & {
  page: Pick<ShellWindow['page'], 'id' | 'address'>;
};

interface WindowDeps {
  findWindow: (webContentsId: number) => FoundWindow | undefined;
  getRole: (window: FoundWindow) => string | undefined;
  /** The address of the page that the application's main windows show. */
  rendererPage: string;
}

const windowDeps: WindowDeps = {
  findWindow: (id) => windowManager.findByWebContentsId(id),
  getRole: ({ role }) => role,
  rendererPage: '/index.html',
};
const trustedRoles: unknown[] = ['workspace', 'pop'];

/** Returns the facts of a call. The shell admits only the top-level documents of the application's own windows. */
export function describeCaller(caller: Sender | undefined): WindowRequest {
  if (!caller) throw new CollaborationAccessError('UNTRUSTED_WINDOW');
  const { page, isCurrent, address } = caller;
  return { webContentsId: page.id, senderFrameIsMain: isCurrent, senderFrameUrl: address };
}

/** Returns the page's id. Throws "UNTRUSTED_WINDOW" unless one of the main windows calls from the main page. */
export function authorizeCollaborationWindow(
  { webContentsId, senderFrameIsMain, senderFrameUrl }: WindowRequest,
  { findWindow, getRole, rendererPage }: WindowDeps = windowDeps,
): number {
  const isPossible = Number.isSafeInteger(webContentsId) && webContentsId > 0 && senderFrameIsMain;
  const window = isPossible ? findWindow(webContentsId) : undefined;
  const isTrusted =
    window !== undefined &&
    !window.isClosed &&
    window.page.id === webContentsId &&
    trustedRoles.includes(getRole(window)) &&
    [window.page.address, senderFrameUrl].every(
      (address) => getDesktopApiDocumentIdentity(address) === rendererPage,
    );
  if (!isTrusted) throw new CollaborationAccessError('UNTRUSTED_WINDOW');
  return webContentsId;
}

interface RequestDeps {
  authorizeWindow: (request: WindowRequest) => number;
  getVerifiedScope: () => SpaceScope | undefined;
  service: { markAuthPending: () => void; assertActiveScope: (scope: SpaceScope) => void };
}

/** Does the same, and with `requireScope` also throws unless the spaces of the signed-in account are in use. */
export function authorizeCollaborationRequest(
  request: WindowRequest,
  requireScope: boolean,
  { authorizeWindow, getVerifiedScope, service }: RequestDeps,
): number {
  const id = authorizeWindow(request);
  if (!requireScope) return id;
  const scope = getVerifiedScope();
  if (!scope) {
    service.markAuthPending();
    throw new CollaborationAccessError('IDENTITY_NOT_CALIBRATED');
  }
  service.assertActiveScope(scope);
  return id;
}

interface ResumeDeps {
  authorizeWindow: (request: WindowRequest) => number;
  /** Returns a guard that holds while the runtime may recover for the current identity, or null if it may not. */
  captureRecoveryIdentity: () => (() => boolean) | null;
  /** Absent until the runtime can recover. */
  recoverIdentity?: (isCurrent: () => boolean) => Promise<void>;
  recoveryBlocked: () => boolean;
}

/** Reconnects the spaces for a page that was asleep. Throws if the page or the identity changes meanwhile. */
export async function resumeCollaborationRuntime(
  request: WindowRequest,
  { authorizeWindow, captureRecoveryIdentity, recoverIdentity, recoveryBlocked }: ResumeDeps,
): Promise<void> {
  authorizeWindow(request);
  const isSameIdentity = captureRecoveryIdentity();
  if (!isSameIdentity) throw new CollaborationAccessError('IDENTITY_NOT_CALIBRATED');
  if (!recoverIdentity) throw new CollaborationAccessError('NOT_READY');
  const isWindowTrusted = (): boolean => {
    try {
      authorizeWindow(request);
      return true;
    } catch {
      return false;
    }
  };
  // The window check may itself take the time in which the identity changes.
  await recoverIdentity(() => isSameIdentity() && isWindowTrusted() && isSameIdentity());
  authorizeWindow(request);
  if (!isSameIdentity()) throw new CollaborationAccessError('IDENTITY_NOT_CALIBRATED');
  if (recoveryBlocked()) throw new CodedError('CONFIGURATION');
}
