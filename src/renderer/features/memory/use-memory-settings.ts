import { useMutation, useQueryClient, useSuspenseQuery } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type { AwarenessSettings } from '#shared/memory/awareness-records.ts';

/** Returns what the user allows the memory to do, and a function that changes it. */
export function useMemorySettings(): {
  settings: AwarenessSettings;
  change: (patch: Partial<AwarenessSettings>) => void;
} {
  const { awareness } = useRpc();
  const queryClient = useQueryClient();
  const stored = useSuspenseQuery(awareness.getSettings.queryOptions()).data;
  const update = useMutation({
    ...awareness.updateSettings.mutationOptions(),
    onSettled: () => queryClient.invalidateQueries(awareness.getSettings.queryFilter()),
  });
  const settings = update.isPending ? { ...stored, ...update.variables } : stored;
  return { settings, change: update.mutate };
}

/**
 * Returns a mutation that switches the memory on or off. If it may move to the cloud, the user is asked first; once
 * moved, it is switched on by itself.
 */
export function useSwitchMemory() {
  const { awareness } = useRpc();
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: async (isOn: boolean) => {
      const isMoving =
        isOn &&
        (await awareness.isMemoryMigrationConsentPending.query()) &&
        (await awareness.startMemoryMigration.mutate());
      if (!isMoving) await awareness.updateSettings.mutate({ awarenessEnabled: isOn });
    },
    onSettled: () =>
      Promise.all([
        queryClient.invalidateQueries(awareness.getSettings.queryFilter()),
        queryClient.invalidateQueries(awareness.getCloudMemoryStatus.queryFilter()),
      ]),
  });
}

/** Reviews of finished tasks have a common switch, which is on while one of them is. */
export function reviewPatch(
  settings: AwarenessSettings,
  change: { memory?: boolean; skills?: boolean },
): Partial<AwarenessSettings> {
  const { memory = learnsFromTasks(settings), skills = suggestsSkills(settings) } = change;
  return { nudgeEnabled: memory || skills, memoryEnabled: memory, skillEvolutionEnabled: skills };
}

export function learnsFromTasks({ nudgeEnabled, memoryEnabled }: AwarenessSettings): boolean {
  return nudgeEnabled && memoryEnabled;
}

export function suggestsSkills({
  nudgeEnabled,
  skillEvolutionEnabled,
}: AwarenessSettings): boolean {
  return nudgeEnabled && skillEvolutionEnabled;
}
