import { useMutation } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { useEffect, useEffectEvent, useState } from 'react';
import type { FailureTexts } from '#renderer/platform/design/failure-text.ts';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { BridgeFrameClosedNotice } from '#renderer/platform/guests/bridge-frame-closed-notice.tsx';
import { GuestView } from '#renderer/platform/guests/guest-view.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { ExtensionSwitch } from '#renderer/platform/market/extension-screen.tsx';
import { resolvedThemeAtom } from '#renderer/platform/theme/theme.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import { AppNotices } from './app-notices.tsx';

const openingFailures: FailureTexts = {
  ARCHIVE_REFUSED: 'embeddedApps.failed.damaged',
  BODY_TOO_LARGE: 'embeddedApps.failed.damaged',
  BUNDLE_INVALID: 'embeddedApps.failed.damaged',
  BUNDLE_NATIVE_FAILED: 'embeddedApps.failed.program',
  CONFINEMENT_UNAVAILABLE: 'embeddedApps.failed.sandbox',
  DOWNLOAD_CONNECTION_LOST: 'embeddedApps.failed.download',
  DOWNLOAD_DIGEST_MISMATCH: 'embeddedApps.failed.damaged',
  EMBEDDED_APP_UNKNOWN: 'embeddedApps.failed.withdrawn',
};

/** Shows a web application of the organisation. It stays open, and rests, while another view is shown. */
export default function EmbeddedAppView({ view }: { view: MainView<'embedded-app'> }) {
  return <EmbeddedApp key={view.route} {...view} />;
}

function EmbeddedApp({ route, replacedView }: Omit<MainView<'embedded-app'>, 'type'>) {
  const { embeddedApps } = useRpc();
  const theme = useAtomValue(resolvedThemeAtom);
  const language = useAtomValue(languageAtom);
  const { mutate: setHostContext } = useMutation(embeddedApps.setHostContext.mutationOptions());
  const opening = useMutation({
    ...embeddedApps.open.mutationOptions(),
    meta: { showsFailure: true },
  });
  const [isWithdrawn, setIsWithdrawn] = useState(false);
  const slot = `embedded-app:${route}`;
  const open = (): void => {
    setIsWithdrawn(false);
    opening.mutate({ route, slot });
  };
  const start = useEffectEvent(() => opening.mutate({ route, slot }));
  useEffect(() => start(), []);
  useEffect(() => setHostContext({ theme, language }), [setHostContext, theme, language]);

  const { data: app, error } = opening;
  return (
    <>
      <MainHeader title={app?.title}>
        <ExtensionSwitch kind={replacedView} />
      </MainHeader>
      {app?.isUnencrypted && (
        <div className="px-4 pt-3">
          <Notice tone="warning">{t('embeddedApps.unencrypted')}</Notice>
        </div>
      )}
      {isWithdrawn ? (
        <BridgeFrameClosedNotice onReopen={open} />
      ) : error ? (
        <ErrorState error={error} texts={openingFailures} onRetry={open} />
      ) : app ? (
        <GuestView slot={slot} label={app.title} className="min-h-0 flex-1" />
      ) : (
        // The pages of some applications are downloaded first.
        <p role="status" className="m-auto flex items-center gap-2 text-muted">
          <Spinner />
          {t('design.loading')}
        </p>
      )}
      {app && (
        <AppNotices route={route} title={app.title} onWithdrawn={() => setIsWithdrawn(true)} />
      )}
    </>
  );
}
