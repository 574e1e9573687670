import type {
  SelectiveCategory,
  SelectiveCounts,
  SelectiveFilters,
  SelectiveItem,
} from '#shared/data-import/selective-requests.ts';
import { DEFAULT_SESSION_NAMESPACE } from '#shared/profile/mode-entry.ts';
import type { LocalizedText } from '#shared/profile/product.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import type { SelectiveSourceGraph } from './source-graph.ts';
import type { SourceInventory, SourceTask } from './source-inventory.ts';

/** Things other than chats and tasks that belong to one account, such as dashboards. */
export interface SourceExtensions {
  sessionNamespace: string;
  label: LocalizedText;
  sidebarTabId: string;
  items: readonly {
    id: string;
    title: string;
    updatedAt: number;
    memberChatIds: readonly string[];
    memberTaskIds: readonly string[];
  }[];
}

/** Everything that the user chooses from. */
export interface PreviewSource {
  graph: SelectiveSourceGraph;
  inventory: SourceInventory;
  extensions: SourceExtensions | null;
}

export interface PreviewEntry extends Omit<SelectiveItem, 'targetRef' | 'group'> {
  sessionNamespace: string;
}

/** The modes whose chats and tasks can be assigned one by one. Those of others go to the default target. */
const assignableNamespaces: readonly string[] = [
  DEFAULT_SESSION_NAMESPACE,
  ...(profileDefinition.static.selectiveAssignableSessionNamespaces ?? []),
];

/** Returns what can be assigned, newest first. Chats of scheduled runs go with their task, those of channels do not move. */
export function listEntries({ graph, inventory, extensions }: PreviewSource): PreviewEntry[] {
  const selectable = new Set(
    graph.chats.flatMap(({ id, kind, parentChatId }) =>
      kind === 'desktop' && parentChatId === null ? id : [],
    ),
  );
  const toEntry = (
    category: SelectiveCategory,
    row: SourceTask | SourceInventory['chats'][number],
  ) => ({
    category,
    id: row.id,
    name: row.name,
    updatedAt: row.updatedAt,
    projectId: row.localProjectId,
    projectName: inventory.projectNames.get(row.localProjectId ?? '') ?? null,
    archived: 'isArchived' in row && row.isArchived,
    deleted: row.isDeleted,
    sessionNamespace: row.sessionNamespace,
  });
  const entries: PreviewEntry[] = [
    ...inventory.chats.filter(({ id }) => selectable.has(id)).map((row) => toEntry('chats', row)),
    ...inventory.tasks.map((row) => toEntry('tasks', row)),
  ];
  for (const item of extensions?.items ?? []) {
    entries.push({
      category: 'extensions',
      id: item.id,
      name: item.title,
      updatedAt: item.updatedAt,
      projectId: null,
      projectName: null,
      archived: false,
      deleted: false,
      sessionNamespace: extensions!.sessionNamespace,
      label: extensions!.label,
      sidebarTabId: extensions!.sidebarTabId,
      linkedItemCount: item.memberChatIds.length + item.memberTaskIds.length,
    });
  }
  return entries
    .filter(({ sessionNamespace }) => assignableNamespaces.includes(sessionNamespace))
    .sort((one, other) => (other.updatedAt ?? 0) - (one.updatedAt ?? 0));
}

export function countEntries(entries: readonly PreviewEntry[]): SelectiveCounts {
  const counts = { chats: 0, tasks: 0, extensions: 0 };
  for (const { category } of entries) counts[category] += 1;
  return counts;
}

/** Returns whether the list shows the entry with these filters. Deleted ones are moved without being shown. */
export function isListed(
  { name, deleted, projectId, updatedAt }: PreviewEntry,
  filters: SelectiveFilters,
): boolean {
  const keyword = filters.keyword.trim().toLocaleLowerCase();
  const time = updatedAt ?? 0;
  return (
    !deleted &&
    (keyword === '' || (name ?? '').toLocaleLowerCase().includes(keyword)) &&
    (filters.projectId === null || projectId === filters.projectId) &&
    (filters.from === null || time >= filters.from) &&
    (filters.to === null || time <= filters.to)
  );
}
