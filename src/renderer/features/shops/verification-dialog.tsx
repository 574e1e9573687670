import { useQuery } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { Status } from '#renderer/platform/design/status.tsx';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { shopFailureTexts, type ShopsData, useShopRequest, useShopUpdate } from './use-shops.ts';

const checkIntervalMs = 2000;

interface Props {
  attemptId: string;
  /** The page on which the user confirms the shop. */
  url: string;
}

/** Waits until the user has confirmed a shop on the page of its platform. */
export function VerificationDialog({ attemptId, url }: Props) {
  const request = useShopRequest();
  const cancel = useShopUpdate();
  const { isError } = useQuery({
    queryKey: ['shops', 'verification', attemptId],
    async queryFn() {
      const data = await request({ type: 'checkAuthorization', attemptId });
      if (data.authorization?.attemptId !== attemptId) announce(data);
      return data.authorization !== null;
    },
    // A check after the user has cancelled would report that the shop was not verified.
    enabled: !cancel.isPending && !cancel.isSuccess,
    refetchInterval: checkIntervalMs,
    refetchIntervalInBackground: true,
    retry: false,
    gcTime: 0,
  });
  const stop = (): void =>
    cancel.mutate(
      { type: 'cancelAuthorization', attemptId },
      { onError: (error) => showErrorToast(error, shopFailureTexts) },
    );
  return (
    <Dialog
      isOpen
      title={t('shops.waiting')}
      description={t('shops.waiting.text')}
      ignoresOutsideClicks
      onClose={stop}
      footer={
        <>
          <Button onClick={stop}>{t('common.cancel')}</Button>
          <Button kind="primary" onClick={() => void openExternal(url)}>
            {t('shops.waiting.again')}
          </Button>
        </>
      }
    >
      {isError && <Status tone="warning">{t('shops.waiting.unreachable')}</Status>}
    </Dialog>
  );
}

function announce({ kibuyAttempt }: ShopsData): void {
  if (kibuyAttempt?.status === 'passed') toast.success(t('shops.verified'));
  else if (kibuyAttempt?.failureCode === 'timeout') toast.warning(t('shops.timeout'));
  else toast.warning(kibuyAttempt?.failureReason ?? t('shops.notVerified'));
}
