import { and, asc, eq, gt } from 'drizzle-orm';
import { getDatabase } from '../db/database.ts';
import { localProjects } from '../projects/schema.ts';
import { isAmong, type Presence, type SyncScope, toPresences } from './presence.ts';

type LocalProject = typeof localProjects.$inferSelect;

/** Also one that was deleted, so that the other devices can be told. */
export function readLocalProjectPresence(scope: SyncScope, id: string): Presence<LocalProject> {
  const rows = getDatabase().select().from(localProjects).where(eq(localProjects.id, id)).all();
  return toPresences([id], rows, (project) => isVisible(project, scope)).get(id)!;
}

/** Of those that are still there. */
export function readLocalProjectAnchorNames(
  scope: SyncScope,
  ids: readonly string[],
): Map<string, string> {
  const rows = getDatabase()
    .select()
    .from(localProjects)
    .where(isAmong(localProjects.id, ids))
    .all();
  const visible = rows.filter((project) => isVisible(project, scope) && !project.deletedAt);
  return new Map(visible.map(({ id, name }) => [id, name]));
}

/** By their ids; `after` is the last one of the page before. */
export function readLocalProjectPage(
  { identityKey, namespace }: SyncScope,
  { after = '', limit }: { after?: string; limit: number },
): { rows: LocalProject[]; next: string | null } {
  const { id, identityKey: owner, sessionNamespace } = localProjects;
  const rows = getDatabase()
    .select()
    .from(localProjects)
    .where(and(eq(owner, identityKey), eq(sessionNamespace, namespace), gt(id, after)))
    .orderBy(asc(id))
    .limit(limit)
    .all();
  return { rows, next: rows.length === limit ? rows.at(-1)!.id : null };
}

function isVisible(project: LocalProject, { identityKey, namespace }: SyncScope): boolean {
  return project.identityKey === identityKey && project.sessionNamespace === namespace;
}
