import { useMutation } from '@tanstack/react-query';
import { CircleAlert } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { GuestView } from '#renderer/platform/guests/guest-view.tsx';
import { usePageServices } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import {
  LOGIN_WINDOW_SLOT,
  type LoginOverlay,
  type LoginWindowState,
} from '#shared/account/login-window.ts';
import { PREMIUM_LOGIN_POPUP_IPC } from '#shared/embedded-apps/bridge-channels.ts';

/** Shows an organisation's sign-in page in a window of its own. */
export function SignInWindow() {
  const { auth } = usePageServices().openRpc;
  const [{ site, overlay }, setState] = useState<LoginWindowState>({
    site: '',
    overlay: { kind: 'loading' },
  });
  useSubscription(auth.followLoginWindow, undefined, { onData: setState });
  useEffect(() => {
    document.title = t('auth.signIn');
  }, []);
  return (
    <main className="flex h-full flex-col">
      <p className="h-9 shrink-0 truncate border-b border-line px-3 py-2 text-center text-muted">
        {site}
      </p>
      <div className="relative min-h-0 flex-1">
        <GuestView
          slot={LOGIN_WINDOW_SLOT}
          label={t('auth.signIn')}
          isHidden={overlay !== null}
          className="absolute inset-0"
        />
        {overlay && <Overlay overlay={overlay} />}
      </div>
    </main>
  );
}

function Overlay({ overlay }: { overlay: LoginOverlay }) {
  const { auth } = usePageServices().openRpc;
  const { mutate: send } = useMutation(auth.sendFromLoginWindow.mutationOptions());
  if (overlay.kind === 'loading') {
    return (
      <div role="status" className="absolute inset-0 flex bg-canvas">
        <p className="m-auto flex items-center gap-2 text-muted">
          <Spinner />
          {t('auth.window.loading')}
        </p>
      </div>
    );
  }
  return (
    <div role="alert" className="absolute inset-0 flex overflow-y-auto bg-canvas">
      <EmptyState
        icon={CircleAlert}
        title={t('auth.window.failed')}
        text={t(`auth.window.failed.${overlay.reason}`)}
      >
        <code className="selectable mb-4 block wrap-anywhere text-small text-muted">
          {overlay.code}
        </code>
        <div className="flex flex-wrap justify-center gap-2">
          <Button onClick={() => send(PREMIUM_LOGIN_POPUP_IPC.openInBrowser)}>
            {t('auth.window.openInBrowser')}
          </Button>
          <Button kind="primary" onClick={() => send(PREMIUM_LOGIN_POPUP_IPC.retry)}>
            {t('common.retry')}
          </Button>
        </div>
      </EmptyState>
    </div>
  );
}
