import { identityHash } from '#main/lib/data/paths/path-layout.ts';
import { jsonDigest } from '#main/lib/system/json-digest.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { ClaimedTable, type ClaimRow } from '../claimed-table.ts';
import type { ClaimItem, IdentityClaim, OpenClaimComponent } from '../component.ts';
import { findManagedDirectory, listChatDirectoryIds } from './chat-directories.ts';
import { claimedFolders } from './claimed-folders.ts';
import { readGroupProjects } from './group-projects.ts';
import { mapSourceWorkspacesAndProjects, type ProjectSource } from './project-mapping.ts';

/** Takes over the folders in which tasks work, and the projects that list them. */
export const openWorkspacesComponent: OpenClaimComponent = async (claim) => {
  const { source } = claim;
  const read = (table: string): ClaimRow[] =>
    new ClaimedTable(table, source.database, claim.database.$client).read('ORDER BY id');
  const [allChats, allTasks] = [read('chats'), read('scheduled_tasks')];
  const chats = allChats.filter(({ id }) => claim.chatIds.has(String(id)));
  const tasks = allTasks.filter(({ id }) => claim.taskIds.has(String(id)));
  if (chats.length + tasks.length === 0) return null;
  const knownProjects = read('local_projects');
  const groups = readGroupProjects(source.database, allChats, knownProjects);
  const projectOf = (row: ClaimRow): unknown =>
    row.local_project_id ?? groups.projectIds.get(row.id);
  const users = [...chats, ...tasks];
  const workspaceIds = new Set(users.map((row) => row.project_id));
  const workspaces = read('projects').filter(({ id }) => workspaceIds.has(id));
  const projectIds = new Set(users.map(projectOf));
  const usedIds = new Set([...allChats, ...allTasks].map(projectOf));
  // A project without any task belongs to nobody in particular.
  const projects = [...knownProjects, ...groups.projects].filter(
    ({ id }) => projectIds.has(id) || (claim.isClaimant && !usedIds.has(id)),
  );

  const { sdkRoot } = source.roots;
  const directories = [
    ...workspaces.map(({ path }) => path),
    ...chats.flatMap((chat) => [chat.worktree_path, chat.output_directory]),
    ...tasks.map(readTaskDirectory),
  ];
  const folders = claimedFolders(claim);
  await folders.open([
    ...chats.flatMap((chat) => listChatDirectoryIds(sdkRoot, toChat(chat))),
    ...directories.flatMap((directory) => findManagedDirectory(sdkRoot, String(directory)) ?? []),
  ]);
  const moved: ProjectSource = {
    groupedChats: groups.projectIds,
    workspaces: workspaces.map((row) => ({ ...row, path: folders.move(String(row.path)) })),
    projects: projects.map((row) => {
      const paths: unknown = parseJson(String(row.root_paths));
      return { ...row, root_paths: JSON.stringify(folders.move(paths) ?? []) };
    }),
  };
  const owner = identityHash(claim.identityKey);
  const rowsKey = `projects/${owner}`;
  const foldersKey = `workspace/${owner}`;
  return {
    get items(): ClaimItem[] {
      const paths = moved.workspaces.map(({ path }) => path);
      return [
        { sourceKey: foldersKey, digest: folders.digest },
        { sourceKey: rowsKey, digest: jsonDigest([paths, moved.projects.length]) },
      ];
    },
    get copiedBytes() {
      return folders.bytes;
    },
    prepare: () => folders.copy(),
    verify: async () => [{ sourceKey: foldersKey, digest: await folders.verify() }],
    commit: () => [{ sourceKey: rowsKey, digest: writeProjects(claim, moved) }],
  };
};

/** Returns the digest of what is in the database afterwards. */
function writeProjects(claim: IdentityClaim, source: ProjectSource): string {
  const { workspaces, projects } = mapSourceWorkspacesAndProjects(claim, source);
  const { $client } = claim.database;
  const findPath = $client.prepare('SELECT path FROM projects WHERE id = ?').pluck();
  const countOwn = $client
    .prepare(
      `SELECT count(*) FROM local_projects
       WHERE id IN (SELECT value FROM json_each(?)) AND identity_key = ?`,
    )
    .pluck();
  const paths = Array.from(workspaces.values(), (id) => findPath.get(id));
  const ids = JSON.stringify([...projects.values()]);
  return jsonDigest([paths, countOwn.get(ids, claim.identityKey)]);
}

function toChat(row: ClaimRow) {
  const toPath = (value: unknown): string | null => (typeof value === 'string' ? value : null);
  return {
    id: String(row.id),
    worktreePath: toPath(row.worktree_path),
    outputDirectory: toPath(row.output_directory),
  };
}

/** Returns the folder in which the runs of a scheduled task work. */
function readTaskDirectory({ payload }: ClaimRow): unknown {
  const request = typeof payload === 'string' ? parseJson(payload) : undefined;
  return isRecord(request) ? request.cwd : undefined;
}
