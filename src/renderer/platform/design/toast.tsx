import { atom, getDefaultStore, useAtomValue } from 'jotai';
import type { ExternalToast, toast as sonnerToast } from 'sonner';
import { failureText, type FailureTexts } from './failure-text.ts';
import type * as toaster from './toaster.tsx';

/** The code that shows toasts. It loads with the first one. */
const toastsAtom = atom<typeof toaster | undefined>(undefined);
let markReady = (): void => {};
const ready = new Promise<void>((resolve) => (markReady = resolve));
let isUsed = false;

/** Renders the toasts. Each window mounts one. */
export function ToastHost() {
  const toasts = useAtomValue(toastsAtom);
  return toasts && <toasts.Toaster onReady={markReady} />;
}

async function withToasts(use: (toast: typeof sonnerToast) => unknown): Promise<void> {
  isUsed = true;
  const toasts = await import('./toaster.tsx');
  getDefaultStore().set(toastsAtom, toasts);
  await ready;
  use(toasts.toast);
}

type Show = (text: string, options?: ExternalToast) => void;

function showAs(kind: 'success' | 'error' | 'info' | 'warning' | 'message'): Show {
  return (text, options) => void withToasts((toast) => toast[kind](text, options));
}

/** Shows a short message over the page. A later one with the same `id` replaces it. */
export const toast = Object.assign(showAs('message'), {
  success: showAs('success'),
  error: showAs('error'),
  info: showAs('info'),
  warning: showAs('warning'),
  dismiss(id?: string | number): void {
    if (isUsed) void withToasts((toasts) => toasts.dismiss(id));
  },
});

/** Shows a toast for a failure that has no place of its own on the screen. */
export function showErrorToast(error: unknown, texts?: FailureTexts): void {
  const text = failureText(error, texts);
  // Using the text as the id merges duplicate toasts.
  toast.error(text, { id: text });
}
