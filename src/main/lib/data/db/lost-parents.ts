import type Database from 'better-sqlite3';

interface Owner {
  identityKey: string | null;
  sessionNamespace: string;
}

/**
 * Recreates lost chats and sub-chats from their messages, so that one damaged page does not orphan a whole history. The
 * damaged database must be attached as `damaged`.
 */
export function restoreLostParents(client: Database.Database): void {
  client.exec(`
    INSERT INTO sub_chats (id, chat_id, created_at, updated_at)
      SELECT sub_chat_id, chat_id, min(created_at), max(updated_at) FROM messages
      WHERE sub_chat_id NOT IN (SELECT id FROM sub_chats) GROUP BY sub_chat_id`);
  const lost = client
    .prepare<[], string>(
      'SELECT DISTINCT chat_id FROM sub_chats WHERE chat_id NOT IN (SELECT id FROM chats)',
    )
    .pluck()
    .all();
  if (lost.length === 0) return;
  const owners = readOwnersFromIndexes(client);
  const onlyIdentity = findOnlyIdentity(client, owners.values());
  const restore = client.prepare(`
    INSERT INTO chats (id, identity_key, session_namespace, name, created_at, updated_at)
      SELECT chat_id, $identityKey, $sessionNamespace, max(name), min(created_at), max(updated_at)
      FROM sub_chats WHERE chat_id = $chatId`);
  client.transaction(() => {
    for (const chatId of lost) {
      const { identityKey = onlyIdentity, sessionNamespace = 'standard' } =
        owners.get(chatId) ?? {};
      restore.run({ chatId, identityKey, sessionNamespace });
    }
  })();
}

/** The indexes of `chats` are stored apart from its rows, and together they hold the owner of each chat. */
function readOwnersFromIndexes(client: Database.Database): Map<string, Owner> {
  const ids = readIndex<{ rowId: number; id: string }>(
    client,
    'SELECT rowid AS rowId, id FROM damaged.chats INDEXED BY sqlite_autoindex_chats_1 ORDER BY id',
  );
  const owners = readIndex<Owner & { rowId: number }>(
    client,
    `SELECT rowid AS rowId, identity_key AS identityKey, session_namespace AS sessionNamespace
     FROM damaged.chats INDEXED BY chats_owner ORDER BY identity_key`,
  );
  const ownerOfRow = new Map(owners.map(({ rowId, ...owner }) => [rowId, owner]));
  return new Map(
    ids.flatMap(({ rowId, id }) => {
      const owner = ownerOfRow.get(rowId);
      return owner ? [[id, owner]] : [];
    }),
  );
}

/** Reads an index from both ends up to its damaged pages. */
function readIndex<Row>(client: Database.Database, query: string): Row[] {
  const rows: Row[] = [];
  for (const direction of ['ASC', 'DESC']) {
    try {
      for (const row of client.prepare<[], Row>(`${query} ${direction}`).iterate()) rows.push(row);
      return rows;
    } catch {
      // The other direction reaches the pages behind the damaged one.
    }
  }
  return rows;
}

/**
 * Returns the database's identity if it has only one. A chat of unknown owner must never appear in another account, so
 * among several it stays hidden.
 */
function findOnlyIdentity(client: Database.Database, owners: Iterable<Owner>): string | null {
  const identities = new Set(Array.from(owners, ({ identityKey }) => identityKey));
  const tables = client
    .prepare<[], string>(
      `SELECT tables.name FROM main.sqlite_schema AS tables, pragma_table_info(tables.name) AS columns
       WHERE tables.type = 'table' AND columns.name = 'identity_key'`,
    )
    .pluck()
    .all();
  for (const table of tables) {
    const found = client
      .prepare<[], string | null>(`SELECT DISTINCT identity_key FROM main."${table}"`)
      .pluck()
      .all();
    for (const identity of found) identities.add(identity);
  }
  identities.delete(null);
  return identities.size === 1 ? [...identities][0]! : null;
}
