import { and, desc, eq, getTableColumns, inArray, lt, type SQL } from 'drizzle-orm';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { PRODUCT_DISPLAY_NAME } from '#shared/profile/product.ts';
import {
  type VoiceHistoryItem,
  type VoiceHistoryRetention,
  voiceHistoryRetentionSchema,
} from '#shared/voice/voice-words.ts';
import { voiceInputHistory } from '../schema.ts';

/** Whether the text reached the application that the user dictated into. */
export type VoiceInsertResult =
  | { ok: true; appName: string; method: string }
  | { ok: false; reason?: string };

type NewItem = Omit<VoiceHistoryItem, 'id' | 'createdAt'>;

export const RECENT_HISTORY_LIMIT = 100;
export const RECENT_HISTORY_MAX_AGE_MS = 30 * 24 * 60 * 60_000;
const CHAT_INPUT_INSERT_METHOD = 'chat_input';

const keptCounts: Record<VoiceHistoryRetention, number> = {
  recent: RECENT_HISTORY_LIMIT,
  last: 1,
  none: 0,
};

export const historyRetentionSetting = defineSetting({
  key: 'voiceInputHistoryRetention',
  schema: voiceHistoryRetentionSchema,
  default: 'recent',
  scope: 'identity',
});

const { identityKey, ...itemColumns } = getTableColumns(voiceInputHistory);
const { id, createdAt } = itemColumns;

/** Records a text that was inserted into another application. Returns null if the user keeps no history. */
export function recordVoiceInputHistory({
  rawText,
  finalText,
  targetAppName,
  insertResult,
}: {
  rawText: string;
  finalText: string;
  targetAppName?: string;
  insertResult: VoiceInsertResult;
}): VoiceHistoryItem | null {
  const texts = { rawText, finalText };
  if (insertResult.ok) {
    return record({
      ...texts,
      targetAppName: targetAppName ?? insertResult.appName,
      insertMethod: insertResult.method,
      insertStatus: 'inserted',
      errorMessage: null,
    });
  }
  return record({
    ...texts,
    targetAppName: targetAppName ?? null,
    insertMethod: 'clipboard',
    insertStatus: 'failed',
    errorMessage: insertResult.reason ?? null,
  });
}

/** Records a text that was dictated into the composer. Returns null if the user keeps no history. */
export function recordChatInputVoiceHistory(texts: {
  rawText: string;
  finalText: string;
}): VoiceHistoryItem | null {
  return record({
    rawText: texts.rawText,
    finalText: texts.finalText,
    targetAppName: PRODUCT_DISPLAY_NAME,
    insertMethod: CHAT_INPUT_INSERT_METHOD,
    insertStatus: 'inserted',
    errorMessage: null,
  });
}

/** Returns what the current identity has dictated, newest first. */
export function listVoiceInputHistory(): VoiceHistoryItem[] {
  return getDatabase()
    .select(itemColumns)
    .from(voiceInputHistory)
    .where(ownHistory())
    .orderBy(desc(createdAt), desc(id))
    .all();
}

/** Deletes what the retention does not allow to keep. */
export function pruneVoiceInputHistory(mode: VoiceHistoryRetention): void {
  const kept = keptCounts[mode];
  if (kept === 0) return clearVoiceInputHistory();
  writeTransaction(() => {
    if (mode === 'recent') {
      const oldest = new Date(Date.now() - RECENT_HISTORY_MAX_AGE_MS);
      deleteWhere(lt(createdAt, oldest));
    }
    const excess = listVoiceInputHistory().slice(kept);
    if (excess.length > 0)
      deleteWhere(
        inArray(
          id,
          excess.map((item) => item.id),
        ),
      );
  });
}

export function deleteVoiceInputHistoryItem(itemId: number): void {
  deleteWhere(eq(id, itemId));
}

export function clearVoiceInputHistory(): void {
  deleteWhere();
}

function record(item: NewItem): VoiceHistoryItem | null {
  const retention = getSetting(historyRetentionSetting);
  if (retention === 'none') {
    pruneVoiceInputHistory(retention);
    return null;
  }
  return writeTransaction(() => {
    const owner = requireChatIdentityScope().identityKey;
    const saved = getDatabase()
      .insert(voiceInputHistory)
      .values({ ...item, identityKey: owner })
      .returning(itemColumns)
      .get();
    pruneVoiceInputHistory(retention);
    return saved;
  });
}

function deleteWhere(condition?: SQL): void {
  getDatabase().delete(voiceInputHistory).where(and(ownHistory(), condition)).run();
}

function ownHistory(): SQL {
  return eq(identityKey, requireChatIdentityScope().identityKey);
}
