import { useQuery } from '@tanstack/react-query';
import { atom, useAtom } from 'jotai';
import { Button } from '#renderer/platform/design/button.tsx';
import { isMac } from '#renderer/platform/design/key-hint.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { WORKBENCH_EVENTS } from '#shared/tracking-events/workbench.ts';

const isDismissedAtom = atom(false);

/** Warns on macOS that the application runs from a disk image, where it vanishes when that is ejected. */
export function DiskImageWarning({ enabled = isMac }: { enabled?: boolean }) {
  const { app } = useRpc();
  const [isDismissed, setIsDismissed] = useAtom(isDismissedAtom);
  const { data } = useQuery({ ...app.checkDmgMount.queryOptions(), enabled, staleTime: Infinity });
  if (!data?.isDmgMount || isDismissed) return null;
  const dismiss = (): void => {
    setIsDismissed(true);
    app.trackPageEvent
      .mutate({ event_type: WORKBENCH_EVENTS.DMG_MOUNT_BANNER_DISMISSED })
      .catch(() => {});
  };
  return <DiskImageBanner onDismiss={dismiss} />;
}

function DiskImageBanner({ onDismiss }: { onDismiss: () => void }) {
  return (
    <div role="alert" className="fixed inset-x-4 top-3 z-30 mx-auto max-w-xl">
      <Notice
        tone="warning"
        action={
          <Button size="small" onClick={onDismiss}>
            {t('dmgMount.dismiss')}
          </Button>
        }
      >
        {t('dmgMount.warning')}
      </Notice>
    </div>
  );
}
