import type { SuggestionScope, SuggestionToken } from '#shared/chat-session/prompt-suggestions.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

export interface SuggestionOwner {
  identityKey: string;
  scope: LocalIdentityScope | undefined;
  /** Changes with every sign-in. It is null until the server has confirmed the account. */
  continuityKey: string | null;
}

const tokenFields = [
  'chatId',
  'subChatId',
  'mainEpoch',
  'inputRevision',
  'jobId',
  'canonicalSourceTurnId',
  'sourceInputId',
  'parentProductSessionId',
  'parentBillingTurnId',
] as const;

export function isSameToken(a: SuggestionToken, b: SuggestionToken): boolean {
  return tokenFields.every((field) => a[field] === b[field]);
}

export function ownerKeyOf(
  { identityKey, scope }: SuggestionOwner,
  { chatId, subChatId }: SuggestionScope,
): string {
  const activation = [scope?.activationId ?? 'shared', scope?.identityVersion ?? 0];
  return JSON.stringify([identityKey, ...activation, chatId, subChatId]);
}

export function stateKeyOf(ownerKey: string, continuityKey: string | null): string {
  return JSON.stringify([ownerKey, continuityKey]);
}

/** Returns whether both are the same sign-in. An unknown continuity key matches any. */
export function isSameOwner(a: SuggestionOwner, b: SuggestionOwner): boolean {
  return (
    a.identityKey === b.identityKey &&
    a.scope?.activationId === b.scope?.activationId &&
    a.scope?.identityVersion === b.scope?.identityVersion &&
    (!a.continuityKey || !b.continuityKey || a.continuityKey === b.continuityKey)
  );
}
