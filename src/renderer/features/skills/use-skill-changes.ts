import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type { ListedSkill } from '#renderer/platform/skills/skill-list.ts';

/** Returns a mutation that enables or disables a skill. */
export function useSwitchSkill({ folderName, isOwn }: ListedSkill) {
  const { skills } = useRpc();
  return useMutation({
    mutationFn: async (isOn: boolean) => {
      // A built-in skill may have to be installed before it can be enabled.
      if (isOn && !isOwn) await skills.enableBuiltin.mutate({ folderName });
      else await skills.setSkillDisabled.mutate({ folderName, disabled: !isOn });
    },
    onSettled: useRefreshSkills(),
  });
}

export function useDeleteSkill() {
  const { skills } = useRpc();
  return useMutation({
    ...skills.deleteUserSkill.mutationOptions(),
    onSettled: useRefreshSkills(),
  });
}

function useRefreshSkills(): () => Promise<unknown> {
  const { skills } = useRpc();
  const queryClient = useQueryClient();
  return () =>
    Promise.all([
      queryClient.invalidateQueries(skills.list.queryFilter()),
      queryClient.invalidateQueries(skills.listBuiltin.queryFilter()),
    ]);
}
