import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { notifyConversationChanged } from '#main/lib/data/chats/conversation-changes.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import type { IdentityCompletion } from '#shared/chat-session/completions.ts';
import { errorCode } from '#shared/errors.ts';
import { localIdentityScopeSchema, type LocalIdentityScope } from '#shared/identity.ts';

/** Pages may acknowledge twice, so a record stays a while. */
const completionRetentionTime = 60 * 60 * 1000;
const completionRetentionMax = 200;

/** The turns that ended since the application started, until each identity has seen its own. */
export class IdentityCompletions {
  readonly #unseen = new Map<string, IdentityCompletion>();
  /** By the time they were acknowledged, the oldest first. */
  readonly #seen = new Map<string, { record: IdentityCompletion; acknowledgedAt: number }>();

  add(facts: Omit<IdentityCompletion, 'eventId' | 'completedAt'>): IdentityCompletion {
    const record = { ...facts, eventId: randomUUID(), completedAt: Date.now() };
    this.#unseen.set(record.eventId, record);
    return record;
  }

  peekIdentityCompletions(scope: LocalIdentityScope): IdentityCompletion[] {
    assertLocalIdentityScope(scope);
    return [...this.#unseen.values()].filter(
      (record) => record.identityKey === scope.identityKey && isAccessible(record, scope),
    );
  }

  /** The record behind an event, if it belongs to that identity. */
  authorizeIdentityCompletion(eventId: string, scope: LocalIdentityScope): IdentityCompletion {
    assertLocalIdentityScope(scope);
    const record = this.#unseen.get(eventId) ?? this.#seen.get(eventId)?.record;
    if (record?.identityKey !== scope.identityKey) {
      throw new LocalIdentityError('IDENTITY_OWNER_MISMATCH');
    }
    assertSubChatIdentityAccess(record.subChatId, record.chatId, scope);
    return record;
  }

  /** All of them, or none when one is not the identity's own. */
  ackIdentityCompletions(eventIds: readonly string[], scope: LocalIdentityScope): void {
    const records = eventIds.map((id) => this.authorizeIdentityCompletion(id, scope));
    const acknowledgedAt = Date.now();
    for (const record of records) {
      if (this.#unseen.delete(record.eventId)) {
        this.#seen.set(record.eventId, { record, acknowledgedAt });
        notifyConversationChanged({ chatId: record.chatId, type: 'updated' });
      }
    }
    for (const [eventId, entry] of this.#seen) {
      const isYoung = acknowledgedAt - entry.acknowledgedAt < completionRetentionTime;
      if (isYoung && this.#seen.size <= completionRetentionMax) return;
      this.#seen.delete(eventId);
    }
  }
}

function isAccessible(record: IdentityCompletion, scope: LocalIdentityScope): boolean {
  try {
    assertSubChatIdentityAccess(record.subChatId, record.chatId, scope);
    return true;
  } catch (error) {
    if (errorCode(error) === 'IDENTITY_OWNER_MISMATCH') return false;
    throw error;
  }
}

export const identityCompletions = new IdentityCompletions();

export function registerBroadcasterIpcHandlers(): void {
  desktopApiIpc.handle(
    'app:peek-identity-completions',
    z.tuple([localIdentityScopeSchema]),
    (_from, scope) => identityCompletions.peekIdentityCompletions(scope),
  );
  desktopApiIpc.handle(
    'app:ack-identity-completions',
    z.tuple([z.array(z.string()), localIdentityScopeSchema]),
    (_from, eventIds, scope) => identityCompletions.ackIdentityCompletions(eventIds, scope),
  );
}
