import { useMutation, useQuery } from '@tanstack/react-query';
import { AlertDialog } from 'radix-ui';
import { useEffect } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { useSignOut } from '#renderer/platform/account/use-sign-out.ts';
import { t } from '#renderer/platform/locale/t.ts';

/** Covers the window for as long as the organisation does not trust this device. It cannot be dismissed. */
export function TrustedDeviceDialog() {
  const session = usePageSession();
  const { auth } = session.rpc;
  const { data: status, refetch } = useQuery(auth.getTrustedDeviceStatus.queryOptions());
  const request = useMutation(auth.requestTrustedDevice.mutationOptions());
  const check = useMutation(auth.checkTrustedDevice.mutationOptions());
  const signOut = useSignOut();
  useEffect(
    () => session.onDesktopEvent('onTrustedDeviceStatusChanged', () => void refetch()),
    [session, refetch],
  );
  if (!status || status.state === 'allowed') return null;

  const review = status.state === 'rejected' ? status.request : undefined;
  const canRequest = status.state === 'can_request' || review?.locked === false;
  return (
    <AlertDialog.Root open>
      <AlertDialog.Portal>
        <AlertDialog.Overlay className="fixed inset-0 z-50 bg-sidebar" />
        <AlertDialog.Content className="fixed inset-0 z-50 m-auto h-fit w-[calc(100vw-2rem)] max-w-md rounded-card bg-raised p-5 shadow-floating outline-none">
          <AlertDialog.Title className="text-title font-semibold">
            {t('auth.device.title')}
          </AlertDialog.Title>
          <AlertDialog.Description aria-live="polite" className="mt-1 text-muted">
            {t(`auth.device.${status.state}`)}
          </AlertDialog.Description>
          {review?.reviewComment && <p className="mt-3 wrap-anywhere">{review.reviewComment}</p>}
          {check.data === false && (
            <p role="alert" className="mt-3 text-danger">
              {t('auth.failure.NETWORK')}
            </p>
          )}
          <div className="mt-5 flex flex-wrap justify-end gap-2">
            <Button kind="quiet" isBusy={signOut.isPending} onClick={() => signOut.mutate()}>
              {t('auth.signOut')}
            </Button>
            {/* The dialog gives the focus to this element when it opens. */}
            <AlertDialog.Cancel asChild>
              <Button isBusy={check.isPending} onClick={() => check.mutate()}>
                {t('auth.device.check')}
              </Button>
            </AlertDialog.Cancel>
            {canRequest && (
              <Button kind="primary" isBusy={request.isPending} onClick={() => request.mutate()}>
                {t('auth.device.request')}
              </Button>
            )}
          </div>
        </AlertDialog.Content>
      </AlertDialog.Portal>
    </AlertDialog.Root>
  );
}
