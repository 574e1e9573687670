import { useMutation, useQuery } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { QrCode } from '#renderer/platform/design/qr-code.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { CopiedValue } from '#renderer/platform/design/steps.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';

const refreshMs = 1000;

/** Shows a code for a phone to scan, and then asks whether to allow that phone. Closing it makes the code useless. */
export function PairingDialog({ onClose }: { onClose: () => void }) {
  const { phone } = useRpc();
  const started = useQuery({
    queryKey: ['phone-pairing'],
    queryFn: () => phone.startPairing.mutate(),
    // Each dialog gets a code of its own and keeps it.
    gcTime: 0,
    staleTime: Infinity,
    retry: false,
  });
  const id = started.data?.id ?? '';
  const { data: pairing = started.data } = useQuery({
    ...phone.getPairing.queryOptions({ id }),
    enabled: id !== '',
    refetchInterval: refreshMs,
  });
  const close = (): void => {
    // A code that is no longer on the screen must not work.
    if (id) void phone.cancelPairing.mutate({ id }).catch(() => {});
    onClose();
  };
  const decide = useMutation({
    ...phone.decidePairing.mutationOptions(),
    onSuccess(_result, { isAllowed }) {
      if (isAllowed) toast.success(t('phone.pair.done', { name: pairing?.phoneName ?? '' }));
      onClose();
    },
  });

  if (pairing?.state === 'asking') {
    const answer = (isAllowed: boolean) => () => decide.mutate({ id, isAllowed });
    return (
      <Dialog
        isOpen
        title={t('phone.pair.ask')}
        description={t('phone.pair.ask.text', {
          name: pairing.phoneName ?? '',
          digits: pairing.digits ?? '',
        })}
        onClose={close}
        footer={
          <>
            <Button onClick={answer(false)}>{t('phone.pair.refuse')}</Button>
            <Button kind="primary" isBusy={decide.isPending} onClick={answer(true)}>
              {t('phone.pair.allow')}
            </Button>
          </>
        }
      />
    );
  }
  const isExpired = pairing?.state === 'expired';
  return (
    <Dialog
      isOpen
      title={t('phone.connect')}
      description={t(isExpired ? 'phone.pair.expired' : 'phone.pair.text')}
      onClose={close}
      footer={
        isExpired && (
          <Button kind="primary" onClick={() => void started.refetch()}>
            {t('phone.pair.renew')}
          </Button>
        )
      }
    >
      {started.isError && (
        <ErrorState error={started.error} onRetry={() => void started.refetch()} />
      )}
      {started.isPending && <SkeletonLines label={t('design.loading')} count={3} />}
      {pairing?.state === 'waiting' && (
        <>
          <div className="mx-auto mb-4 size-64 overflow-hidden rounded-card border border-line">
            <QrCode text={pairing.link} label={t('phone.pair.code')} />
          </div>
          <p className="mb-1 text-small text-muted">{t('phone.pair.link')}</p>
          <CopiedValue values={[pairing.link]} label={t('phone.pair.copy')} />
        </>
      )}
    </Dialog>
  );
}
