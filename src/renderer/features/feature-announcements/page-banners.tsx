import { useQuery } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type { ExtensionPage } from '#shared/home/content.ts';
import { useOpenNotices } from './closed-notices.ts';
import { NoticeCard } from './notice-card.tsx';

/** Shows what the service announces about the skills, plugins or connectors. */
export default function PageBanners({ page }: { page: ExtensionPage }) {
  const { data } = useQuery(useRpc().homeContent.listBanners.queryOptions({ page }));
  const [notices, close] = useOpenNotices(data);
  return notices.map((notice) => <NoticeCard key={notice.id} notice={notice} onClose={close} />);
}
