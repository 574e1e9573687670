import { isDeepStrictEqual } from 'node:util';
import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { listAgentTasks, onAgentTasksChanged } from '#main/lib/data/sidebar/sidebar-tasks.ts';
import { showTaskStates, type TaskStateSources } from '#main/lib/data/sidebar/task-states.ts';
import type { AppTaskGroup } from '#shared/apps/views.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import type { NkappAdmission } from '../../market/platform-gate.ts';
import { readNkappSidebarTasks, subscribeNkappSidebarTasks } from '../../views/session-views.ts';

/**
 * The names of the applications that the sidebar has shown last. They head its rows until the applications have started, so
 * that no other row moves then, and those of applications that have been removed.
 */
const shownAppsSetting = defineSetting({
  key: 'internal:sidebarApps',
  schema: z.record(
    z.string(),
    z.object({
      name: z.string(),
      displayName: z.object({ en: z.string(), zh: z.string() }).optional(),
    }),
  ),
  default: {},
  scope: 'identity',
});

function rememberApps(groups: readonly AppTaskGroup[]): void {
  const apps = Object.fromEntries(
    groups.map(({ appId, name, displayName }) => [
      appId,
      { name, ...(displayName && { displayName }) },
    ]),
  );
  if (!isDeepStrictEqual(apps, getSetting(shownAppsSetting))) setSetting(shownAppsSetting, apps);
}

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
    const { status, groups } = readNkappSidebarTasks(sources);
    const shown = getSetting(shownAppsSetting);
    if (status === 'pending' || sources.admission.read() === 'pending') {
      yield sessions.listSidebarSnapshots().flatMap(({ appId, tasks }): AppTaskGroup[] => {
        const app = shown[appId];
        return app ? [{ appId, ...app, available: false, application: null, tasks }] : [];
      });
    } else {
      const named = groups.map((group) =>
        group.name === group.appId ? { ...group, ...shown[group.appId] } : group,
      );
      rememberApps(named);
      yield named;
    }
  }
}
