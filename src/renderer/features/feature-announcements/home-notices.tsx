import { useQuery } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { ActivityCard } from './activity-card.tsx';
import { useOpenNotices } from './closed-notices.ts';
import { NoticeCard } from './notice-card.tsx';

/** Shows at most one announcement and one activity, because the page is there for the user's own work. */
export default function HomeNotices() {
  const { homeContent } = useRpc();
  const { data } = useQuery(homeContent.listNotices.queryOptions({ place: 'home' }));
  const activity = useQuery(homeContent.getActivity.queryOptions()).data;
  const [[notice], close] = useOpenNotices(data);
  const [[shownActivity]] = useOpenNotices(activity ? [activity] : []);
  return (
    <>
      {notice && <NoticeCard notice={notice} onClose={close} />}
      {shownActivity && (
        <ActivityCard key={shownActivity.id} activity={shownActivity} onClose={close} />
      )}
    </>
  );
}
