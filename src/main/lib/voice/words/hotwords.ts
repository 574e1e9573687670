import { and, asc, desc, eq, getTableColumns, inArray, type SQL } from 'drizzle-orm';
import * as z from 'zod';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { CodedError } from '#shared/errors.ts';
import { maxHotwordLength, type VoiceHotword } from '#shared/voice/voice-words.ts';
import { voiceInputHotwords } from '../schema.ts';

export interface VoiceHotwordMatch {
  id: number;
  text: string;
  /** How often the recognised text contains the word. */
  count: number;
}

/** The most words that one identity has. Speech servers read only some hundred tokens of hints. */
export const VOICE_INPUT_HOTWORD_LIMIT = 100;

export const hotwordsEnabledSetting = defineSetting({
  key: 'voiceInputHotwordsEnabled',
  schema: z.boolean(),
  default: true,
  scope: 'identity',
});

const { identityKey, normalizedText, ...itemColumns } = getTableColumns(voiceInputHotwords);
const { id, createdAt, updatedAt } = itemColumns;

// Hot words are names that the user dictates, so the log has only their ids.
const log = createCategoryLogger('VoiceWords');

/** Returns the words that the speech server is told to expect, last used first. */
export function getEnabledVoiceInputHotwords(limit = VOICE_INPUT_HOTWORD_LIMIT): string[] {
  if (!getSetting(hotwordsEnabledSetting)) return [];
  pruneVoiceInputHotwords();
  return listVoiceInputHotwords()
    .filter((hotword) => hotword.enabled)
    .slice(0, limit)
    .map(({ text }) => text);
}

/** Returns all words of the current identity, last used first. */
export function listVoiceInputHotwords(): VoiceHotword[] {
  return getDatabase()
    .select(itemColumns)
    .from(voiceInputHotwords)
    .where(ownHotwords())
    .orderBy(desc(updatedAt), desc(createdAt), desc(id))
    .all();
}

/** Adds a word, or enables the one that differs only in case and spacing, which then gets this spelling. */
export function addVoiceInputHotword(input: string, source = 'manual'): VoiceHotword {
  const text = normalizeHotwordText(input);
  if (text === '') throw new CodedError('INVALID_INPUT', { message: 'Hotword text is empty' });
  if (text.length > maxHotwordLength) {
    throw new CodedError('INVALID_INPUT', { message: 'Hotword text is too long' });
  }
  const now = new Date();
  const owner = requireChatIdentityScope().identityKey;
  const saved = getDatabase()
    .insert(voiceInputHotwords)
    .values({
      identityKey: owner,
      text,
      normalizedText: normalizeHotwordKey(text),
      source,
      createdAt: now,
      updatedAt: now,
    })
    .onConflictDoUpdate({
      target: [identityKey, normalizedText],
      set: { text, enabled: true, updatedAt: now },
    })
    .returning(itemColumns)
    .get();
  log.info('Voice hotword saved', { id: saved.id, source: saved.source });
  pruneVoiceInputHotwords();
  return saved;
}

/** Notes which words the recognised text contains, so that the words in use are kept. */
export function recordVoiceInputHotwordUsage(
  input: string,
  { sessionId }: { sessionId: string },
): VoiceHotwordMatch[] {
  const text = normalizeHotwordText(input);
  if (text === '') {
    log.info('Voice hotword usage skipped', { sessionId, reason: 'empty_text' });
    return [];
  }
  const matches = listVoiceInputHotwords()
    .filter((hotword) => hotword.enabled)
    .map((hotword) => ({
      id: hotword.id,
      text: hotword.text,
      count: countVoiceInputHotwordOccurrences(text, hotword.text),
    }))
    .filter(({ count }) => count > 0);
  const ids = matches.map((match) => match.id);
  if (ids.length > 0) {
    getDatabase()
      .update(voiceInputHotwords)
      .set({ updatedAt: new Date() })
      .where(and(ownHotwords(), inArray(id, ids)))
      .run();
  }
  log.info('Voice hotword usage recorded', {
    sessionId,
    textLength: text.length,
    matched: ids.length,
    occurrences: matches.reduce((sum, { count }) => sum + count, 0),
    ids,
  });
  pruneVoiceInputHotwords();
  return matches;
}

/** Deletes the words that have not been used for longest, also disabled ones, and returns them. */
export function pruneVoiceInputHotwords(limit = VOICE_INPUT_HOTWORD_LIMIT): VoiceHotword[] {
  return writeTransaction(() => {
    const rows = getDatabase()
      .select(itemColumns)
      .from(voiceInputHotwords)
      .where(ownHotwords())
      .orderBy(asc(updatedAt), asc(createdAt), asc(id))
      .all();
    const evicted = rows.slice(0, Math.max(0, rows.length - limit));
    if (evicted.length === 0) return [];
    const ids = evicted.map((row) => row.id);
    getDatabase()
      .delete(voiceInputHotwords)
      .where(and(ownHotwords(), inArray(id, ids)))
      .run();
    log.info('Voice hotword LRU pruned', {
      limit,
      removed: evicted.length,
      hotwords: evicted.map((row) => ({
        id: row.id,
        source: row.source,
        updatedAt: row.updatedAt.toISOString(),
      })),
    });
    return evicted;
  });
}

export function setVoiceInputHotwordEnabled(hotwordId: number, isEnabled: boolean): void {
  getDatabase()
    .update(voiceInputHotwords)
    .set({ enabled: isEnabled })
    .where(and(ownHotwords(), eq(id, hotwordId)))
    .run();
}

export function deleteVoiceInputHotword(hotwordId: number): void {
  getDatabase()
    .delete(voiceInputHotwords)
    .where(and(ownHotwords(), eq(id, hotwordId)))
    .run();
}

export function clearVoiceInputHotwords(): void {
  getDatabase().delete(voiceInputHotwords).where(ownHotwords()).run();
}

/** Counts the word regardless of case. "AI" is not in "said", but it is in "用AI写". */
export function countVoiceInputHotwordOccurrences(text: string, hotword: string): number {
  const word = toComparable(hotword);
  if (word === '') return 0;
  const escaped = word.replaceAll(/[$()*+.?[\\\]^{|}]/g, String.raw`\$&`);
  const start = /^[\da-z]/.test(word) ? '(?<![0-9a-z])' : '';
  const end = /[\da-z]$/.test(word) ? '(?![0-9a-z])' : '';
  return toComparable(text).match(new RegExp(start + escaped + end, 'g'))?.length ?? 0;
}

/** Two spellings with the same key are the same word. */
export function normalizeHotwordKey(text: string): string {
  return toComparable(text).replaceAll(' ', '');
}

function normalizeHotwordText(text: string): string {
  return text
    .normalize('NFC')
    .replaceAll(/[\s\p{Cc}]+/gu, ' ')
    .trim();
}

function toComparable(text: string): string {
  return normalizeHotwordText(text.normalize('NFKC')).toLowerCase();
}

function ownHotwords(): SQL {
  return eq(identityKey, requireChatIdentityScope().identityKey);
}
