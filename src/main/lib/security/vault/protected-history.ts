import * as z from 'zod';
import {
  getHistoryMessageById,
  getMessageMetadataBySubChat,
} from '#main/lib/data/messages/message-lookups.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { errorMessage } from '#shared/errors.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { isSecurityCenterEnabled } from '../security-gate.ts';
import type { Replacement } from './replace-strings.ts';
import { getSensitiveIdentity, sensitiveCredentialVault as vault } from './vault.ts';

const log = createCategoryLogger('SensitiveData');
const protectedSchema = z.object({
  sensitiveProtection: z.object({ identityHash: z.string(), surrogates: z.array(z.string()) }),
});

const readProtection = (metadata: unknown) =>
  protectedSchema.safeParse(metadata).data?.sensitiveProtection;

/** Loads a conversation's secrets and notes the tokens that its messages mention. */
export function registerSensitiveHistory(subChatId: string): void {
  if (!isSecurityCenterEnabled()) return;
  const identity = getSensitiveIdentity();
  try {
    vault.load(subChatId, identity);
    // Most conversations have no secrets, and reading all their metadata would slow down opening them.
    if (!vault.hasScope(subChatId)) return;
  } catch (error) {
    log.warn('Failed to load the secrets of a conversation', { error: errorMessage(error) });
  }
  const tokens = getMessageMetadataBySubChat(subChatId).flatMap(
    (metadata) => readProtection(metadata)?.surrogates ?? [],
  );
  vault.registerExpiredReferences(tokens, subChatId, identity);
}

/** Returns a message's parts with the user's secrets in them, or null. `request` is the page that asks. */
export function getSensitiveMessageDisplay(
  subChatId: string,
  messageId: string,
  request: object | undefined,
): MessagePart[] | null {
  if (!request || !isSecurityCenterEnabled()) return null;
  const message = getHistoryMessageById(subChatId, messageId);
  if (!message || message.historyContentOmitted) return null;
  const { role, metadata, parts } = message;
  if (role !== 'user' && (role !== 'assistant' || metadata.status !== 'completed')) return null;
  const identity = getSensitiveIdentity();
  const protection = readProtection(metadata);
  if (protection?.identityHash !== sha256Hex(identity)) return null;
  vault.registerExpiredReferences(protection.surrogates, subChatId, identity);
  try {
    return parts.map((part) =>
      part.type === 'text'
        ? { ...part, ...vault.restoreTextForDisplay(part.text, subChatId, identity) }
        : part,
    );
  } catch {
    return null;
  }
}

/** Gives a fork its own tokens for the source's secrets. Returns what to replace in the copied messages. */
export function forkProtectedSecrets(sourceId: string, forkId: string): Replacement[] {
  if (!isSecurityCenterEnabled()) return [];
  const identity = getSensitiveIdentity();
  vault.load(sourceId, identity);
  const tokens = vault.listTokens(sourceId);
  // The random end of a token is the same in all of its encodings.
  const endOf = (token: string) => token.slice(token.lastIndexOf(':') + 1);
  return vault
    .fork(tokens, sourceId, forkId, identity)
    .map((token, index) => [endOf(tokens[index]!), endOf(token)]);
}
