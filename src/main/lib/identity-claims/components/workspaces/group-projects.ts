import type Database from 'better-sqlite3';
import { isCronChat } from '#main/lib/data/chats/core/chat-fields.ts';
import { ChatFields } from '#main/lib/data/chats/core/define-chat-field.ts';
import { getLegacySidebarProjectId } from '#main/lib/data/projects/legacy-chat-groups.ts';
import { readText } from '#main/lib/data-import/foreign-data/read-rows.ts';
import { readSidebarGroups } from '#main/lib/data-import/sibling/sidebar-groups.ts';
import type { ClaimRow } from '../claimed-table.ts';

export interface GroupProjects {
  /** As rows of the old database, which does not have them. */
  projects: readonly ClaimRow[];
  /** The project of each chat that is in a group, by the chat's id. */
  projectIds: ReadonlyMap<unknown, string>;
}

/**
 * Turns the coloured groups of early versions, which had no projects, into projects. Runs of schedules are in none. A group that
 * is among the `known` projects already stays as the user has left it.
 */
export function readGroupProjects(
  source: Database.Database,
  allChats: readonly ClaimRow[],
  known: readonly ClaimRow[],
): GroupProjects {
  const knownIds = new Set(known.map(({ id }) => id));
  const groups = readSidebarGroups(source, allChats);
  const projects = new Map<string, ClaimRow>();
  const projectIds = new Map<unknown, string>();
  for (const chat of allChats) {
    const group = groups.get(String(chat.id));
    const isRun = new ChatFields(readText(chat.ext)).get(isCronChat);
    if (!group || isRun || chat.local_project_id !== null) continue;
    const { session_namespace: namespace, created_at: createdAt, updated_at: updatedAt } = chat;
    const id = getLegacySidebarProjectId(
      namespace === 'standard' ? group.id : `${group.id}/${String(namespace)}`,
    );
    if (knownIds.has(id)) continue;
    projectIds.set(chat.id, id);
    if (projects.has(id)) continue;
    projects.set(id, {
      id,
      name: group.name,
      icon: 'folder',
      icon_color: 'gray',
      root_paths: '[]',
      session_namespace: namespace,
      identity_key: null,
      created_at: createdAt,
      updated_at: updatedAt,
      last_activity_at: null,
      deleted_at: null,
    });
  }
  return { projects: Array.from(projects.values()), projectIds };
}
