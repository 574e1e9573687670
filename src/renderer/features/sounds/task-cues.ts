import type { SidebarStore } from '#renderer/platform/tasks/sidebar-store.ts';
import type { SoundCueQueue } from '#renderer/platform/workbench/guards/sound-cues.ts';
import type { Dispose } from '#shared/async/disposable.ts';

export type TaskCue = 'finished' | 'attention';

/** A later sound could no longer be connected with its cause. */
const cueLifetimeMs = 3000;

interface TaskCueDeps {
  sidebar: Pick<SidebarStore, 'subscribe' | 'getContent'>;
  queue: Pick<SoundCueQueue<TaskCue>, 'enqueue'>;
  /** Returns whether the user is looking at the task. */
  isWatched: (chatId: string) => boolean;
}

/** Queues a sound whenever a task that the user is not looking at stops working, until disposed. */
export function followTaskCues({ sidebar, queue, isWatched }: TaskCueDeps): Dispose {
  let known = sidebar.getContent()?.tasks;
  return sidebar.subscribe(() => {
    const before = known;
    known = sidebar.getContent()?.tasks;
    for (const { id, state } of known?.values() ?? []) {
      const earlier = before?.get(id)?.state;
      const wasRunning = earlier === 'working' || earlier === 'waiting';
      if (!wasRunning || state === earlier || state === 'working' || isWatched(id)) continue;
      queue.enqueue({
        kind: state === 'idle' ? 'finished' : 'attention',
        deadline: Date.now() + cueLifetimeMs,
        isCurrent: () => known?.get(id)?.state === state,
      });
    }
  });
}
