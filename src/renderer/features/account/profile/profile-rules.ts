import type { AccountStatus } from '#renderer/platform/identity/page-identity-scope.ts';
import type { CloudAccountBinding } from '#shared/account/usage.ts';

interface ProfileUser {
  id: string;
  sorvelAccountUid?: string;
  email: string;
  name: string | null;
  imageUrl: string | null;
  tier: string | null;
}

type FallbackUser = Partial<
  Record<'id' | 'sorvelAccountUid' | 'email' | 'name' | 'avatarUrl' | 'tier', string>
>;

type BindingState = 'authenticated' | 'requiresAccess' | 'pending' | 'invalid';

/** Returns the user of the status, or the fallback while the status names nobody. */
export function resolveProfileUser(
  status: Partial<AccountStatus> | undefined,
  fallback: FallbackUser | undefined,
): ProfileUser | null {
  const known = status?.loggedIn ? { ...status, id: status.userId, name: status.username } : {};
  const candidates: (FallbackUser | undefined)[] = [known, fallback];
  const user = candidates.find((candidate) => candidate?.id || candidate?.name || candidate?.email);
  if (!user) return null;
  const {
    id = '',
    email = '',
    name = null,
    avatarUrl = null,
    tier = null,
    sorvelAccountUid,
  } = user;
  const cloud = sorvelAccountUid ? { sorvelAccountUid } : {};
  return { id, email, name, imageUrl: avatarUrl, tier, ...cloud };
}

/** Facts that contradict each other give "invalid". */
export function resolveCloudAccountBindingState(binding: CloudAccountBinding): BindingState {
  const { isBound, isAuthenticated } = binding;
  const status = binding.status?.trim().toLowerCase() ?? '';
  if (isAuthenticated) return isBound && status === 'authenticated' ? 'authenticated' : 'invalid';
  switch (status) {
    case 'unbound':
    case 'unbind':
      return isBound ? 'invalid' : 'requiresAccess';
    case 'bind':
      return isBound ? 'requiresAccess' : 'invalid';
    case 'pending':
      return isBound ? 'pending' : 'invalid';
    case 'revoked':
    case 'failed':
      return 'requiresAccess';
    default:
      return 'invalid';
  }
}
