import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { LocalIdentityPhaseRestrictionError } from '#main/auth/identity/phase-restriction.ts';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import {
  assertChatIdentityAccess,
  assertChatProjectIdentityAccess,
  assertCronTaskIdentityAccess,
  assertSubChatIdentityAccess,
} from '#main/lib/data/ownership.ts';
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

function isOpenView(view: string, { cron, im }: LocalIdentityPhasePolicy): boolean {
  if (view === 'cron') return cron;
  return view === 'im-channel' ? im : restoredViews.has(view);
}
