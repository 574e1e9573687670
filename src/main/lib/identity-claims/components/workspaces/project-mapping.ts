import { eq } from 'drizzle-orm';
import { rawMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import { localProjects } from '#main/lib/data/projects/schema.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { ClaimedTable, type ClaimRow } from '../claimed-table.ts';
import type { IdentityClaim } from '../component.ts';

/** The workspaces, which are folders, and the projects of the sidebar, as rows of the old database. */
export interface ProjectSource {
  workspaces: readonly ClaimRow[];
  projects: readonly ClaimRow[];
  /** The projects of chats whose rows name none. */
  groupedChats: ReadonlyMap<unknown, string>;
}

/** Gives the new ids of the source's workspaces and projects. */
interface ProjectMapping {
  workspaces: ReadonlyMap<unknown, string>;
  projects: ReadonlyMap<unknown, string>;
  groupedChats: ProjectSource['groupedChats'];
}

const mappings = new WeakMap<IdentityClaim, ProjectMapping>();

/** Returns what the workspaces and projects have become. Call it in `commit`, after that of "workspaces". */
export function getProjectMapping(claim: IdentityClaim): ProjectMapping {
  const none = new Map<unknown, string>();
  return mappings.get(claim) ?? { workspaces: none, projects: none, groupedChats: none };
}

/**
 * Writes the workspaces and projects that are not there yet. A folder has one row for all accounts. A project belongs to one,
 * so every further account receives a copy of it.
 */
export function mapSourceWorkspacesAndProjects(
  claim: IdentityClaim,
  source: ProjectSource,
): ProjectMapping {
  for (const rows of [source.workspaces, source.projects]) {
    if (new Set(rows.map(({ id }) => id)).size < rows.length) {
      throw new IdentityClaimError('CLAIM_SOURCE_DUPLICATE');
    }
  }
  const mapping = {
    groupedChats: source.groupedChats,
    workspaces: new Map(source.workspaces.map((row) => [row.id, placeWorkspace(claim, row)])),
    projects: new Map(source.projects.map((row) => [row.id, placeProject(claim, row)])),
  };
  mappings.set(claim, mapping);
  return mapping;
}

function placeWorkspace({ database, source }: IdentityClaim, row: ClaimRow): string {
  const { $client } = database;
  const known = $client.prepare('SELECT id FROM projects WHERE path = ?').pluck().get(row.path);
  if (typeof known === 'string') return known;
  const isTaken = $client.prepare('SELECT 1 FROM projects WHERE id = ?').get(row.id) !== undefined;
  const id = isTaken ? deriveId(row.id, row.path) : String(row.id);
  new ClaimedTable('projects', source.database, $client).insertInto($client)({ ...row, id });
  return id;
}

function placeProject({ database, source, identityKey }: IdentityClaim, row: ClaimRow): string {
  const { $client } = database;
  const findOwner = $client.prepare('SELECT identity_key FROM local_projects WHERE id = ?').pluck();
  const ownerOf = (id: string): unknown => findOwner.get(id);
  const original = String(row.id);
  const isOthers = ![undefined, null, identityKey].includes(ownerOf(original) as string | null);
  const id = isOthers ? deriveId(original, identityKey) : original;
  const owner = ownerOf(id);
  if (owner === identityKey) return id;
  const table = new ClaimedTable('local_projects', source.database, $client);
  rawMetadataWrite(database, 'localProjects', () => {
    if (owner === undefined) table.insertInto($client)({ ...row, id, identity_key: identityKey });
    else table.updateIn($client)({ ...row, identity_key: identityKey });
    return database.select().from(localProjects).where(eq(localProjects.id, id)).all();
  });
  return id;
}

/** Returns the same id each time, so that a later claim finds the row again. */
function deriveId(...parts: readonly unknown[]): string {
  return `claimed-${sha256Hex(JSON.stringify(parts)).slice(0, 24)}`;
}
