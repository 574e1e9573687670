import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import type { SourceInventory } from './source-inventory.ts';

/** Binds a scheduled task to a chat in which an application carried it out. */
export interface AppExecution {
  taskId: string;
  chatId: string;
}

interface GraphChat {
  id: string;
  sessionNamespace: string;
  /** "cron" for the chats of scheduled runs, "im" for those of messaging channels. */
  kind: 'im' | 'cron' | 'desktop';
  projectId: string | null;
  localProjectId: string | null;
  parentChatId: string | null;
}

interface GraphTask {
  id: string;
  sessionNamespace: string;
  projectId: string | null;
  localProjectId: string | null;
  sourceChatId: string | null;
  sourceSubChatId: string | null;
}

/** A run of a scheduled task names its chat, its conversation or both. */
interface GraphRun {
  taskId: string;
  chatId: string | null;
  subChatId: string | null;
}

/** Says which of the old chats and scheduled tasks belong together. */
export interface SelectiveSourceGraph {
  sourceId: string;
  subChats: readonly { id: string; chatId: string }[];
  chats: readonly GraphChat[];
  tasks: readonly GraphTask[];
  runs: readonly GraphRun[];
  appExecutions?: readonly AppExecution[];
}

export function buildSelectiveSourceGraph(
  sourceId: string,
  { chats, subChats, tasks, runs, appExecutions }: SourceInventory,
): SelectiveSourceGraph {
  const chatOf = chatFinder(subChats);
  const runChats = new Set(runs.map(chatOf));
  return normalizeAppExecutions({
    sourceId,
    subChats,
    chats: chats.map((chat) => ({
      id: chat.id,
      sessionNamespace: chat.sessionNamespace,
      kind: chat.isIm ? 'im' : runChats.has(chat.id) || chat.isCron ? 'cron' : 'desktop',
      projectId: chat.projectId,
      localProjectId: chat.localProjectId,
      parentChatId: chat.parentChatId,
    })),
    tasks: tasks.map((task) => ({
      id: task.id,
      sessionNamespace: task.sessionNamespace,
      projectId: task.projectId,
      localProjectId: task.localProjectId,
      sourceChatId: task.sourceChatId,
      sourceSubChatId: task.sourceSubChatId,
    })),
    runs,
    appExecutions,
  });
}

/** Keeps the executions whose chat and task exist, and marks their chats as those of scheduled runs. */
export function normalizeAppExecutions(graph: SelectiveSourceGraph): SelectiveSourceGraph {
  if (!graph.appExecutions?.length) return graph;
  const chats = new Set(graph.chats.filter(({ kind }) => kind !== 'im').map(({ id }) => id));
  const tasks = new Set(graph.tasks.map(({ id }) => id));
  const known = graph.appExecutions.filter(
    ({ chatId, taskId }) => chats.has(chatId) && tasks.has(taskId),
  );
  const unique = new Map(
    known.map((entry) => [JSON.stringify([entry.taskId, entry.chatId]), entry]),
  );
  const executed = new Set(known.map(({ chatId }) => chatId));
  return {
    ...graph,
    chats: graph.chats.map((chat) => (executed.has(chat.id) ? { ...chat, kind: 'cron' } : chat)),
    appExecutions: [...unique.values()],
  };
}

/**
 * Returns, by task, the chats in which it and the tasks that share a chat with it were created. Tasks without any are
 * left out.
 */
export function resolveSelectiveTaskSourceChats(
  graph: SelectiveSourceGraph,
): Map<string, readonly string[]> {
  const taskIds = new Set(graph.tasks.map(({ id }) => id));
  if (graph.runs.some(({ taskId }) => !taskIds.has(taskId))) {
    throw new IdentityClaimError('SELECTIVE_SOURCE_PARENT_MISSING');
  }
  const groups = groupTasks(graph, []);
  const known = new Set(graph.chats.map(({ id }) => id));
  const sourceChats = new Map<string, Set<string>>();
  for (const { id, sourceChatId } of graph.tasks) {
    if (sourceChatId === null || !known.has(sourceChatId)) continue;
    const root = groups.find(id);
    sourceChats.set(root, (sourceChats.get(root) ?? new Set()).add(sourceChatId));
  }
  const result = new Map<string, readonly string[]>();
  for (const { id } of graph.tasks) {
    const found = sourceChats.get(groups.find(id));
    if (found) result.set(id, [...found].sort());
  }
  return result;
}

/** Returns the task and all tasks that are connected to it through the chats of their runs. */
export function linkedTasks(graph: SelectiveSourceGraph, taskId: string): string[] {
  const groups = groupTasks(graph, graph.appExecutions ?? []);
  if (!groups.has(taskId)) return [taskId];
  const root = groups.find(taskId);
  return graph.tasks.flatMap(({ id }) => (groups.find(id) === root ? id : [])).sort();
}

/** Groups the tasks whose runs share a chat. */
function groupTasks(graph: SelectiveSourceGraph, executions: readonly AppExecution[]): TaskGroups {
  const groups = new TaskGroups(graph.tasks.map(({ id }) => id));
  const chatOf = chatFinder(graph.subChats);
  const firstTask = new Map<string, string>();
  const runs = graph.runs.map((run) => ({ taskId: run.taskId, chatId: chatOf(run) }));
  for (const { taskId, chatId } of [...runs, ...executions]) {
    if (chatId === null || !groups.has(taskId)) continue;
    const first = firstTask.get(chatId);
    if (first === undefined) firstTask.set(chatId, taskId);
    else groups.join(first, taskId);
  }
  return groups;
}

function chatFinder(
  subChats: readonly { id: string; chatId: string }[],
): (run: Pick<GraphRun, 'chatId' | 'subChatId'>) => string | null {
  const chatOfSubChat = new Map(subChats.map(({ id, chatId }) => [id, chatId]));
  return ({ chatId, subChatId }) =>
    chatId ?? (subChatId === null ? null : (chatOfSubChat.get(subChatId) ?? null));
}

/** Disjoint sets of task ids. */
class TaskGroups {
  readonly #parents: Map<string, string>;

  constructor(ids: readonly string[]) {
    this.#parents = new Map(ids.map((id) => [id, id]));
  }

  has(id: string): boolean {
    return this.#parents.has(id);
  }

  find(id: string): string {
    let root = id;
    for (let next = this.#parents.get(root); next !== root; next = this.#parents.get(root)) {
      root = next!;
    }
    // Later searches take one step.
    for (let current = id; current !== root;) {
      const next = this.#parents.get(current)!;
      this.#parents.set(current, root);
      current = next;
    }
    return root;
  }

  join(first: string, second: string): void {
    this.#parents.set(this.find(second), this.find(first));
  }
}
