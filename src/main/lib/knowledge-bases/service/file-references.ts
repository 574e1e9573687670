import { pathToFileURL } from 'node:url';
import { prepared } from '#main/lib/data/db/database.ts';
import { partsSql, searchableTextSql } from '#main/lib/data/messages/message-content.ts';
import { assertChatIdentityAccess, assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';

/** Returns whether a message of the conversation, or of the whole task, contains the path. */
export function isFilePathReferencedByConversation(
  path: string,
  { chatId, subChatId }: { chatId: string; subChatId?: string },
): boolean {
  if (!path) return false;
  if (subChatId) assertSubChatIdentityAccess(subChatId, undefined, chatId);
  else assertChatIdentityAccess(chatId);
  const variants = getPathReferenceVariants(path);
  const rows = prepared<{ parts: string | null; searchableText: string | null }>(
    `SELECT ${partsSql} AS parts, ${searchableTextSql()} AS searchableText FROM messages
     WHERE chat_id = $chatId AND sub_chat_id = coalesce($subChatId, sub_chat_id)`,
  ).iterate({ chatId, subChatId: subChatId ?? null });
  for (const { parts, searchableText } of rows) {
    const text = `${parts ?? ''}\n${searchableText ?? ''}`;
    const normalized = normalizePathForReference(text);
    if (variants.some((variant) => text.includes(variant) || normalized.includes(variant))) {
      return true;
    }
  }
  return false;
}

/** Returns the forms in which a message can hold a path: as typed, in JSON, with slashes, and as a URL. */
export function getPathReferenceVariants(path: string): string[] {
  const slashed = normalizePathForReference(path);
  const isWindows = /^[a-z]:\//i.test(slashed);
  const url = isWindows ? `file:///${encodeURI(slashed)}` : pathToFileURL(slashed).href;
  return [...new Set([path, JSON.stringify(path).slice(1, -1), slashed, url])];
}

/** Writes every separator as a single slash, also where JSON has doubled a backslash. */
export function normalizePathForReference(text: string): string {
  return text.replaceAll(/\\+/g, '/');
}
