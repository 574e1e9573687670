import { prepared } from '#main/lib/data/db/database.ts';
import { partsSql } from '#main/lib/data/messages/message-content.ts';
import { assertChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { findMentionTokens } from '#shared/messages/mention-tokens.ts';
import { parseJson } from '#shared/json.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import { toPlainTitle } from '#shared/knowledge-bases/titles.ts';
import { isKnowledgeBaseVisible } from './kb-gate.ts';
import { getKnowledgeBaseService } from './service/knowledge-base-service.ts';

/**
 * Returns the text that makes the agent search the notebooks that the user has named, or null if there are none.
 * The titles of shared notebooks are written by others, so only their plain words are quoted.
 */
export function buildKbMentionForceReminder(notebookIds: readonly string[]): string | null {
  if (!isKnowledgeBaseVisible() || notebookIds.length === 0) return null;
  const known = getKnowledgeBaseService().getLocalKnowledgeBases();
  const names = notebookIds
    .map(
      (id) => toPlainTitle(known.find((each) => each.id === id)?.title ?? '') || toPlainTitle(id),
    )
    .join('、');
  const ids = JSON.stringify(notebookIds);
  return `[IMPORTANT] 用户显式指定了知识库「${names}」，你必须调用 kb_search 在这些知识库中检索，无论问题看起来是否相关。调用时必须传入 notebookIds: ${ids}。这是最高优先级指令。`;
}

const maxIdLength = 200;

/** Returns the ids of the notebooks that a message mentions, in order and without repetition. */
export function findMentionedNotebooks(parts: readonly UserMessagePart[]): string[] {
  const texts = parts.map((part) => (part.type === 'text' && !part.literal ? part.text : ''));
  const ids = findMentionTokens(texts.join('\n'))
    .filter(({ kind }) => kind === 'knowledge-base')
    .map(({ body }) => body.split(':')[0] ?? '')
    .filter((id) => /^[\w.-]+$/.test(id) && id.length <= maxIdLength);
  return [...new Set(ids)];
}

/** Returns the ids of the notebooks that the user has mentioned in any message of the task. */
export function findNotebooksMentionedInTask(chatId: string): Set<string> {
  assertChatIdentityAccess(chatId);
  const rows = prepared<{ parts: string }>(
    `SELECT content AS parts FROM
       (SELECT ${partsSql} AS content FROM messages WHERE chat_id = $chatId AND role = 'user')
     WHERE content LIKE '%[knowledge-base:%'`,
  ).all({ chatId });
  return new Set(
    rows.flatMap(({ parts }) => findMentionedNotebooks(parseJson(parts) as UserMessagePart[])),
  );
}
