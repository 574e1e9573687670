import { sql, type SQL } from 'drizzle-orm';
import { getCurrentSessionNamespace } from '#main/lib/data/chats/core/session-namespace.ts';
import { getDatabase, prepared } from '#main/lib/data/db/database.ts';
import { partsSql } from '#main/lib/data/messages/message-content.ts';
import { chatIdentityCondition } from '#main/lib/data/ownership.ts';
import { readArtifactProjection } from '#main/lib/data/session-history/artifact-projection.ts';

interface VisibleSession {
  id: string;
  name: string | null;
  chatName: string | null;
  createdAt: number;
}

export interface DeliveredFile {
  path: string;
  /** False for a file of the user's own. */
  isCreated: boolean;
}

/** Finds the conversations of the running operation's identity, and the files that they produced. */
export class ArtifactDeliveryRepository {
  /** Returns a query for `sub_chat_id`, `chat_id` and `session_name` of every visible conversation. */
  visibleSessionsQuery(namespace = getCurrentSessionNamespace()): SQL {
    return sql`SELECT sub_chats.id AS sub_chat_id, chats.id AS chat_id,
      coalesce(sub_chats.name, chats.name) AS session_name ${fromVisible(namespace)}`;
  }

  list(
    afterSubChatId = '',
    onlySubChatId?: string,
    namespace = getCurrentSessionNamespace(),
  ): VisibleSession[] {
    const only = onlySubChatId === undefined ? sql`` : sql`AND sub_chats.id = ${onlySubChatId}`;
    return getDatabase().all(sql`
      SELECT sub_chats.id, sub_chats.name, chats.name AS chatName, sub_chats.created_at AS createdAt
      ${fromVisible(namespace)} AND sub_chats.id > ${afterSubChatId} ${only}
      ORDER BY sub_chats.id LIMIT 200`);
  }

  /** Returns the files that a conversation created or presented. Those that it only edited are left out. */
  listFiles(subChatId: string): DeliveredFile[] {
    const cards = prepared<{ path: string; kind: string | null; disposition: string }>(
      `SELECT part.value ->> '$.path' AS path, part.value ->> '$.metadata.kind' AS kind,
         part.value ->> '$.disposition' AS disposition
       FROM messages, json_each(${partsSql}) AS part
       WHERE sub_chat_id = $subChatId AND role = 'assistant' AND instr(${partsSql}, '"artifact"') > 0
         AND part.value ->> '$.type' = 'artifact' AND part.value ->> '$.path' IS NOT NULL
         AND part.value ->> '$.metadata.isRemoved' IS NULL
       ORDER BY sequence, part.key`,
    ).all({ subChatId });
    // The first card says whose file it is: a user's document stays theirs, even if the agent replaces it later.
    const firstKinds = new Map(cards.toReversed().map(({ path, kind }) => [path, kind]));
    const shown = cards.filter(
      ({ disposition, kind }) => disposition === 'published' || kind === 'created',
    );
    // Older messages have no cards, only the tool calls.
    const { artifacts, presentedPaths } = readArtifactProjection(subChatId, { repoRoot: '' });
    const created = artifacts.filter(({ isNew }) => isNew).map(({ filePath }) => filePath);
    const paths = new Set([...shown.map(({ path }) => path), ...presentedPaths, ...created]);
    return Array.from(paths, (path) => ({
      path,
      isCreated: firstKinds.has(path) ? firstKinds.get(path) === 'created' : created.includes(path),
    }));
  }
}

function fromVisible(namespace: string): SQL {
  return sql`FROM sub_chats JOIN chats ON chats.id = sub_chats.chat_id
    WHERE chats.deleted_at IS NULL AND chats.session_namespace = ${namespace} AND ${chatIdentityCondition()}`;
}
