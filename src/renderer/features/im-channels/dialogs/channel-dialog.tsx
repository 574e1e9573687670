import { useQueryErrorResetBoundary } from '@tanstack/react-query';
import { type ReactNode, Suspense } from 'react';
import { useFocusAfterwards } from '#renderer/platform/design/dialog-content.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { channelNameOf } from '#renderer/platform/im-channels/channel-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { ErrorBoundary } from '#renderer/platform/workbench/error-boundary.tsx';
import { channelFailures } from '../channel-failures.ts';
import { DorpaDialog } from './dorpa-dialog.tsx';
import { FeishuDialog } from './feishu-dialog.tsx';
import { TeamsDialog } from './msteams-dialog.tsx';
import { SlackDialog } from './slack-dialog.tsx';
import { TambloDialog } from './tamblo-dialog.tsx';
import { WecomBotDialog } from './wecom-bot-dialog.tsx';
import { WeixinDialog } from './weixin-dialog.tsx';
import { WhatsAppDialog } from './whatsapp-dialog.tsx';

const dialogs: Partial<Record<string, (onClose: () => void) => ReactNode>> = {
  slack: (onClose) => <SlackDialog onClose={onClose} />,
  msteams: (onClose) => <TeamsDialog onClose={onClose} />,
  feishu: (onClose) => <FeishuDialog channelId="feishu" onClose={onClose} />,
  lark: (onClose) => <FeishuDialog channelId="lark" onClose={onClose} />,
  tamblo: (onClose) => <TambloDialog channelId="tamblo" onClose={onClose} />,
  'tamblo-global': (onClose) => <TambloDialog channelId="tamblo-global" onClose={onClose} />,
  'corp-tamblo': (onClose) => <TambloDialog channelId="corp-tamblo" onClose={onClose} />,
  'wecom-bot': (onClose) => <WecomBotDialog onClose={onClose} />,
  weixin: (onClose) => <WeixinDialog onClose={onClose} />,
  whatsapp: (onClose) => <WhatsAppDialog onClose={onClose} />,
  dorpa: (onClose) => <DorpaDialog onClose={onClose} />,
};

/** Returns whether the user can set the channel up here. */
export function hasChannelDialog(channelId: string): boolean {
  return channelId in dialogs;
}

interface ChannelDialogProps {
  channelId: string;
  onClose: () => void;
}

/** Explains how to set up a chat app, and connects it. */
export function ChannelDialog({ channelId, onClose }: ChannelDialogProps) {
  useFocusAfterwards();
  const queries = useQueryErrorResetBoundary();
  const title = channelNameOf(channelId);
  return (
    <ErrorBoundary
      subject={channelId}
      fallback={(error, retry) => (
        <Dialog isOpen title={title} onClose={onClose}>
          <ErrorState
            error={error}
            texts={channelFailures}
            onRetry={() => {
              queries.reset();
              retry();
            }}
          />
        </Dialog>
      )}
    >
      <Suspense
        fallback={
          <Dialog isOpen title={title} onClose={onClose}>
            <SkeletonLines label={t('design.loading')} />
          </Dialog>
        }
      >
        {dialogs[channelId]?.(onClose)}
      </Suspense>
    </ErrorBoundary>
  );
}
