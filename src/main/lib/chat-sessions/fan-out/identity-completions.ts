import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { notifyManagedConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { rejectInLocalIdentityPhase1A } from '#main/auth/identity/phase-restriction.ts';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import type { IdentityCompletion } from '#shared/chat-session/completions.ts';
import { errorCode } from '#shared/errors.ts';
import { localIdentityScopeSchema, type LocalIdentityScope } from '#shared/identity.ts';

/** Acknowledged records are kept for a while, because pages may acknowledge twice. */
const completionRetentionTime = 60 * 60 * 1000;
const completionRetentionMax = 200;

/** Holds the turns that have ended since start-up until their identity acknowledges them. */
export class IdentityCompletions {
  readonly #unseen = new Map<string, IdentityCompletion>();
  /** Holds the acknowledged records, oldest acknowledgement first. */
  readonly #seen = new Map<string, { record: IdentityCompletion; acknowledgedAt: number }>();
  readonly #pendingChatIds = new Set<string>();

  add(completion: Omit<IdentityCompletion, 'eventId' | 'completedAt'>): IdentityCompletion {
    const record = { ...completion, eventId: randomUUID(), completedAt: Date.now() };
    this.#unseen.set(record.eventId, record);
    this.#pendingChatIds.add(record.chatId);
    return record;
  }

  /** Returns the tasks of all identities that completed since the last call, so identity mode refuses it. */
  takePendingCompletions(): string[] {
    rejectInLocalIdentityPhase1A('agent.pendingCompletions');
    const chatIds = [...this.#pendingChatIds];
    this.#pendingChatIds.clear();
    return chatIds;
  }

  peekIdentityCompletions(scope: LocalIdentityScope): IdentityCompletion[] {
    assertLocalIdentityScope(scope);
    return [...this.#unseen.values()]
      .filter((record) => record.identityKey === scope.identityKey && isAccessible(record, scope))
      .map((record) => structuredClone(record));
  }

  /** Returns the record of an event. Throws `IDENTITY_OWNER_MISMATCH` unless it belongs to the identity. */
  authorizeIdentityCompletion(eventId: string, scope: LocalIdentityScope): IdentityCompletion {
    assertLocalIdentityScope(scope);
    const record = this.#unseen.get(eventId) ?? this.#seen.get(eventId)?.record;
    if (record?.identityKey !== scope.identityKey) {
      throw new LocalIdentityError('IDENTITY_OWNER_MISMATCH');
    }
    assertSubChatIdentityAccess(record.subChatId, scope, record.chatId);
    return { ...record };
  }

  /** Acknowledges all the events, or none if one of them belongs to another identity. */
  ackIdentityCompletions(eventIds: readonly string[], scope: LocalIdentityScope): void {
    const records = eventIds.map((id) => this.authorizeIdentityCompletion(id, scope));
    const acknowledgedAt = Date.now();
    for (const record of records) {
      if (this.#unseen.delete(record.eventId)) {
        this.#seen.set(record.eventId, { record, acknowledgedAt });
        notifyManagedConversationChanged(record.chatId, 'updated');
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
    assertSubChatIdentityAccess(record.subChatId, scope, record.chatId);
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
  desktopApiIpc.handle('app:get-pending-completions', z.tuple([]), () =>
    identityCompletions.takePendingCompletions(),
  );
  desktopApiIpc.handle(
    'app:ack-identity-completions',
    z.tuple([z.array(z.string()), localIdentityScopeSchema]),
    (_from, eventIds, scope) => identityCompletions.ackIdentityCompletions(eventIds, scope),
  );
}
