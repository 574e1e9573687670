import { disposeAll } from '#shared/async/disposable.ts';
import { setImmediate } from 'node:timers/promises';
import { eventStream } from '#shared/async/event-stream.ts';
import type { SidebarChange } from '#shared/sidebar/sidebar-records.ts';
import { onConversationChanged } from '../../chats/core/conversation-changes.ts';
import { onTasksWritten } from '../../db/metadata-write.ts';
import { listLocalProjects } from '../../projects/local-projects.ts';
import { onSidebarChanged, type SidebarPart } from '../sidebar-changes.ts';
import { readSidebarLayout } from '../sidebar-layout.ts';
import { markSidebarReady } from '../sidebar-ready.ts';
import { listActiveTasks, readActiveTasks } from '../sidebar-tasks.ts';
import { type TaskStateSources, showTaskStates } from '../task-states.ts';

/** A page holds more tasks than a screen shows, but few enough not to block the main thread. */
const pageSize = 500;

/** Yields the whole sidebar, most recently used tasks first, and then each change to it. */
export async function* watchSidebar(
  states: TaskStateSources,
  signal?: AbortSignal,
): AsyncGenerator<SidebarChange, void> {
  const taskIds = new Set<string>();
  const parts = new Set<SidebarPart>();
  const changes = eventStream<void>((wake) => {
    const stopListening = [
      onTasksWritten((ids) => {
        for (const id of ids) taskIds.add(id);
        wake();
      }),
      // The state of a task, such as unread, is not stored with it.
      onConversationChanged(({ chatId }) => wake(void taskIds.add(chatId))),
      onSidebarChanged((part) => wake(void parts.add(part))),
    ];
    return () => disposeAll(stopListening);
  }, signal);

  let tasks = listActiveTasks(pageSize);
  yield {
    layout: readSidebarLayout(),
    projects: listLocalProjects().items,
    tasks: showTaskStates(tasks, states),
  };
  markSidebarReady();
  while (tasks.length === pageSize) {
    await setImmediate();
    tasks = listActiveTasks(pageSize, tasks.at(-1));
    yield { tasks: showTaskStates(tasks, states) };
  }

  for await (const _change of changes) {
    // An earlier iteration may already have sent this change together with others.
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
  // A project's activity time depends on its tasks.
  const hasMember = removedTaskIds.length > 0 || tasks.some((task) => task.localProjectId !== null);
  return {
    tasks: showTaskStates(tasks, states),
    removedTaskIds,
    ...((hasMember || parts.has('projects')) && { projects: listLocalProjects().items }),
    ...(parts.has('layout') && { layout: readSidebarLayout() }),
  };
}
