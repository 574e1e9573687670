import { useQuery } from '@tanstack/react-query';
import { Bell, WifiOff } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { Card } from '#renderer/platform/design/card.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatDay } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { notificationCenterRevisionFlag } from '#shared/notification-center/flag.ts';
import type { ProjectedMessage } from '#shared/notification-center/inbox.ts';
import { cardOf } from './card-of.ts';
import { useInbox } from './use-inbox.ts';

export default function NotificationsView() {
  const { notificationCenter: rpc } = useRpc();
  const { data, error, refetch } = useInbox();
  const { messages } = data ?? {};
  const gateRevision = useFeatureFlag(notificationCenterRevisionFlag);
  const status = useQuery({
    ...rpc.status.queryOptions({ gateRevision }),
    enabled: messages?.length === 0,
  });
  useReadMessages(messages);
  const [openedAt] = useState(() => Date.now());
  return (
    <>
      <MainHeader title={t('notificationCenter.title')} />
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">
        <div className="mx-auto flex w-full max-w-3xl flex-1 flex-col px-6 pt-2 pb-8">
          {error && <ErrorState error={error} onRetry={() => void refetch()} />}
          {!error && !messages && <SkeletonLines label={t('design.loading')} />}
          {messages?.length === 0 && <NoMessages isOffline={status.data?.ready === false} />}
          {messages && messages.length > 0 && (
            <ul aria-label={t('notificationCenter.title')} className="space-y-3">
              {messages.map((message) => (
                <li key={message.id}>
                  <Message message={message} openedAt={openedAt} />
                </li>
              ))}
            </ul>
          )}
        </div>
      </div>
    </>
  );
}

/** Marks what is shown as read. If that fails, it happens at the next visit. */
function useReadMessages(messages: ProjectedMessage[] | undefined): void {
  const { notificationCenter: rpc } = useRpc();
  useEffect(() => {
    const unread = (messages ?? []).filter(({ readAt }) => readAt === undefined);
    const ids = unread.map(({ id }) => id);
    if (ids.length > 0) rpc.markRead.mutate({ ids }).catch(() => {});
  }, [messages, rpc]);
}

function NoMessages({ isOffline }: { isOffline: boolean }) {
  const name = isOffline ? 'notificationCenter.offline' : 'notificationCenter.empty';
  return <EmptyState icon={isOffline ? WifiOff : Bell} title={t(name)} text={t(`${name}.text`)} />;
}

function Message({ message, openedAt }: { message: ProjectedMessage; openedAt: number }) {
  const { title, text, pages = [] } = cardOf(message);
  const marks = [
    // It was unread when the list was opened.
    (message.readAt ?? openedAt) >= openedAt && t('notificationCenter.new'),
    (message.pinExpiresAt ?? 0) > openedAt && t('notificationCenter.pinned'),
    formatDay(new Date(message.deliveredAt)),
  ];
  return (
    <Card className="space-y-2 px-4 py-3">
      <div>
        <h2 className="font-medium">{title}</h2>
        <p className="text-small text-muted">{marks.filter(Boolean).join(' · ')}</p>
      </div>
      {text && <p className="whitespace-pre-line">{text}</p>}
      {pages.map((page, index) => (
        <section key={index} className="space-y-2">
          {page.title && <h3 className="font-medium">{page.title}</h3>}
          <p className="whitespace-pre-line">{page.text}</p>
          {page.actions && page.actions.length > 0 && (
            <div className="flex flex-wrap gap-2">
              {page.actions.map(({ label, url, settingsPage }) => (
                <Button
                  key={label}
                  onClick={() => {
                    if (url !== undefined) void openExternal(url);
                    else mainNavigation.navigate({ type: 'settings', page: settingsPage });
                  }}
                >
                  {label}
                </Button>
              ))}
            </div>
          )}
        </section>
      ))}
    </Card>
  );
}
