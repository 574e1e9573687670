import { useQuery } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useOpenNotices } from './closed-notices.ts';
import { NoticeCard } from './notice-card.tsx';

export default function SidebarNotices() {
  const { homeContent } = useRpc();
  const { data } = useQuery(homeContent.listNotices.queryOptions({ place: 'sidebar' }));
  const [[notice], close] = useOpenNotices(data);
  return notice && <NoticeCard notice={notice} onClose={close} />;
}
