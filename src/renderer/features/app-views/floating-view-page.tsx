import { useQuery } from '@tanstack/react-query';
import { AppWindow, X } from 'lucide-react';
import { type PointerEvent, useEffect, useMemo, useRef } from 'react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import {
  PageSessionContext,
  useIdentityReading,
  usePageServices,
  useRpc,
} from '#renderer/platform/identity/page-context.ts';
import { createPageSession } from '#renderer/platform/identity/page-session.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { AppView } from './app-view.tsx';

/** Shows the view of an application in a small window that floats over the desktop. */
export function FloatingViewPage() {
  const { identity } = usePageServices();
  const reading = useIdentityReading();
  const { scope } = identity;
  const isSignedIn = reading.kind === 'known' && reading.account.loggedIn;
  return isSignedIn && scope ? <OwnFloatingView key={scope.activationId} /> : null;
}

function OwnFloatingView() {
  const { identity, clients } = usePageServices();
  const session = useMemo(() => createPageSession(identity, clients), [identity, clients]);
  return (
    <PageSessionContext value={session}>
      <FloatingView />
    </PageSessionContext>
  );
}

function control(operation: 'ready' | 'move' | 'openPrimaryView', payload: object = {}): void {
  const request = { capability: 'ui.surface', operation, payload };
  // The window closes with its application, and then nothing is left to control.
  getDesktopApi()
    .invokeFloatingSurface?.(request)
    .catch(() => undefined);
}

function FloatingView() {
  const { data: shown } = useQuery({
    ...useRpc().apps.getFloatingView.queryOptions(),
    // The page may be faster than the process that has opened its window.
    retry: 10,
    retryDelay: 200,
  });
  const isKnown = shown !== undefined && shown !== null;
  useEffect(() => {
    if (isKnown) control('ready');
  }, [isKnown]);
  const drag = useDrag();
  if (!isKnown) return null;
  const { appId, viewId, surfaceId } = shown;
  return (
    <main className="flex h-dvh flex-col border border-line-strong bg-raised">
      <div className="flex h-8 shrink-0 cursor-grab touch-none items-center px-1" {...drag}>
        <div className="flex-1" />
        <IconButton
          size="small"
          icon={AppWindow}
          label={t('nkapps.surface.open')}
          onClick={() => control('openPrimaryView')}
        />
        <IconButton
          size="small"
          icon={X}
          label={t('common.close')}
          onClick={() => void getDesktopApi().closeWindow?.()}
        />
      </div>
      <AppView
        place={`surface:${appId}/${surfaceId}`}
        opening={{ appId, viewId }}
        title={t('panel.view')}
        conversation={undefined}
        isActive
        host={{
          bindTitle: () => ({ publish() {}, dispose() {} }),
          reveal() {},
          focusComposer() {},
          openTask: (chatId) => void getDesktopApi().openMainWindowWithChat?.({ chatId }),
        }}
      />
    </main>
  );
}

/** Returns handlers that move the window with the pointer. */
function useDrag() {
  const start = useRef<{ x: number; y: number }>(undefined);
  const move = ({ screenX, screenY }: PointerEvent, isFinished: boolean): void => {
    if (!start.current) return;
    const { x, y } = start.current;
    control('move', { deltaX: screenX - x, deltaY: screenY - y, isFinished });
    if (isFinished) start.current = undefined;
  };
  return {
    onPointerDown(event: PointerEvent) {
      if ((event.target as Element).closest('button')) return;
      event.currentTarget.setPointerCapture(event.pointerId);
      start.current = { x: event.screenX, y: event.screenY };
    },
    onPointerMove: (event: PointerEvent) => move(event, false),
    onPointerUp: (event: PointerEvent) => move(event, true),
    onPointerCancel: (event: PointerEvent) => move(event, true),
  };
}
