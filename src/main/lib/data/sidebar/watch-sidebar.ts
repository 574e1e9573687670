import { setImmediate } from 'node:timers/promises';
import { eventStream } from '#shared/async/event-stream.ts';
import type { SidebarChange } from '#shared/sidebar/sidebar-records.ts';
import { onConversationChanged } from '../chats/conversation-changes.ts';
import { listLocalProjects } from '../projects/local-projects.ts';
import { onSidebarChanged, type SidebarPart } from './sidebar-changes.ts';
import { readSidebarLayout } from './sidebar-layout.ts';
import { listActiveTasks, readActiveTasks } from './sidebar-tasks.ts';
import { type TaskStateSources, showTaskStates } from './task-states.ts';

/** More than a screen shows, and few enough that nobody else has to wait for them. */
const tasksAtOnce = 500;

/** The whole sidebar, the last used tasks first; then whatever changes in it, as soon as it does. */
export async function* watchSidebar(
  states: TaskStateSources,
  signal?: AbortSignal,
): AsyncGenerator<SidebarChange, void> {
  const taskIds = new Set<string>();
  const parts = new Set<SidebarPart>();
  const changes = eventStream<void>((wake) => {
    const stopListening = [
      onConversationChanged(({ chatId }) => wake(void taskIds.add(chatId))),
      onSidebarChanged((part) => wake(void parts.add(part))),
    ];
    return () => stopListening.forEach((stop) => stop());
  }, signal);

  let tasks = listActiveTasks(tasksAtOnce);
  yield {
    layout: readSidebarLayout(),
    projects: listLocalProjects(),
    tasks: showTaskStates(tasks, states),
  };
  while (tasks.length === tasksAtOnce) {
    await setImmediate();
    tasks = listActiveTasks(tasksAtOnce, tasks.at(-1));
    yield { tasks: showTaskStates(tasks, states) };
  }

  for await (const _change of changes) {
    // What happened at once is told at once.
    if (taskIds.size === 0 && parts.size === 0) continue;
    const change = readSidebarChange([...taskIds], parts, states);
    taskIds.clear();
    parts.clear();
    yield change;
  }
}

export function readSidebarChange(
  taskIds: readonly string[],
  parts: ReadonlySet<SidebarPart>,
  states: TaskStateSources,
): SidebarChange {
  const tasks = readActiveTasks(taskIds);
  const active = new Set(tasks.map(({ id }) => id));
  const removedTaskIds = taskIds.filter((id) => !active.has(id));
  // When a project was last used depends on its tasks.
  const hasMember = removedTaskIds.length > 0 || tasks.some((task) => task.localProjectId !== null);
  return {
    tasks: showTaskStates(tasks, states),
    removedTaskIds,
    ...((hasMember || parts.has('projects')) && { projects: listLocalProjects() }),
    ...(parts.has('layout') && { layout: readSidebarLayout() }),
  };
}
