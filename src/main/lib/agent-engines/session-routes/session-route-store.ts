import { eq } from 'drizzle-orm';
import { checkSubChatIdentityAccess, identityTransaction } from '#main/lib/data/ownership.ts';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { runMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import {
  type ModelExecutionHarness,
  type ModelExecutionRouteV2,
  type ModelThinking,
  readModelExecutionRouteV2,
  readModelThinking,
  toModelExecutionRouteV1,
} from '#shared/models/session-route.ts';
import { readModelExecutionRouteV1 } from '#shared/profile/model-route.ts';
import { ModelCatalogError } from '../models/model-catalog-error.ts';

/** What a conversation remembers of its model. */
export interface SessionRouteState {
  /** The model as the user chose it. */
  modeKey: string | null;
  /** The engine that has the history of the conversation, and so has to go on with it. */
  harness: ModelExecutionHarness;
  route?: ModelExecutionRouteV2;
  /** It began before there were routes. */
  isLegacy: boolean;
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
  const ext = readExt(row.ext);
  const route = readModelExecutionRouteV2(ext.modelExecutionRouteV2);
  const older = route ?? readModelExecutionRouteV1(ext.modelExecutionRoute);
  if (!older && (ext.modelExecutionRouteV2 || ext.modelExecutionRoute)) {
    throw new ModelCatalogError(
      'model_route_upgrade_failed',
      'Persisted model execution route is invalid',
    );
  }
  return {
    modeKey: older?.modeKey ?? row.modelLevel,
    harness: older?.harness ?? 'dovri-cli',
    route,
    isLegacy: !older || (older.version === 1 && older.source === 'legacy'),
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

export function withRoute(
  ext: Record<string, unknown>,
  route: ModelExecutionRouteV2,
  modelThinking: ModelThinking | undefined,
): Record<string, unknown> {
  return {
    ...ext,
    modelExecutionRoute: toModelExecutionRouteV1(route),
    modelExecutionRouteV2: route,
    modelThinking,
  };
}

function readExt(text: string | null | undefined): Record<string, unknown> {
  const ext = parseJson(text ?? '{}');
  return isRecord(ext) ? ext : {};
}
