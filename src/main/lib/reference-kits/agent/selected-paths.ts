import path from 'node:path';
import { prepared } from '#main/lib/data/db/database.ts';
import { partsSql } from '#main/lib/data/messages/message-content.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { listMentionedFiles } from '#shared/messages/mention-tokens.ts';

interface SelectingMessage {
  role: string;
  parts: readonly unknown[];
}

/** Returns the files that the user has attached to the messages or mentioned in them, as absolute paths. */
export function selectedPaths(messages: readonly SelectingMessage[]): string[] {
  const paths = messages
    .filter(({ role }) => role === 'user')
    .flatMap(({ parts }) => parts.filter(isRecord).flatMap(pathsOfPart));
  return [...new Set(paths.filter((file) => typeof file === 'string' && path.isAbsolute(file)))];
}

function pathsOfPart(part: Record<string, unknown>): string[] {
  const { type, data, text, fileReferences, literal, quoted } = part;
  const readPath = (value: unknown): string[] =>
    isRecord(value) && typeof value.filePath === 'string' ? [value.filePath] : [];
  if (type === 'data-file' || type === 'data-image') return readPath(data);
  if (type !== 'text') return [];
  const references = Array.isArray(fileReferences) ? fileReferences.flatMap(readPath) : [];
  // Typed, pasted and forwarded text may only look like a mention.
  if (typeof text !== 'string' || literal === true || quoted === true) return references;
  return [...references, ...listMentionedFiles(text).map(({ path: file }) => file)];
}

/**
 * Returns the files that the user has selected in a conversation. Only messages that were sent from a desktop window
 * count: those from chat platforms, phones and applications may have been written by somebody else.
 */
export function listSelectedPaths(subChatId: string): string[] {
  assertSubChatIdentityAccess(subChatId);
  const rows = prepared<{ parts: string }>(
    `SELECT ${partsSql} AS parts FROM messages
     JOIN agent_turn_inputs AS input
       ON input.sub_chat_id = messages.sub_chat_id AND input.message_id = messages.message_id
     WHERE messages.sub_chat_id = $subChatId AND role = 'user' AND input.source = 'desktop'
     ORDER BY sequence`,
  ).all({ subChatId });
  const messages = rows.map(({ parts }) => {
    const read = parseJson(parts);
    return { role: 'user', parts: Array.isArray(read) ? (read as unknown[]) : [] };
  });
  return selectedPaths(messages);
}
