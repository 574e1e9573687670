import { atom, useAtom } from 'jotai';
import { Suspense, useEffect } from 'react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { SidebarTask } from '#shared/sidebar/sidebar-records.ts';

const TaskStatistics = lazyWithTexts(() => import('./task-statistics.tsx'));

/** The task whose statistics are open. */
export const countedTaskAtom = atom<SidebarTask | undefined>(undefined);

export function TaskStatisticsHost() {
  const [task, setTask] = useAtom(countedTaskAtom);
  // The host unmounts at sign-out; the next user must not see this task.
  useEffect(() => () => setTask(undefined), [setTask]);
  return (
    <Suspense>{task && <TaskStatistics task={task} onClose={() => setTask(undefined)} />}</Suspense>
  );
}
