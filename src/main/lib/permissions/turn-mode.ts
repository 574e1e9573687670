import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';

/**
 * Returns the mode in which a turn's calls are decided, given the one that the user has chosen. Full access and automatic
 * review are for what the owner asks: other people, programs and the code of installed packages need an approval.
 */
export function getTurnMode(
  { requester, steeredBy, approvals }: Pick<TurnPolicy, 'requester' | 'steeredBy' | 'approvals'>,
  chosen: PermissionMode,
): PermissionMode {
  const isOwners = (requester === 'owner' || requester === 'schedule') && steeredBy === undefined;
  if (isOwners) return approvals.agreedAccess === 'full' ? 'full_access' : chosen;
  return chosen === 'restricted_access' ? chosen : 'request_approval';
}
