import { eq } from 'drizzle-orm';
import { checkSubChatIdentityAccess, identityTransaction } from '#main/lib/data/ownership.ts';
import {
  agentExecutionOwner,
  isCronChat,
  modelFields,
} from '#main/lib/data/chats/core/chat-fields.ts';
import {
  type FieldValues,
  SubChatFields,
  updateSubChatFields,
} from '#main/lib/data/chats/core/define-chat-field.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { runMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import type { ModelExecutionRouteV2, ModelThinking } from '#shared/models/session-route.ts';
import { parseStoredRoutes, setRoute, type StoredRoutes } from './route-records.ts';

/** Everything that is stored about a conversation's model. */
export interface SessionRouteState {
  subChatId: string;
  sourceChatId: string;
  modelLevel: string | null;
  /** The engine's session. */
  sessionId: string | null;
  isCronChat: boolean;
  isAppAgentChat: boolean;
  /** What `routes` and `thinking` were parsed from. */
  stored: FieldValues<typeof modelFields>;
  routes: StoredRoutes;
  thinking?: ModelThinking;
  /** Changes whenever the model, the engine's session or a stored route does. */
  fingerprint: string;
}

/** Returns undefined if the conversation does not exist. */
export function readSessionModelExecutionRouteState(
  subChatId: string,
): SessionRouteState | undefined {
  if (!checkSubChatIdentityAccess(subChatId)) return undefined;
  const row = getDatabase()
    .select({
      sourceChatId: subChats.chatId,
      modelLevel: subChats.modelLevel,
      sessionId: subChats.sessionId,
      ext: subChats.ext,
      chat: { ext: chats.ext },
    })
    .from(subChats)
    .innerJoin(chats, eq(chats.id, subChats.chatId))
    .where(eq(subChats.id, subChatId))
    .get();
  if (!row) return undefined;
  const { chat, sourceChatId, modelLevel, sessionId } = row;
  const stored = new SubChatFields(row.ext).getAll(modelFields);
  const routes = parseStoredRoutes(stored);
  return {
    subChatId,
    sourceChatId,
    modelLevel,
    sessionId,
    isCronChat: isCronChat.read(chat) === true,
    isAppAgentChat: agentExecutionOwner.read(chat) !== undefined,
    stored,
    routes,
    thinking: stored.modelThinking,
    fingerprint: JSON.stringify([
      modelLevel,
      sessionId,
      routes,
      stored.pendingModelExecutionRouteV2,
    ]),
  };
}

export function getSessionModelExecutionRouteV2(
  subChatId: string,
): ModelExecutionRouteV2 | undefined {
  return readSessionModelExecutionRouteState(subChatId)?.routes.v2;
}

/** Stores the conversation's route, and leaves the other fields of its `ext` unchanged. */
export function writeSessionRoute(
  subChatId: string,
  route: ModelExecutionRouteV2,
  thinking: ModelThinking | undefined,
): void {
  writeModel(subChatId, route.modeKey, (fields) => setRoute(fields, route, thinking));
}

/** Stores a model selection that takes effect with the next turn. The route in force stays until then. */
export function writePendingSessionRoute(
  subChatId: string,
  route: ModelExecutionRouteV2,
  modelThinking: ModelThinking | undefined,
): void {
  writeModel(subChatId, route.modeKey, (fields) => {
    fields.set(modelFields.pendingModelExecutionRouteV2, route);
    fields.set(modelFields.modelThinking, modelThinking);
  });
}

function writeModel(
  subChatId: string,
  modelLevel: string,
  change: (fields: SubChatFields) => void,
): void {
  identityTransaction(() => {
    checkSubChatIdentityAccess(subChatId);
    updateSubChatFields(subChatId, change);
    const statement = getDatabase().update(subChats).set({ modelLevel });
    runMetadataWrite(getDatabase(), 'subChats', statement.where(eq(subChats.id, subChatId)));
  });
}
