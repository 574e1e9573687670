import { useEffect, useMemo, useSyncExternalStore } from 'react';
import * as z from 'zod/mini';
import { useCloudTaskList } from '#renderer/platform/cloud-tasks/use-cloud-tasks.ts';
import {
  onPrivateChanged,
  peekPrivate,
  writePrivate,
} from '#renderer/platform/storage/private-storage.ts';
import type { CloudTaskItem } from '#shared/cloud-tasks/task-list.ts';
import { isRecord } from '#shared/json.ts';

const storageName = 'sidebar-background-tasks';
const listSchema = z.array(
  z.custom<CloudTaskItem>((value) => isRecord(value) && isRecord(value.ref)),
);
/** More than a window shows. */
const maxRemembered = 50;

/**
 * Returns the tasks in the background. They arrive seconds after the window has opened: until then, the last known ones
 * keep their places, so that no other row moves.
 */
export function useBackgroundTasks(): readonly CloudTaskItem[] {
  const known = useCloudTaskList()?.tasks;
  const stored = useSyncExternalStore(onPrivateChanged, () => peekPrivate(storageName));
  useEffect(() => {
    if (known) writePrivate(storageName, known.slice(0, maxRemembered));
  }, [known]);
  const remembered = useMemo(() => z.safeParse(listSchema, stored).data ?? [], [stored]);
  return known ?? remembered;
}
