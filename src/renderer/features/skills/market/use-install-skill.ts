import { type InfiniteData, useMutation, useQueryClient } from '@tanstack/react-query';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { showExtensionFailure } from '#renderer/platform/market/extension-failures.ts';
import { trackedError, useMarketTracking } from '#renderer/platform/market/tracking.ts';
import { updateMarketSkill } from '#renderer/platform/market/update-skill.ts';
import { isCancelled } from '#renderer/platform/rpc/error-classifiers.ts';
import { errorMessage } from '#shared/errors.ts';
import type { MarketSkillCard, MarketSkillPage } from '#shared/extension-market/skill-records.ts';
import { SKILL_SCREEN_EVENTS } from '#shared/tracking-events/markets.ts';
import { useRefreshSkills } from '../use-skill-changes.ts';

interface MarketInstall {
  /** The skill's id in the market. */
  folderName: string;
  /** The name that the user sees. */
  name: string;
  /** Set if the list belongs to an industry edition. */
  industryCode?: string;
}

/** Returns a mutation that installs a skill of the public market. The list shows it as installed at once. */
export function useInstallMarketSkill() {
  const { skills } = useRpc();
  const queryClient = useQueryClient();
  const refresh = useRefreshSkills();
  const track = useMarketTracking();
  const changeCard = (id: string, change: Partial<MarketSkillCard>): void => {
    queryClient.setQueriesData<InfiniteData<MarketSkillPage>>(
      skills.listMarket.queryFilter(),
      (list) =>
        list && {
          ...list,
          pages: list.pages.map((page) => ({
            ...page,
            skills: page.skills.map((skill) => (skill.id === id ? { ...skill, ...change } : skill)),
          })),
        },
    );
  };
  const findCard = (id: string): MarketSkillCard | undefined =>
    queryClient
      .getQueriesData<InfiniteData<MarketSkillPage>>(skills.listMarket.queryFilter())
      .flatMap(([, list]) => list?.pages.flatMap((page) => page.skills) ?? [])
      .find((skill) => skill.id === id);
  return useMutation({
    meta: { showsFailure: true },
    mutationFn: ({ folderName }: MarketInstall) => skills.installMarket.mutate({ folderName }),
    onMutate: ({ folderName }) => {
      const card = findCard(folderName);
      changeCard(folderName, { installed: true });
      return { previousInstalled: card?.installed, snapshotSkillName: card?.name };
    },
    onSuccess: (_result, { name }) => {
      toast.success(t('skills.installed', { name }));
      return refresh();
    },
    onError: (error, { folderName, industryCode }, context) => {
      const { previousInstalled = false, snapshotSkillName = '' } = context ?? {};
      if (industryCode) void queryClient.invalidateQueries(skills.listMarket.queryFilter());
      else changeCard(folderName, { installed: previousInstalled });
      track({
        event_type: SKILL_SCREEN_EVENTS.INSTALL_FAILED,
        result: 'failure',
        folder_name: folderName,
        skill_name: snapshotSkillName,
        error: trackedError(error),
      });
      if (isCancelled(error)) return;
      const isInUse = errorMessage(error).includes('SKILL_DIR_IN_USE:');
      showExtensionFailure(
        error,
        isInUse ? 'skills.installFailedDirInUse' : 'skills.installFailed',
      );
    },
  });
}

/** Returns a mutation that updates an installed skill of the public market. */
export function useUpdateMarketSkill() {
  const { skills } = useRpc();
  const refresh = useRefreshSkills();
  return useMutation({
    meta: { showsFailure: true },
    mutationFn: ({ folderName }: { folderName: string; name: string }) =>
      updateMarketSkill(skills, folderName),
    onSuccess: (result, { name }) => {
      if (!result) return undefined;
      toast.success(t('skills.updated', { name }));
      return refresh();
    },
    onError: (error) => showExtensionFailure(error, 'skills.installFailed'),
  });
}
