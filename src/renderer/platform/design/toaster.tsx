import { useAtomValue } from 'jotai';
import { useEffect } from 'react';
import { Toaster as SonnerToaster } from 'sonner';
import { t } from '../locale/t.ts';
import { resolvedThemeAtom } from '../theme/theme.ts';

export { toast } from 'sonner';

/** Renders the toasts of sonner. It drops those that come before `onReady`. */
export function Toaster({ onReady }: { onReady: () => void }) {
  useEffect(onReady, [onReady]);
  return (
    <SonnerToaster
      theme={useAtomValue(resolvedThemeAtom)}
      position="top-center"
      // A line fits into the header of a view, so it covers neither headings nor tabs.
      offset={{ top: 2 }}
      mobileOffset={{ top: 2 }}
      style={{ fontFamily: 'inherit' }}
      containerAriaLabel={t('notification.toastRegionLabel')}
      toastOptions={{
        unstyled: true,
        classNames: {
          toast:
            'flex w-(--width) items-start gap-2 rounded-card bg-raised p-3 text-body shadow-floating [&[data-front=false][data-expanded=false]>*]:opacity-0',
          icon: 'mt-0.5 text-muted',
          content: 'min-w-0 flex-1 wrap-anywhere',
          description: 'text-muted',
          error: '[&_[data-icon]]:text-danger',
          success: '[&_[data-icon]]:text-success',
          actionButton: 'shrink-0 rounded-control px-1 font-medium text-accent hover:underline',
        },
      }}
    />
  );
}
