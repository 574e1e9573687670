import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useAtomValue, useSetAtom } from 'jotai';
import { Download, Ellipsis, ExternalLink, MessageSquareText, Trash2 } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { Status, type StatusTone } from '#renderer/platform/design/status.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { FeedbackDeliveryItem } from '#shared/diagnostics/feedback.ts';
import {
  type FeedbackDeliveryState,
  type FeedbackFailureNotice,
  feedbackStageOfStep,
} from '#shared/diagnostics/feedback-timeline.ts';
import { useFeedbackRpc } from './delivery-context.ts';
import { isFeedbackFollowedAtom } from './dialog-state.ts';
import { formatFeedbackTime } from './feedback-time.ts';

const pollMs = 3000;

const tones: Record<FeedbackDeliveryState, StatusTone> = {
  queued: 'busy',
  sending: 'busy',
  confirming: 'busy',
  completed: 'ok',
  'waiting-network': 'warning',
  'needs-attention': 'error',
  expired: 'off',
};

/** Lists what the user has sent, and how each has fared. */
export function FeedbackHistory(props: { onWrite: () => void; onClose: () => void }) {
  const { onWrite, onClose } = props;
  const { auth } = useFeedbackRpc();
  const { data, error, isPending, refetch } = useQuery({
    ...auth.feedbackDeliveries.queryOptions(),
    refetchInterval: pollMs,
  });
  const failures = useQuery(auth.feedbackDiagnosticFailures.queryOptions({})).data ?? [];
  return (
    <Dialog
      isOpen
      onClose={onClose}
      title={t('feedback.history')}
      width="wide"
      footer={<Button onClick={onWrite}>{t('feedback.button.label')}</Button>}
    >
      {isPending && <SkeletonLines label={t('design.loading')} />}
      {error && <ErrorState error={error} onRetry={() => void refetch()} />}
      {data?.length === 0 && (
        <EmptyState icon={MessageSquareText} title={t('feedback.history.empty')} />
      )}
      {data && data.length > 0 && (
        <List label={t('feedback.history')} isLabelHidden>
          {data.map((item) => (
            <DeliveryRow
              key={item.requestId}
              item={item}
              failure={failures.find(({ requestId }) => requestId === item.requestId)}
            />
          ))}
        </List>
      )}
    </Dialog>
  );
}

function DeliveryRow({
  item,
  failure,
}: {
  item: FeedbackDeliveryItem;
  failure?: FeedbackFailureNotice;
}) {
  const { requestId, createdAt, state, canRetry, url, isLogRequest } = item;
  const description = isLogRequest ? t('feedback.logRequest') : item.description;
  const { auth } = useFeedbackRpc();
  const follow = useSetAtom(isFeedbackFollowedAtom);
  const reload = useReload();
  const retry = useMutation({
    ...auth.feedbackRetry.mutationOptions(),
    onSuccess() {
      follow(true);
      return reload();
    },
  });
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  const time = formatFeedbackTime(createdAt, useAtomValue(languageAtom), timeZone);
  return (
    <ListRow
      title={description}
      text={
        <Status tone={tones[state]}>
          {time} · {describeState(item, failure)}
        </Status>
      }
    >
      {url && (
        <IconButton
          icon={ExternalLink}
          label={t('feedback.openLink')}
          onClick={() => void openExternal(url)}
        />
      )}
      {canRetry && (
        <Button isBusy={retry.isPending} onClick={() => retry.mutate({ requestId })}>
          {t('common.retry')}
        </Button>
      )}
      {tones[state] !== 'busy' && <DeliveryMenu item={item} name={description} />}
    </ListRow>
  );
}

function DeliveryMenu({ item, name }: { item: FeedbackDeliveryItem; name: string }) {
  const { requestId, state } = item;
  const { auth } = useFeedbackRpc();
  const reload = useReload();
  const save = useMutation({
    ...auth.feedbackArchiveSave.mutationOptions(),
    onSuccess(result) {
      if (result && !result.included) toast.warning(t('feedback.package.gone'));
    },
  });
  const remove = useMutation({ ...auth.feedbackRemove.mutationOptions(), onSuccess: reload });
  const forget = async (): Promise<void> => {
    const question = {
      title: t('feedback.remove.title'),
      text: t('feedback.remove.text'),
      action: t('feedback.remove'),
      isDangerous: true,
    };
    if (await confirm(question)) remove.mutate({ requestId });
  };
  return (
    <Menu
      align="end"
      entries={[
        ...(state === 'completed'
          ? []
          : [
              {
                icon: Download,
                label: t('feedback.package.save'),
                onSelect: () => save.mutate({ requestId }),
              },
            ]),
        {
          icon: Trash2,
          label: t('feedback.remove'),
          isDangerous: true,
          onSelect: () => void forget(),
        },
      ]}
    >
      <IconButton icon={Ellipsis} label={t('feedback.more', { name })} />
    </Menu>
  );
}

function useReload() {
  const { auth } = useFeedbackRpc();
  const queryClient = useQueryClient();
  return () => queryClient.invalidateQueries(auth.feedbackDeliveries.queryFilter());
}

function describeState(
  { state, isLocalOnly, attentionReason }: FeedbackDeliveryItem,
  failure: FeedbackFailureNotice | undefined,
): string {
  if (state === 'completed' && isLocalOnly) return t('feedback.state.local');
  if (state !== 'needs-attention') return t(`feedback.state.${state}`);
  if (attentionReason === 'files') return t('feedback.attention.files');
  if (attentionReason === 'rejected') return t('feedback.attention.rejected');
  if (!failure) return t('feedback.state.needs-attention');
  const stage = t(`feedback.stage.${feedbackStageOfStep(failure.phase)}`);
  return t('feedback.notice.failure', { stage });
}
