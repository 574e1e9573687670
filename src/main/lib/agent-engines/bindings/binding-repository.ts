import { eq } from 'drizzle-orm';
import * as z from 'zod';
import { modelFields } from '#main/lib/data/chats/core/chat-fields.ts';
import {
  defineSubChatField,
  SubChatFields,
  updateSubChatFields,
} from '#main/lib/data/chats/core/define-chat-field.ts';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { runMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import { checkSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { CodedError, hasErrorCode } from '#shared/errors.ts';
import { parseStoredRoutes, type StoredRoutes } from '../session-routes/route-records.ts';
import {
  type BindingHistory,
  parseEngineSessionBinding,
  parseEngineSessionCandidate,
} from './binding-records.ts';

/** Reports that the stored state has moved on, or that another user has signed in. */
export class EngineSessionBindingConflictError extends CodedError {
  constructor() {
    super('ENGINE_SESSION_BINDING_CONFLICT');
  }
}

// The values are unchecked, because the revision compares them as they are stored.
const bindingFields = {
  binding: defineSubChatField({
    name: 'engineSessionBindingV1',
    schema: z.unknown(),
    sync: false,
  }),
  candidate: defineSubChatField({
    name: 'engineSessionCandidateV1',
    schema: z.unknown(),
    sync: false,
  }),
  modelSwitchOrigin: defineSubChatField({
    name: 'openCodeModelSwitchOrigin',
    schema: z.unknown(),
    sync: false,
  }),
};

interface BindingVersion {
  subChatId: string;
  hostSessionId: string | null;
  routeFingerprint: string;
  revision: string;
}

export interface BindingState extends BindingVersion, BindingHistory {
  route: StoredRoutes['v2'] | StoredRoutes['v1'];
}

export function isSameBindingVersion(one: BindingVersion, other: BindingVersion): boolean {
  return (
    one.hostSessionId === other.hostSessionId &&
    one.routeFingerprint === other.routeFingerprint &&
    one.revision === other.revision
  );
}

/** Keeps bindings in the conversation's `ext` column, with optimistic concurrency. */
export class EngineSessionBindingRepository {
  /** Returns undefined if the current identity has no such conversation. */
  read(subChatId: string): BindingState | undefined {
    const row = readRow(subChatId);
    if (!row) return undefined;
    const fields = new SubChatFields(row.ext);
    const { v1, v2 } = parseStoredRoutes(fields.getAll(modelFields));
    const route = v2 ?? v1;
    const { binding, candidate, modelSwitchOrigin } = fields.getAll(bindingFields);
    return {
      subChatId,
      hostSessionId: row.sessionId,
      route,
      // The rest only says how and when the route was found, which changes if the user chooses the same model again.
      routeFingerprint: canonicalJsonDigest([
        route?.harness,
        route?.modeKey,
        route?.modelId,
        route?.apiProtocol,
      ]),
      revision: JSON.stringify([binding, candidate, modelSwitchOrigin]),
      binding: parseEngineSessionBinding(binding),
      candidate: parseEngineSessionCandidate(candidate),
      modelSwitchOrigin,
    };
  }

  assertCurrent(expected: BindingVersion): void {
    const current = this.read(expected.subChatId);
    if (!current || !isSameBindingVersion(current, expected)) {
      throw new EngineSessionBindingConflictError();
    }
  }

  /** Replaces the three stored values. Throws `EngineSessionBindingConflictError` if `expected` is stale. */
  save(expected: BindingVersion, history: BindingHistory): BindingState {
    const { subChatId } = expected;
    return writeTransaction(() => {
      this.assertCurrent(expected);
      updateSubChatFields(subChatId, (fields) => fields.setAll(bindingFields, history));
      const update = getDatabase().update(subChats).set({ updatedAt: new Date() });
      runMetadataWrite(getDatabase(), 'subChats', update.where(eq(subChats.id, subChatId)));
      return this.read(subChatId)!;
    });
  }
}

function readRow(subChatId: string): { sessionId: string | null; ext: string | null } | undefined {
  try {
    if (!checkSubChatIdentityAccess(subChatId)) return undefined;
  } catch (error) {
    if (hasErrorCode(error, 'IDENTITY_OWNER_MISMATCH')) return undefined;
    throw error;
  }
  return getDatabase()
    .select({ sessionId: subChats.sessionId, ext: subChats.ext })
    .from(subChats)
    .where(eq(subChats.id, subChatId))
    .get();
}
