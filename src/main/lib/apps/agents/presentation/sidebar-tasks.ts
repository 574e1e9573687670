import { listAgentTasks, onAgentTasksChanged } from '#main/lib/data/sidebar/sidebar-tasks.ts';
import { showTaskStates, type TaskStateSources } from '#main/lib/data/sidebar/task-states.ts';
import type { AppTaskGroup } from '#shared/apps/views.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import type { NkappAdmission } from '../../market/platform-gate.ts';
import { readNkappSidebarTasks, subscribeNkappSidebarTasks } from '../../views/session-views.ts';

/** Yields the conversations of applications' agents by application, and again when they change. */
export async function* watchSidebarTasks(
  states: TaskStateSources,
  admission: Pick<NkappAdmission, 'read' | 'subscribe'>,
  signal?: AbortSignal,
): AsyncGenerator<readonly AppTaskGroup[], void> {
  const sessions = {
    isReady: true,
    listSidebarSnapshots: () =>
      Array.from(listAgentTasks(), ([appId, tasks]) => ({
        appId,
        tasks: showTaskStates(tasks, states),
      })),
    subscribeSidebar: onAgentTasksChanged,
  };
  const sources = {
    admission: {
      read: () => {
        const { state } = admission.read();
        return state === 'undecided' ? 'pending' : state;
      },
      subscribe: admission.subscribe,
    },
    // A subscription of a page ends with its identity.
    identity: { readGeneration: () => undefined, subscribe: () => () => {} },
    getSessions: () => sessions,
  } as const;
  let isStale = false;
  const changes = eventStream<void>((wake) => {
    const noteChange = (): void => {
      // One answer covers all changes that have happened until then.
      if (!isStale) wake();
      isStale = true;
    };
    return subscribeNkappSidebarTasks(noteChange, sources);
  }, signal);
  for await (const _change of changes) {
    isStale = false;
    yield readNkappSidebarTasks(sources).groups;
  }
}
