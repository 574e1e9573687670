import { useQuery, useQueryClient } from '@tanstack/react-query';
import { usePageSession, useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { useOpenNotices } from './closed-notices.ts';
import { FeatureAnnouncementDialog } from './feature-announcement-dialog.tsx';
import { runAction } from './notice-card.tsx';
import { useFeatureAnnouncementBlocked } from './use-feature-announcement-blocked.ts';

/** Announces a new feature once, and keeps everything that the service announces up to date. */
export default function StartupAnnouncement() {
  const { homeContent, skills } = useRpc();
  const queryClient = useQueryClient();
  const isBlocked = useFeatureAnnouncementBlocked(usePageSession().scope.identityKey);
  const { data } = useQuery(homeContent.listNotices.queryOptions({ place: 'startup' }));
  const [[notice], close] = useOpenNotices(data);
  useSubscription(homeContent.onChanged, undefined, {
    onData() {
      for (const procedure of [
        homeContent.getActivity,
        homeContent.hasStandardBanner,
        homeContent.listBanners,
        homeContent.listFeaturedItems,
        homeContent.listNotices,
        homeContent.listScheduleTemplates,
        homeContent.listSuggestions,
        skills.getAnnouncements,
      ]) {
        void queryClient.invalidateQueries(procedure.queryFilter());
      }
    },
  });
  if (isBlocked || !notice) return null;
  const { id, title, text, imageSrc, actions } = notice;
  return (
    <FeatureAnnouncementDialog
      announcement={{
        title,
        description: text,
        buttons: actions.map(({ label }) => ({ id: label, text: label })),
      }}
      labels={{
        badge: t('home.announcement.badge'),
        highlightTitle: t('home.announcement.highlight'),
        imageFallback: title,
        close: t('home.announcement.close'),
      }}
      imageSrc={imageSrc}
      onClose={() => close(id)}
      onButton={(chosen) => {
        close(id);
        const action = actions.find(({ label }) => label === chosen);
        if (action) runAction(action);
      }}
    />
  );
}
