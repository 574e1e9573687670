import { and, count, eq, notInArray } from 'drizzle-orm';
import { getDatabase, prepared, writeTransaction } from '#main/lib/data/db/database.ts';
import type { KnowledgeBase } from '#shared/knowledge-bases/records.ts';
import { knowledgeBases } from '../schema.ts';

/** Whose notebooks are cached. A user has other notebooks in each of their organisations. */
export interface NotebookOwner {
  identityKey: string;
  ownerId: string;
}

const ownedBy = ({ identityKey, ownerId }: NotebookOwner) =>
  and(eq(knowledgeBases.identityKey, identityKey), eq(knowledgeBases.ownerId, ownerId));

const rowOf = (owner: NotebookOwner, id: string) => and(ownedBy(owner), eq(knowledgeBases.id, id));

export function listRows(owner: NotebookOwner): KnowledgeBase[] {
  const { id, title, autoSearch, source } = knowledgeBases;
  return getDatabase()
    .select({ id, title, autoSearch, source })
    .from(knowledgeBases)
    .where(ownedBy(owner))
    .orderBy(knowledgeBases.title, knowledgeBases.id)
    .all();
}

export function findRow(owner: NotebookOwner, id: string): KnowledgeBase | undefined {
  return listRows(owner).find((row) => row.id === id);
}

/** Counts the rows of all owners. */
export function countRows(): number {
  return getDatabase().select({ total: count() }).from(knowledgeBases).get()?.total ?? 0;
}

/** Returns false if the owner has no such row. */
export function updateAutoSearch(owner: NotebookOwner, id: string, enabled: boolean): boolean {
  const { changes } = getDatabase()
    .update(knowledgeBases)
    .set({ autoSearch: enabled })
    .where(rowOf(owner, id))
    .run();
  return changes > 0;
}

/**
 * Makes the owner's rows match what the service has listed. The auto-search flags of known notebooks stay. With
 * `keepsOthers`, no row is deleted.
 */
export function replaceRows(
  owner: NotebookOwner,
  listed: readonly Pick<KnowledgeBase, 'id' | 'title' | 'source'>[],
  { keepsOthers }: { keepsOthers: boolean },
): void {
  const { identityKey, ownerId } = owner;
  writeTransaction(() => {
    const ids = listed.map(({ id }) => id);
    if (!keepsOthers) {
      getDatabase()
        .delete(knowledgeBases)
        .where(and(ownedBy(owner), notInArray(knowledgeBases.id, ids)))
        .run();
    }
    const save = prepared(
      `INSERT INTO knowledge_bases (identity_key, owner_id, id, title, source, auto_search)
       VALUES ($identityKey, $ownerId, $id, $title, $source, $autoSearch)
       ON CONFLICT (identity_key, id) DO UPDATE SET
         owner_id = excluded.owner_id, title = excluded.title, source = excluded.source`,
    );
    for (const { id, title, source } of listed) {
      // What others share is searched only when the user asks for it.
      save.run({ identityKey, ownerId, id, title, source, autoSearch: source === 'owned' ? 1 : 0 });
    }
  });
}
