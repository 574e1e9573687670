import { useQuery } from '@tanstack/react-query';
import { CopyButton } from '#renderer/platform/design/copy-button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { channelNameOf } from '#renderer/platform/im-channels/channel-names.ts';
import { formatTime } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { channelFailures } from '../channel-failures.ts';

interface PairingCodeDialogProps {
  channelId: string;
  onClose: () => void;
}

/** Shows a code with which somebody can pair without waiting for the user's approval. */
export function PairingCodeDialog({ channelId, onClose }: PairingCodeDialogProps) {
  const { channelPairing } = useRpc();
  const query = useQuery({
    queryKey: ['pairing-code', channelId],
    queryFn: () => channelPairing.generateCode.mutate({ channelId }),
    // Each code works once, so every dialog gets a new one and keeps it.
    gcTime: 0,
    staleTime: Infinity,
  });
  const channel = channelNameOf(channelId);
  return (
    <Dialog
      isOpen
      title={t('channels.pairingCode.title', { channel })}
      description={t('channels.pairingCode.text', { channel })}
      onClose={onClose}
    >
      {query.isPending && <SkeletonLines label={t('design.loading')} count={1} />}
      {query.isError && (
        <ErrorState
          error={query.error}
          texts={channelFailures}
          onRetry={() => void query.refetch()}
        />
      )}
      {query.data && (
        <div className="flex flex-col items-center gap-1 py-2">
          <p className="flex items-center gap-2">
            <code className="selectable text-heading font-semibold tracking-wider">
              {query.data.code}
            </code>
            <CopyButton text={() => query.data.code} label={t('channels.pairingCode.copy')} />
          </p>
          <p className="text-small text-muted">
            {t('channels.pairingCode.expires', {
              time: formatTime(new Date(query.data.expiresAt)),
            })}
          </p>
        </div>
      )}
    </Dialog>
  );
}
