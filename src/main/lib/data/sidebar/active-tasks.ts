import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';

/** What the sidebar shows, for queries with the values of `readOwner`. */
export const isActive = `identity_key = $owner AND session_namespace = $sessionNamespace
  AND chat_type = 'task' AND archived_at IS NULL AND deleted_at IS NULL`;

export function readOwner(): { owner: string; sessionNamespace: string } {
  const { sessionNamespace } = AppProfile;
  return { owner: requireChatIdentityScope().identityKey, sessionNamespace };
}
