import { useQuery } from '@tanstack/react-query';
import { Pencil, Plus, Store } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { Status, type StatusTone } from '#renderer/platform/design/status.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { otherPlatform, shopsFlag } from '#shared/shops/records.ts';
import { EvidencePicture } from './evidence-picture.tsx';
import { ShopDialog } from './shop-dialog.tsx';
import {
  type Shop,
  type ShopsData,
  shopFailureTexts,
  useShopRequest,
  useShopUpdate,
} from './use-shops.ts';
import { VerificationDialog } from './verification-dialog.tsx';

type ReviewStatus = 'passed' | 'reviewing' | 'rejected' | 'unverified';

/** The service may have further statuses. */
const statuses: Partial<Record<string, ReviewStatus>> = {
  passed: 'passed',
  reviewing: 'reviewing',
  // The shop cannot be changed until the service knows more.
  unknown: 'reviewing',
  rejected: 'rejected',
};
const tones: Record<ReviewStatus, StatusTone> = {
  passed: 'ok',
  reviewing: 'busy',
  rejected: 'error',
  unverified: 'off',
};

/** Lists the shops that the user runs on e-commerce platforms. */
export default function ShopsView() {
  // The view stays open when somebody signs in who works in another edition.
  if (useFeatureFlag(shopsFlag)) return <RegisteredShops />;
  return (
    <>
      <MainHeader title={t('shops.title')} />
      <EmptyState icon={Store} title={t('shops.notOffered')} text={t('shops.notOffered.text')} />
    </>
  );
}

function RegisteredShops() {
  const { shops } = useRpc();
  const request = useShopRequest();
  const { data, error, refetch } = useQuery(shops.get.queryOptions());
  // The list on this computer is shown at once, and news of the reviews when they are there.
  const news = useQuery({
    queryKey: ['shops', 'news'],
    queryFn: async () => (await request({ type: 'refresh' })).shops.length,
    refetchOnMount: 'always',
    enabled: data !== undefined,
  });
  /** The shop to change, or "new". */
  const [edited, setEdited] = useState<Shop | 'new'>();
  return (
    <>
      <MainHeader title={t('shops.title')} />
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">
        <div className="mx-auto flex w-full max-w-3xl flex-1 flex-col px-6 pt-2 pb-8">
          <PageIntro text={t('shops.text')}>
            {data && (data.canEnterShops || data.offer.platforms.length > 0) && (
              <Button icon={Plus} kind="primary" onClick={() => setEdited('new')}>
                {t('shops.add')}
              </Button>
            )}
          </PageIntro>
          {news.isError && <Notice tone="warning">{t('shops.stale')}</Notice>}
          {!data && !error && <SkeletonLines label={t('design.loading')} />}
          {!data && error && (
            <ErrorState error={error} texts={shopFailureTexts} onRetry={() => void refetch()} />
          )}
          {data && <Reward data={data} />}
          {data?.shops.length === 0 && <EmptyState icon={Store} title={t('shops.empty')} />}
          {data && data.shops.length > 0 && <Shops data={data} onEdit={setEdited} />}
        </div>
      </div>
      {data && edited && (
        <ShopDialog
          data={data}
          shop={edited === 'new' ? undefined : edited}
          onClose={() => setEdited(undefined)}
        />
      )}
      {data?.authorization?.url && (
        <VerificationDialog
          key={data.authorization.attemptId}
          attemptId={data.authorization.attemptId}
          url={data.authorization.url}
        />
      )}
    </>
  );
}

function Shops({ data, onEdit }: { data: ShopsData; onEdit: (shop: Shop) => void }) {
  const { canEnterShops, offer, reward } = data;
  const platformOf = ({ platform, platformName }: Shop): string =>
    platformName || (offer.platforms.find(({ id }) => id === platform)?.name ?? platform);
  return (
    <List label={t('shops.title')} isLabelHidden>
      {data.shops.map((shop) => {
        const status = statuses[shop.verification] ?? 'unverified';
        const isEditable =
          canEnterShops &&
          reward?.status !== 'succeeded' &&
          shop.platform === otherPlatform &&
          !['reviewing', 'unknown', 'passed'].includes(shop.verification);
        return (
          <ListRow
            key={shop.id}
            icon={Store}
            picture={shop.evidence && <EvidencePicture shopId={shop.id} evidence={shop.evidence} />}
            title={shop.name}
            text={[platformOf(shop), shop.failureReason].filter(Boolean).join(' · ')}
          >
            <Status tone={tones[status]}>{t(`shops.status.${status}`)}</Status>
            {isEditable && (
              <IconButton
                icon={Pencil}
                label={t('shops.edit', { name: shop.name })}
                onClick={() => onEdit(shop)}
              />
            )}
          </ListRow>
        );
      })}
    </List>
  );
}

/** Offers the reward for the shop that was verified last. */
function Reward({ data: { offer, reward, resumeShopId, shops } }: { data: ShopsData }) {
  const claim = useShopUpdate();
  const verified = shops.filter(({ verification }) => verification === 'passed');
  const shop = verified.find(({ id }) => id === resumeShopId) ?? verified[0];
  // Until the service has answered, the user may have the reward already.
  const isOpen = reward !== undefined && reward?.status !== 'succeeded';
  if (!offer.reward || !shop || !isOpen) return null;
  if (reward) return <Notice tone="info">{t('shops.reward.pending')}</Notice>;
  return (
    <Notice
      tone="info"
      action={
        <Button
          isBusy={claim.isPending}
          onClick={() =>
            claim.mutate(
              { type: 'claimReward', shopId: shop.id, entry: 'shops' },
              { onError: (error) => showErrorToast(error, shopFailureTexts) },
            )
          }
        >
          {t('shops.reward.claim')}
        </Button>
      }
    >
      {t('shops.reward', { name: shop.name, reward: offer.reward })}
    </Notice>
  );
}
