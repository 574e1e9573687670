import { disposeAll } from '#shared/async/disposable.ts';
import { useEffect } from 'react';
import { attachToOpenComposer } from '#renderer/platform/composer/incoming-files.ts';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { getLocalizedDisplayName } from '#shared/profile/product.ts';
import type { ScreenCapture } from '#shared/screen-capture.ts';

/** Receives captured windows, and opens a new task for them if no message box is shown. */
export function CaptureReceiver(): null {
  const session = usePageSession();
  useEffect(() => {
    const ends = [
      session.onDesktopEvent('onZuvadezCaptured', (capture) => {
        const files = toFiles(capture);
        if (attachToOpenComposer(files)) return;
        mainNavigation.navigate({ type: 'new-chat' });
        // The message box of the new task appears with the next frames.
        requestAnimationFrame(() => requestAnimationFrame(() => attachToOpenComposer(files)));
      }),
      session.onDesktopEvent('onZuvadezFailed', ({ reason }) => {
        const product = getLocalizedDisplayName([document.documentElement.lang]);
        const text =
          reason === 'permission'
            ? t('zuvadez.failed.permission', { product })
            : t('zuvadez.failed');
        showErrorToast(new Error(text));
      }),
    ];
    return () => disposeAll(ends);
  }, [session]);
  return null;
}

/** Returns the picture of the window and, if the window offers its text, that text. */
export function toFiles({ target, axText, screenshotDataURL }: ScreenCapture): File[] {
  const [, type = 'image/png', data = ''] =
    /^data:(image\/\w+);base64,(.*)$/s.exec(screenshotDataURL) ?? [];
  const bytes = Uint8Array.from(atob(data), (character) => character.charCodeAt(0));
  const name = target.replaceAll(/[\\/:*?"<>|\p{Cc}]+/gu, ' ').trim() || 'screen';
  const picture = new File([bytes], `${name}.${type.slice('image/'.length)}`, { type });
  return axText ? [picture, new File([axText], `${name}.txt`, { type: 'text/plain' })] : [picture];
}
