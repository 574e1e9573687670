import { StrictMode, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import '#renderer/platform/design/styles.css';
import { replaceStartScreen } from '#renderer/platform/desktop/start-screen.ts';
import { followPointer } from '#renderer/platform/design/focus-mark.ts';
import { stopFloodingFrames } from '#renderer/platform/design/flooding-frames.ts';
import { keepFocusWithUser } from '#renderer/platform/design/frame-focus.ts';
import { followCaret } from '#renderer/platform/design/resting-caret.ts';
import { ignoreStrayClicks } from '#renderer/platform/design/stray-clicks.ts';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { afterFirstDrawing } from '#renderer/platform/desktop/first-drawing.ts';
import type { PageServices } from '#renderer/platform/identity/page-context.ts';
import { PageIdentityScope } from '#renderer/platform/identity/page-identity-scope.ts';
import { prepareFormats } from '#renderer/platform/locale/format.ts';
import { applyChosenLanguage, followLanguage } from '#renderer/platform/locale/language.ts';
import { followTexts } from '#renderer/platform/locale/loaded-texts.ts';
import { loadRegion } from '#renderer/platform/locale/region.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import { createRpcClients } from '#renderer/platform/rpc/client.ts';
import { createQueryClient } from '#renderer/platform/rpc/query-client.ts';
import { createRpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { followTheme } from '#renderer/platform/theme/theme.ts';
import { ClosedPage } from './closed-page.tsx';
import { PageRoot } from './page-root.tsx';

/** Connects a window to the main process and renders its screens. */
export async function startPage(screens: ReactNode): Promise<void> {
  const log = createPageLogger('Page');
  window.addEventListener('error', ({ message, filename, lineno }) => {
    // This warning is harmless: the browser delivers the remaining resize notifications in the next frame.
    if (message.startsWith('ResizeObserver loop')) return;
    log.error('A script failed', { message, filename, lineno });
  });
  window.addEventListener('unhandledrejection', ({ reason }) =>
    log.error('A promise failed', { reason: String(reason) }),
  );
  stopFloodingFrames();
  followTheme();
  followPointer();
  followCaret();
  ignoreStrayClicks();
  keepFocusWithUser();

  const clients = createRpcClients(window.shell.channel('rpc'));
  const openRpc = createRpcApi(clients.raw, '');
  followLanguage((report) => {
    openRpc.app.setLanguage.mutate(report).catch((error: unknown) => {
      log.warn('The main process has another language', { error: String(error) });
    });
  });
  getDesktopApi().onApplicationLanguageChanged?.(applyChosenLanguage);
  const identity = new PageIdentityScope({
    readStatus: () => openRpc.auth.status.query(),
    onStatusChanged: (listener) =>
      getDesktopApi().onLocalIdentityStatusChanged?.(listener) ?? (() => {}),
    log,
  });
  identity.start();

  await Promise.all([followTexts(), loadRegion(() => openRpc.app.getRegionalLocale.query())]);

  const services: PageServices = { identity, clients, openRpc };
  const queryClient = createQueryClient({ log, showFailure: showErrorToast });
  const root = createRoot(document.querySelector('#root')!);
  root.render(
    <StrictMode>
      <PageRoot services={services} queryClient={queryClient}>
        {screens}
      </PageRoot>
    </StrictMode>,
  );
  afterFirstDrawing(() => void openRpc.app.noteFirstDrawing.mutate().catch(() => {}));
  afterFirstDrawing(prepareFormats);
  window.shell.onClosed(() => {
    replaceStartScreen();
    root.render(<ClosedPage />);
  });
}
