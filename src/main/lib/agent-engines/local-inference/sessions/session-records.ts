import { and, asc, eq, or, sql } from 'drizzle-orm';
import * as z from 'zod';
import { modelFields } from '#main/lib/data/chats/core/chat-fields.ts';
import {
  defineSubChatField,
  SubChatFields,
  updateSubChatFields,
} from '#main/lib/data/chats/core/define-chat-field.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import {
  LOCAL_MODEL_SESSION_PHASES,
  type LocalModelSessionOwner,
  type LocalModelSessionState,
} from '#shared/local-inference/session.ts';
import { isLocalInferenceModeKey } from '../../models/local-model.ts';
import { parseStoredRoutes } from '../../session-routes/route-records.ts';

/** How far the conversation has got with the model on this device. */
const localModelSession = defineSubChatField<LocalModelSessionState>({
  name: 'localModelSession',
  schema: z.object({
    phase: z.enum(LOCAL_MODEL_SESSION_PHASES),
    startedAt: z.string().optional(),
    endingStartedAt: z.string().optional(),
  }),
  sync: false,
});

export interface ContinuationRecord {
  /** The conversation that this one continues on a newer model. */
  sourceSubChatId: string;
  targetModelId: string;
  accepted: boolean;
}

/** Set in a conversation that continues another one on a newer model of this device. */
const localModelContinuation = defineSubChatField<ContinuationRecord>({
  name: 'localModelContinuation',
  schema: z.object({
    sourceSubChatId: z.string().min(1),
    targetModelId: z.string().min(1),
    accepted: z.boolean(),
  }),
  sync: false,
});

export interface SessionRecord {
  id: string;
  chat: Pick<typeof chats.$inferSelect, 'id' | 'archivedAt' | 'deletedAt' | 'ext'>;
  updatedAt: Date | null;
  isLocal: boolean;
  /** The id of the local model. */
  modelId?: string;
  state?: LocalModelSessionState;
  continuation?: ContinuationRecord;
  /** True also if the stored continuation cannot be read. */
  isContinuation: boolean;
}

/** The server ends with the application, and with it the sessions that an earlier run was still ending. */
const runStartedAt = new Date(performance.timeOrigin).toISOString();

const { id, updatedAt, ext } = subChats;
const columns = {
  id,
  updatedAt,
  ext,
  chat: { id: chats.id, archivedAt: chats.archivedAt, deletedAt: chats.deletedAt, ext: chats.ext },
};

/** Returns undefined if the conversation does not exist. The caller checks who owns it. */
export function readSessionRecord(subChatId: string): SessionRecord | undefined {
  const row = selectSessions().where(eq(id, subChatId)).get();
  return row && toSessionRecord(row);
}

/** Lists the conversations of the chat that run on the model on this device. */
export function listLocalSessionsOfChat(chatId: string): SessionRecord[] {
  const rows = selectSessions().where(eq(subChats.chatId, chatId)).all();
  return rows.map(toSessionRecord).filter(({ isLocal }) => isLocal);
}

interface SessionOwner extends LocalModelSessionOwner {
  identityKey: string | null;
  /** True if the task was archived or deleted before this run of the application, which ended the server. */
  isLeftOver: boolean;
}

/** Returns the conversation that holds the model, whichever identity it belongs to. */
export function readSessionOwner(): SessionOwner | undefined {
  const phase = localModelSession.memberSql('phase');
  const endingSince = sql`coalesce(${localModelSession.memberSql('endingStartedAt')}, ${runStartedAt})`;
  const row = getDatabase()
    .select({
      subChatId: id,
      chatId: chats.id,
      chatName: chats.name,
      name: subChats.name,
      identityKey: chats.identityKey,
      archivedAt: chats.archivedAt,
      deletedAt: chats.deletedAt,
    })
    .from(subChats)
    .innerJoin(chats, eq(chats.id, subChats.chatId))
    .where(
      or(eq(phase, 'active'), and(eq(phase, 'ending'), sql`${endingSince} >= ${runStartedAt}`)),
    )
    .orderBy(asc(localModelSession.memberSql('startedAt')))
    .get();
  if (!row) return undefined;
  const { chatName, name, archivedAt, deletedAt, ...owner } = row;
  const removedAt = archivedAt ?? deletedAt;
  const isLeftOver = removedAt !== null && removedAt.toISOString() < runStartedAt;
  return { ...owner, name: chatName || name || '', isLeftOver };
}

export function writeSessionState(subChatId: string, state: LocalModelSessionState): void {
  updateSubChatFields(subChatId, (fields) => fields.set(localModelSession, state));
}

export function writeContinuation(subChatId: string, continuation: ContinuationRecord): void {
  updateSubChatFields(subChatId, (fields) => fields.set(localModelContinuation, continuation));
}

function selectSessions() {
  return getDatabase()
    .select(columns)
    .from(subChats)
    .innerJoin(chats, eq(chats.id, subChats.chatId));
}

type SessionRow = NonNullable<ReturnType<ReturnType<typeof selectSessions>['get']>>;

function toSessionRecord({ ext: stored, ...row }: SessionRow): SessionRecord {
  const fields = new SubChatFields(stored);
  const { v1, v2 } = parseStoredRoutes(fields.getAll(modelFields));
  const route = v2 ?? v1;
  const isLocal = isLocalInferenceModeKey(route?.modeKey);
  const state = fields.get(localModelSession);
  const isInterrupted =
    state?.phase === 'ending' && (state.endingStartedAt ?? runStartedAt) < runStartedAt;
  return {
    ...row,
    isLocal,
    modelId: isLocal ? route?.modelId : undefined,
    state: isInterrupted ? { ...state, phase: 'ended' } : state,
    continuation: fields.get(localModelContinuation),
    isContinuation: fields.has(localModelContinuation),
  };
}
