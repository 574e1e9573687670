import { eq } from 'drizzle-orm';
import { checkSubChatIdentityAccess, identityTransaction } from '#main/lib/data/ownership.ts';
import { parseExt, parseExtForUpdate } from '#main/lib/data/chats/ext.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { runMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import {
  type ModelExecutionRouteV2,
  type ModelThinking,
  readModelThinking,
} from '#shared/models/session-route.ts';
import { parseStoredRoutes, type StoredRoutes, withRoute } from './route-records.ts';

/** Everything that is stored about a conversation's model. */
export interface SessionRouteState {
  subChatId: string;
  sourceChatId: string;
  modelLevel: string | null;
  /** The engine's session. */
  sessionId: string | null;
  isCronChat: boolean;
  isAppAgentChat: boolean;
  ext: Record<string, unknown>;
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
      chatExt: chats.ext,
    })
    .from(subChats)
    .innerJoin(chats, eq(chats.id, subChats.chatId))
    .where(eq(subChats.id, subChatId))
    .get();
  if (!row) return undefined;
  const { sourceChatId, modelLevel, sessionId } = row;
  const ext = parseExt(row.ext);
  const { isCronChat, agentExecutionOwner } = parseExt(row.chatExt);
  const routes = parseStoredRoutes(ext);
  return {
    subChatId,
    sourceChatId,
    modelLevel,
    sessionId,
    isCronChat: Boolean(isCronChat),
    isAppAgentChat: Boolean(agentExecutionOwner),
    ext,
    routes,
    thinking: readModelThinking(ext.modelThinking),
    fingerprint: JSON.stringify([modelLevel, sessionId, routes, ext.pendingModelExecutionRouteV2]),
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
  writeModel(subChatId, route.modeKey, (ext) => withRoute(ext, route, thinking));
}

/** Stores a model selection that takes effect with the next turn. The route in force stays until then. */
export function writePendingSessionRoute(
  subChatId: string,
  route: ModelExecutionRouteV2,
  modelThinking: ModelThinking | undefined,
): void {
  writeModel(subChatId, route.modeKey, (ext) => ({
    ...ext,
    pendingModelExecutionRouteV2: route,
    modelThinking,
  }));
}

function writeModel(
  subChatId: string,
  modelLevel: string,
  change: (ext: Record<string, unknown>) => Record<string, unknown>,
): void {
  identityTransaction(() => {
    checkSubChatIdentityAccess(subChatId);
    const isThis = eq(subChats.id, subChatId);
    const row = getDatabase().select({ ext: subChats.ext }).from(subChats).where(isThis).get();
    // Throws for an unreadable record, which must not be overwritten.
    const ext = parseExtForUpdate(row?.ext);
    const changed = { modelLevel, ext: JSON.stringify(change(ext)) };
    runMetadataWrite(
      getDatabase(),
      'subChats',
      getDatabase().update(subChats).set(changed).where(isThis),
    );
  });
}
