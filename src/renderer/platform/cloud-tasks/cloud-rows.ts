import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { CloudTaskItem } from '#shared/cloud-tasks/task-list.ts';

interface CloudRow {
  scope: CloudScope;
  task: CloudTaskItem;
}

/** A task on another computer of the user. */
interface RemoteRow {
  deviceId: string;
  /** The name of the computer. */
  name: string;
  row: CloudRow;
}

/** A task that runs outside of this window's application, as the search lists it. */
export interface RemoteTaskRow {
  chatId: string;
  chatName: string;
  chatUpdatedAt: Date | null;
  automationId?: string;
  schedulerTaskId?: string;
  remoteTarget: { deviceId?: string; deviceName?: string; sessionId: string; scope: CloudScope };
}

/** Returns an id that is the same for the same task, computer and scope. */
export function remoteTaskChatId({ scope, task }: CloudRow, deviceId?: string): string {
  const kind = deviceId === undefined ? 'cloud' : 'remote';
  return JSON.stringify([kind, scope.runtimeId, scope.generation, deviceId ?? null, task.ref.id]);
}

/**
 * Returns the tasks whose titles contain the query, newest first. Only the newest run of each automation and of each
 * schedule is listed.
 */
export function buildRemoteTaskRows(
  remoteRows: readonly RemoteRow[],
  query: string,
  cloudRows: readonly CloudRow[] = [],
): RemoteTaskRow[] {
  const wanted = query.trim().toLocaleLowerCase();
  const all = [
    ...cloudRows.map((row) => toRow(row)),
    ...remoteRows.map(({ row, deviceId, name }) => toRow(row, { deviceId, deviceName: name })),
  ];
  const listed = all
    .filter(({ chatName }) => chatName.toLocaleLowerCase().includes(wanted))
    .toSorted((a, b) => Number(b.chatUpdatedAt) - Number(a.chatUpdatedAt));
  const known = new Set<string>();
  return listed.filter(({ automationId, schedulerTaskId, remoteTarget }) => {
    const id = automationId || schedulerTaskId;
    if (!id) return true;
    const { scope, deviceId } = remoteTarget;
    const kind = automationId ? 'event' : 'scheduled';
    const key = JSON.stringify([scope.runtimeId, scope.generation, deviceId, kind, id]);
    const isNew = !known.has(key);
    known.add(key);
    return isNew;
  });
}

function toRow(row: CloudRow, device?: { deviceId: string; deviceName: string }): RemoteTaskRow {
  const { scope, task } = row;
  const { title, updatedAt, automationId, schedulerTaskId } = task;
  return {
    chatId: remoteTaskChatId(row, device?.deviceId),
    chatName: title,
    chatUpdatedAt: updatedAt === undefined ? null : new Date(updatedAt),
    automationId,
    schedulerTaskId,
    remoteTarget: { ...device, sessionId: task.ref.id, scope },
  };
}
