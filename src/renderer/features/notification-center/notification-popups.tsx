import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { notificationCenterRevisionFlag } from '#shared/notification-center/flag.ts';
import { cardOf } from './card-of.ts';

/** Announces new and pinned messages, each once. */
export default function NotificationPopups() {
  const { notificationCenter: rpc } = useRpc();
  const queryClient = useQueryClient();
  const gateRevision = useFeatureFlag(notificationCenterRevisionFlag);
  const shown = useRef(new Set<string>());
  const { data: messages } = useQuery(rpc.popupList.queryOptions());
  useSubscription(
    rpc.onPopupChanged,
    { gateRevision },
    { onData: () => void queryClient.invalidateQueries(rpc.popupList.queryFilter()) },
  );
  useEffect(() => {
    for (const message of messages ?? []) {
      if (shown.current.has(message.id)) continue;
      shown.current.add(message.id);
      const open = () => mainNavigation.navigate({ type: 'notifications' });
      const action = { label: t('notificationCenter.show'), onClick: open };
      toast.info(cardOf(message).title, { id: message.id, duration: 10_000, action });
    }
  }, [messages]);
  return null;
}
