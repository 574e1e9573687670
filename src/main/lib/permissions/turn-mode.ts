import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';

type Asker = Pick<TurnPolicy, 'requester' | 'steeredBy'>;

/** Returns whether the agent does what the owner has asked, and nobody else has told it what to do. */
export function isOwnersWork({ requester, steeredBy }: Asker): boolean {
  return (requester === 'owner' || requester === 'schedule') && steeredBy === undefined;
}

/**
 * Returns the mode in which a turn's calls are decided, given the one that the user has chosen. Full access and automatic
 * review are for what the owner asks: other people, programs and the code of installed packages need an approval.
 */
export function getTurnMode(
  policy: Asker & Pick<TurnPolicy, 'approvals'>,
  chosen: PermissionMode,
): PermissionMode {
  if (isOwnersWork(policy))
    return policy.approvals.agreedAccess === 'full' ? 'full_access' : chosen;
  return chosen === 'restricted_access' ? chosen : 'request_approval';
}
