import { useEffect, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { VmStatusEvent } from '#shared/vm-status.ts';

/** Says why the virtual machine could not start. A failed download is retried with the next command instead. */
export function VmStartErrorDialog() {
  const session = usePageSession();
  const [event, setEvent] = useState<VmStatusEvent>();
  useEffect(() => session.onDesktopEvent('onVmStatus', setEvent), [session]);
  if (!event?.errorKey || event.errorKey === 'download_failed') return null;
  const close = (): void => setEvent(undefined);
  return (
    <Dialog
      isOpen
      onClose={close}
      title={t('vm.startError.title')}
      description={t(`vm.startError.${event.errorKey}`)}
      footer={<Button onClick={close}>{t('common.close')}</Button>}
    >
      <p className="text-small whitespace-pre-wrap text-muted">{event.message}</p>
    </Dialog>
  );
}
