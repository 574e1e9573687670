import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { showExtensionFailure } from '#renderer/platform/market/extension-failures.ts';
import type { ListedSkill } from '#renderer/platform/skills/skill-list.ts';

/** Returns a mutation that enables or disables a skill. */
export function useSwitchSkill({ folderName, isOwn }: Pick<ListedSkill, 'folderName' | 'isOwn'>) {
  const { skills } = useRpc();
  return useMutation({
    mutationFn: async (isOn: boolean) => {
      // A built-in skill may have to be installed before it can be enabled.
      if (isOn && !isOwn) await skills.enableBuiltin.mutate({ folderName });
      else {
        const source = isOwn ? 'user' : 'builtin';
        await skills.setSkillDisabled.mutate({ folderName, disabled: !isOn, source });
      }
    },
    onSettled: useRefreshSkills(),
  });
}

/** Returns a mutation that removes a skill. `onDeleted` is called before the lists change. */
export function useDeleteSkill(onDeleted: () => void) {
  const { skills } = useRpc();
  return useMutation({
    ...skills.deleteUserSkill.mutationOptions(),
    meta: { showsFailure: true },
    onSuccess: onDeleted,
    onError: (error) => showExtensionFailure(error, 'failure.unknown'),
    onSettled: useRefreshSkills(),
  });
}

/** Returns a function that loads the lists of skills again. */
export function useRefreshSkills(): () => Promise<unknown> {
  const { skills } = useRpc();
  const queryClient = useQueryClient();
  const lists = [
    skills.list,
    skills.listOrdinary,
    skills.listEnabled,
    skills.listBuiltin,
    skills.checkVersions,
    skills.listMarket,
    skills.getMarketSkillCard,
    skills.getSkillDetail,
  ];
  return () => Promise.all(lists.map((list) => queryClient.invalidateQueries(list.queryFilter())));
}
