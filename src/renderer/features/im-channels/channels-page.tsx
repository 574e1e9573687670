import { t } from '#renderer/platform/locale/t.ts';
import { ChannelList } from './channel-list.tsx';
import { PairedSessions } from './pairing/paired-sessions.tsx';
import { PendingRequests } from './pairing/pending-requests.tsx';

/** The settings page on which the user connects chat apps and decides who may write to the agent. */
export default function ChannelsPage() {
  return (
    <>
      <p className="mb-6 text-muted">{t('channels.intro')}</p>
      <PendingRequests />
      <ChannelList />
      <PairedSessions />
    </>
  );
}
