import { BellDot } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { notificationCenterFlag } from '#shared/notification-center/flag.ts';
import { useInbox } from './use-inbox.ts';

const NotificationPopups = lazyWithTexts(() => import('./notification-popups.tsx'));

export function NotificationPopupHost() {
  return useFeatureFlag(notificationCenterFlag) && <NotificationPopups />;
}

/** Leads to the inbox while it has unread messages. The link among the others may be under "More". */
export function UnreadItem() {
  return useFeatureFlag(notificationCenterFlag) && <UnreadMessages />;
}

function UnreadMessages() {
  const { unreadCount: count = 0 } = useInbox().data ?? {};
  if (count === 0) return null;
  return (
    <IconButton
      icon={BellDot}
      label={t('notificationCenter.unread', { count })}
      onClick={() => mainNavigation.navigate({ type: 'notifications' })}
    />
  );
}
