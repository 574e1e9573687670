import { and, asc, eq, gt } from 'drizzle-orm';
import { getDatabase } from '../db/database.ts';
import { localProjects } from '../projects/schema.ts';
import { isAmong, type Presence, type SyncScope, toPresences } from './presence.ts';

type LocalProject = typeof localProjects.$inferSelect;

/** Returns a project's presence. A deleted project is still visible, so that its deletion can sync. */
export function readLocalProjectPresence(scope: SyncScope, id: string): Presence<LocalProject> {
  return readLocalProjectPresences(scope, [id]).get(id)!;
}

export function readLocalProjectPresences(
  scope: SyncScope,
  ids: readonly string[],
): Map<string, Presence<LocalProject>> {
  const rows = getDatabase()
    .select()
    .from(localProjects)
    .where(isAmong(localProjects.id, ids))
    .all();
  return toPresences(ids, rows, (project) => isVisible(project, scope));
}

/** Returns a page of projects, ordered by id. `after` is the previous page's `next`. */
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
