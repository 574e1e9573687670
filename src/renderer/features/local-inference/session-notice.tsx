import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type {
  LocalModelOccupancy,
  LocalModelSessionOwner,
} from '#shared/local-inference/session.ts';
import { localModelFailures } from './failures.ts';
import { openLocalModelSetup, useLocalModelSetup } from './use-setup.ts';

/** How often a session that is ending is looked at, to notice that it takes too long. */
const endingPollMs = 5000;

/** Says who holds the model of this device, and lets the user release it or continue on a newer one. */
export default function SessionNotice({ subChatId }: { subChatId: string }) {
  const { localModelSessions } = useRpc();
  const queryClient = useQueryClient();
  const query = localModelSessions.getSnapshot.queryOptions({ subChatId });
  const { data: session } = useQuery({
    ...query,
    refetchInterval: ({ state }) => state.data?.state?.phase === 'ending' && endingPollMs,
  });
  useSubscription(localModelSessions.changes, undefined, {
    onData: () => void queryClient.invalidateQueries(query),
  });
  if (!session?.local) return null;
  return <SessionState subChatId={subChatId} session={session} />;
}

interface SessionStateProps {
  subChatId: string;
  session: LocalModelOccupancy;
}

function SessionState({ subChatId, session }: SessionStateProps) {
  const { state, owner, continuation, endingOverdue, occupiedByOtherIdentity } = session;
  const { localModelSessions } = useRpc();
  const end = useMutation(localModelSessions.end.mutationOptions());
  const release = async ({ subChatId: id, name }: LocalModelSessionOwner): Promise<void> => {
    const isAgreed = await confirm({
      title: t('localModel.session.release.title'),
      text: t('localModel.session.release.text', { name }),
      action: t('localModel.session.release'),
    });
    if (isAgreed) end.mutate({ subChatId: id });
  };
  const button = (label: string, onClick: () => void): ReactNode => (
    <Button kind="quiet" isBusy={end.isPending} onClick={onClick}>
      {label}
    </Button>
  );
  if (state?.phase === 'ending') {
    const retry = endingOverdue && !end.isPending;
    return (
      <Notice
        tone={retry ? 'warning' : 'info'}
        action={retry && button(t('localModel.session.retry'), () => end.mutate({ subChatId }))}
      >
        {t(retry ? 'localModel.session.overdue' : 'localModel.session.ending')}
      </Notice>
    );
  }
  if (continuation) {
    return <NewerModel subChatId={subChatId} model={continuation.targetDisplayName} />;
  }
  if (state?.phase === 'ended') {
    return <Notice tone="info">{t('localModel.session.ended')}</Notice>;
  }
  if (occupiedByOtherIdentity) {
    return <Notice tone="warning">{t('localModel.session.occupiedByOther')}</Notice>;
  }
  if (!owner) return null;
  const releaseButton = button(t('localModel.session.release'), () => void release(owner));
  if (owner.subChatId === subChatId) {
    return <OwnSession subChatId={subChatId} release={releaseButton} />;
  }
  const open = (): void =>
    void mainNavigation.navigate({
      type: 'chat',
      chatId: owner.chatId,
      subChatId: owner.subChatId,
    });
  return (
    <Notice
      tone="warning"
      action={
        <span className="flex items-center gap-1">
          {button(t('localModel.session.open'), open)}
          {releaseButton}
        </span>
      }
    >
      {t('localModel.session.occupied', { name: owner.name })}
    </Notice>
  );
}

/** Offers to start the server again after it has failed. A turn starts it only if it was stopped. */
function OwnSession({ subChatId, release }: { subChatId: string; release: ReactNode }) {
  const { localModelSessions } = useRpc();
  const hasFailed = useLocalModelSetup()?.state?.phase === 'failed';
  const start = useMutation({
    ...localModelSessions.start.mutationOptions(),
    // The set-up says what is wrong.
    onSuccess: ({ phase }) => phase !== 'ready' && openLocalModelSetup(),
  });
  if (!hasFailed && !start.isPending) {
    return (
      <Notice tone="info" action={release}>
        {t('localModel.session.active')}
      </Notice>
    );
  }
  return (
    <Notice
      tone="warning"
      action={
        <Button kind="quiet" isBusy={start.isPending} onClick={() => start.mutate({ subChatId })}>
          {t('localModel.session.retry')}
        </Button>
      }
    >
      {t('localModel.new.stopped')}
    </Notice>
  );
}

function NewerModel({ subChatId, model }: { subChatId: string; model: string }) {
  const { localModelSessions } = useRpc();
  const proceed = useMutation({
    ...localModelSessions.continueOnNewerModel.mutationOptions(),
    onSuccess: (chat) => void mainNavigation.navigate({ type: 'chat', ...chat }),
    onError: (error) => showErrorToast(error, localModelFailures),
    meta: { showsFailure: true },
  });
  return (
    <Notice
      tone="info"
      action={
        <Button
          kind="quiet"
          isBusy={proceed.isPending}
          onClick={() => proceed.mutate({ subChatId })}
        >
          {t('localModel.session.continue')}
        </Button>
      }
    >
      {t('localModel.session.newer', { model })}
    </Notice>
  );
}
