import { useMutation } from '@tanstack/react-query';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ReflectionRunResult } from '#shared/memory/awareness-records.ts';
import { useRefreshEntries } from '../memory-changes.ts';

const outcomes = ['completed', 'cancelled', 'skipped', 'no_change'] as const;

/** Returns a mutation that tidies the memory now and tells the user what came of it. */
export function useTidyUp() {
  const { awareness } = useRpc();
  return useMutation({
    ...awareness.runReflection.mutationOptions(),
    onSuccess: (result) => {
      const outcome = summarise(result);
      if (outcome === 'failed') toast.error(t('memory.tidied.failed'));
      else toast.info(t(`memory.tidied.${outcome}`));
    },
    onSettled: useRefreshEntries(),
  });
}

/** Sums up the runs for the notes and the profile. One of them may have changed something although the other failed. */
export function summarise(result: ReflectionRunResult): (typeof outcomes)[number] | 'failed' {
  if (!result.success) return 'failed';
  const statuses = [result.memoryResult.status, result.userResult.status];
  if (statuses.includes('completed')) return 'completed';
  const isKnown = statuses.every((status) => (outcomes as readonly string[]).includes(status));
  if (!isKnown) return 'failed';
  return outcomes.find((outcome) => statuses.includes(outcome))!;
}
