import { eq } from 'drizzle-orm';
import { checkSubChatIdentityAccess, identityTransaction } from '#main/lib/data/ownership.ts';
import { parseExt } from '#main/lib/data/chats/ext.ts';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { runMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import {
  type ModelExecutionRouteV2,
  type ModelThinking,
  readModelExecutionRouteV2,
  readModelThinking,
} from '#shared/models/session-route.ts';
import { withRoute } from './route-records.ts';

/** What a conversation remembers of its model. */
export interface SessionRouteState {
  modelLevel: string | null;
  ext: Record<string, unknown>;
  route?: ModelExecutionRouteV2;
  thinking?: ModelThinking;
}

/** Undefined when there is no such sub-chat. One from before there were routes has none. */
export function readSessionModelExecutionRouteState(
  subChatId: string,
): SessionRouteState | undefined {
  if (!checkSubChatIdentityAccess(subChatId)) return undefined;
  const row = getDatabase()
    .select({ modelLevel: subChats.modelLevel, ext: subChats.ext })
    .from(subChats)
    .where(eq(subChats.id, subChatId))
    .get();
  if (!row) return undefined;
  const ext = parseExt(row.ext);
  return {
    modelLevel: row.modelLevel,
    ext,
    route: readModelExecutionRouteV2(ext.modelExecutionRouteV2),
    thinking: readModelThinking(ext.modelThinking),
  };
}

export function getSessionModelExecutionRouteV2(
  subChatId: string,
): ModelExecutionRouteV2 | undefined {
  return readSessionModelExecutionRouteState(subChatId)?.route;
}

/** Keeps the route with the conversation. The other members of its record stay as they are. */
export function writeSessionRoute(
  subChatId: string,
  route: ModelExecutionRouteV2,
  thinking: ModelThinking | undefined,
): void {
  identityTransaction(() => {
    checkSubChatIdentityAccess(subChatId);
    const isThis = eq(subChats.id, subChatId);
    const row = getDatabase().select({ ext: subChats.ext }).from(subChats).where(isThis).get();
    // What cannot be read must not be written over.
    const ext = JSON.parse(row?.ext || '{}') as Record<string, unknown>;
    const changed = {
      modelLevel: route.modeKey,
      ext: JSON.stringify(withRoute(ext, route, thinking)),
    };
    runMetadataWrite('subChats', getDatabase().update(subChats).set(changed).where(isThis));
  });
}
