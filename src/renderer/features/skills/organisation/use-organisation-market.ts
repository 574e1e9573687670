import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { resetEnterpriseMarketQueries } from '#renderer/platform/market/market-queries.ts';
import { resolveEnterpriseSkillMarketAdapter } from './market-adapter.ts';
import { resolveSkillMarketPageView, type SkillMarketFrameConfig } from './page-mode.ts';

/** Returns whether the organisation's skill market is drawn here or is a web page of its own. */
export function useOrganisationMarket({ hasNativeNavRequest }: { hasNativeNavRequest: boolean }) {
  const rpc = useRpc();
  const queryClient = useQueryClient();
  const { marketplace } = rpc;
  const adapter = resolveEnterpriseSkillMarketAdapter();
  const frames = useQuery(marketplace.marketFrames.queryOptions());
  const settings = useQuery(marketplace.capabilitySettings.queryOptions());
  const bootstrap = useQuery(
    marketplace.enterpriseBootstrap.queryOptions({ contentType: 'skills' }),
  );
  const frame = frames.data?.skill;
  const iframeConfig: SkillMarketFrameConfig | null =
    frames.data && settings.data
      ? {
          enterpriseEnabled: settings.data.skill.customEntryEnabled ?? frame !== undefined,
          iframeUrl: frame?.url,
          skillCustomEntryMode: settings.data.skill.customEntryMode,
        }
      : null;
  const isEligible = bootstrap.data?.eligible === true;
  const pageView = resolveSkillMarketPageView({
    marketAuthFailed: bootstrap.data?.unavailableReason === 'unauthorized',
    workbenchRoute: adapter.resolveWorkbenchRoute({
      iframeConfig,
      nativeEnterpriseStatus: bootstrap.isPending
        ? 'loading'
        : isEligible
          ? 'available'
          : 'unavailable',
    }),
    configLoadFailed: frames.isError || settings.isError,
    iframeConfig,
    hasNativeNavRequest,
  });
  return {
    adapter,
    pageView,
    frame,
    isTabVisible: adapter.resolveEnterpriseTabVisible({
      isEligible,
      hasFrame: frame !== undefined && iframeConfig?.enterpriseEnabled === true,
    }),
    reload: async (): Promise<void> => {
      await Promise.all([frames.refetch(), resetEnterpriseMarketQueries({ queryClient, rpc })]);
    },
    /** Signs in to the organisation's market again. */
    signInAgain: async (): Promise<void> => {
      await marketplace.requestEnterpriseMarketRelogin.mutate();
      await resetEnterpriseMarketQueries({ queryClient, rpc });
    },
  };
}

export type OrganisationMarket = ReturnType<typeof useOrganisationMarket>;
