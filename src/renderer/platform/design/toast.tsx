import { useAtomValue } from 'jotai';
import { toast, Toaster } from 'sonner';
import { t } from '../locale/t.ts';
import { resolvedThemeAtom } from '../theme/theme.ts';
import { failureText, type FailureTexts } from './failure-text.ts';

/** Renders the toasts of sonner. Each window mounts one. */
export function ToastHost() {
  return (
    <Toaster
      theme={useAtomValue(resolvedThemeAtom)}
      position="top-center"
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

/** Shows a toast for a failure that has no place of its own on the screen. */
export function showErrorToast(error: unknown, texts?: FailureTexts): void {
  const text = failureText(error, texts);
  // Using the text as the id merges duplicate toasts.
  toast.error(text, { id: text });
}
