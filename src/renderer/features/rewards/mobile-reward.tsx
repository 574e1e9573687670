import { useQuery } from '@tanstack/react-query';
import { useAtom } from 'jotai';
import { Smartphone } from 'lucide-react';
import * as z from 'zod/mini';
import { Button } from '#renderer/platform/design/button.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { ownStoredAtom } from '#renderer/platform/storage/page-storage.ts';
import { APP_DOWNLOAD_URL } from '#shared/profile/product-links.ts';
import { RewardCard } from './reward-card.tsx';

/** The campaign whose card the user has closed. */
const closedCampaignOf = ownStoredAtom('closed-mobile-reward', z.string(), '');

/** Offers the reward for using the app on the phone, until the user has it. */
export default function MobileReward({ campaignId }: { campaignId: string }) {
  const { rpc, scope } = usePageSession();
  const [closedCampaign, setClosedCampaign] = useAtom(closedCampaignOf(scope.identityKey));
  const isClosed = closedCampaign === campaignId;
  const { data: isOpen } = useQuery({
    ...rpc.rewards.hasMobileDownloadReward.queryOptions({ campaignId }),
    enabled: !isClosed,
  });
  if (isClosed || !isOpen) return null;
  return (
    <RewardCard
      icon={Smartphone}
      title={t('mobileReward.title')}
      text={t('mobileReward.text')}
      onClose={() => setClosedCampaign(campaignId)}
    >
      <Button size="small" onClick={() => void openExternal(APP_DOWNLOAD_URL)}>
        {t('mobileReward.action')}
      </Button>
    </RewardCard>
  );
}
