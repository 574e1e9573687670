import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { LocalIdentityPhaseRestrictionError } from '#main/auth/identity/phase-restriction.ts';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  assertChatIdentityAccess,
  assertChatProjectIdentityAccess,
  assertCronTaskIdentityAccess,
  assertSubChatIdentityAccess,
} from '#main/lib/data/ownership.ts';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import type {
  AuthorizedWindowRoute,
  MainWindowRoute,
} from '#shared/desktop-api/window-requests.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { buildIdentityPolicy, type LocalIdentityPhasePolicy } from '#shared/identity-phase.ts';

/** The views whose data belongs to one identity. Scheduled tasks and chat platforms have switches of their own. */
const restoredViews = new Set([
  'archive',
  'artifact-space',
  'chat',
  'cloud-task',
  'cloud-tasks',
  'connectors',
  'knowledge-bases',
  'new-chat',
  'pages',
  'plugins',
  'settings',
  'skills',
  'trash',
]);

interface ArtifactPreview {
  chatId?: string;
  subChatId?: string;
  filePath?: string;
  imagePaths?: readonly string[];
}

/**
 * Returns the route that a window may follow, with the identity that it was checked for. Throws if the view is
 * closed, or if a record that the route names belongs to somebody else.
 */
export function prepareIdentityWindowNavigation(
  route: MainWindowRoute,
  expectedScope?: LocalIdentityScope,
  policy: LocalIdentityPhasePolicy = buildIdentityPolicy,
): AuthorizedWindowRoute {
  if (!policy.active) return route;
  const scope = captureLocalIdentityScope(expectedScope);
  if (!policy.desktopChat || !isOpenView(route.view, policy)) {
    throw new LocalIdentityPhaseRestrictionError('window.navigation-view');
  }
  const { chatId, subChatId, cronTaskId } = route;
  if (route.view === 'chat' && !chatId) throw new LocalIdentityError('IDENTITY_OWNER_MISMATCH');
  if (chatId) assertChatIdentityAccess(chatId, scope);
  if (subChatId) assertSubChatIdentityAccess(subChatId, scope, chatId);
  if (cronTaskId) assertCronTaskIdentityAccess(cronTaskId, scope);
  assertChatProjectIdentityAccess(route.cronLocalProjectId, scope);
  assertChatProjectIdentityAccess(route.newChatLocalProjectId, scope);
  return { ...route, identityScope: scope };
}

/**
 * Checks the files and the conversation of a preview. The returned key is the same for the same files of one
 * conversation while the identity stays signed in, so that they share a window.
 */
export function prepareIdentityArtifactPreview(
  { chatId, subChatId, filePath, imagePaths }: ArtifactPreview,
  expectedScope?: LocalIdentityScope,
  policy: LocalIdentityPhasePolicy = buildIdentityPolicy,
): { scope: LocalIdentityScope; windowKey: string } {
  const scope = captureLocalIdentityScope(expectedScope);
  if (!policy.desktopChat) {
    throw new LocalIdentityPhaseRestrictionError('window.previewChatArtifact');
  }
  runWithChatIdentityScope(scope, () => {
    if (chatId) assertChatIdentityAccess(chatId, scope);
    if (subChatId) assertSubChatIdentityAccess(subChatId, scope, chatId);
    for (const file of [filePath, ...(imagePaths ?? [])]) {
      if (file) assertIdentityFileAccess(file, 'local-artifact');
    }
  });
  const { identityKey, identityVersion, activationId } = scope;
  const files = [filePath, imagePaths];
  const parts = [identityKey, identityVersion, activationId, chatId, subChatId, ...files];
  return { scope, windowKey: JSON.stringify(parts) };
}

function isOpenView(view: string, { cron, im }: LocalIdentityPhasePolicy): boolean {
  if (view === 'cron') return cron;
  return view === 'im-channel' ? im : restoredViews.has(view);
}
