import {
  getTaskProcessRoleRegistry,
  type ProcessRole,
} from '#main/lib/system/platform/task-process-roles.ts';

type RoleEntry = ReturnType<ReturnType<typeof getTaskProcessRoleRegistry>['list']>[number];

/** A later start cannot have been observed, apart from the clocks' inaccuracy. */
const clockToleranceMs = 1000;

/** Returns the roles of the running child processes. A process with contradicting roles has none. */
export function activeChildRoles(
  metrics: ReadonlyMap<number, { type: string }>,
  creationTimes: ReadonlyMap<number, number | undefined>,
  entries: Iterable<
    Omit<RoleEntry, 'observedAt'> & { observedAt?: number }
  > = getTaskProcessRoleRegistry().list(),
  mainPid = process.pid,
): Map<number, ProcessRole[]> {
  const roles = new Map<number, ProcessRole[]>();
  for (const { pid, observedAt, ...entry } of entries) {
    if (pid === mainPid || metrics.get(pid)?.type !== 'ChildProcess') continue;
    if (observedAt !== undefined) {
      const createdAt = creationTimes.get(pid) ?? Number.NaN;
      if (!(createdAt <= observedAt + clockToleranceMs)) continue;
    }
    roles.set(pid, [...(roles.get(pid) ?? []), entry]);
  }
  for (const [pid, group] of roles) {
    if (new Set(group.map(({ role }) => role)).size > 1) roles.delete(pid);
  }
  return roles;
}
