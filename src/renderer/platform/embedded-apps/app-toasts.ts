import type { AppToastChange, AppToastInput, AppToastMessage } from '#shared/apps/toasts.ts';
import { toast } from '../design/toast.tsx';
import type { RpcApi } from '../rpc/rpc-api.ts';

interface Deps {
  rpc: { appToasts: RpcApi['appToasts'] };
  /** Names the application in each toast, so that none can pass for one of ours. */
  appName: string;
}

/** Shows the toasts of a view until the returned function is called. */
export function showAppToasts(routeId: string, { rpc, appName }: Deps): () => void {
  const shown = new Map<string, AppToastInput>();
  const remove = (toastId: string): void => {
    shown.delete(toastId);
    toast.dismiss(toastId);
  };

  const show = (toastId: string, change: AppToastChange): void => {
    const { description, ...others } = change;
    const known = shown.get(toastId) ?? { type: 'info', message: '' };
    const next: AppToastInput = { ...known, ...others };
    if (description !== undefined) next.description = description ?? undefined;
    shown.set(toastId, next);
    const showAs = next.type === 'loading' ? toast : toast[next.type];
    showAs(`${appName}: ${next.message}`, {
      id: toastId,
      description: next.description,
      // The main process ends it.
      duration: Infinity,
      onDismiss() {
        if (shown.delete(toastId)) rpc.appToasts.closed.mutate({ toastId }).catch(() => undefined);
      },
    });
  };

  const receive = ({ operation, toastId, input, requestId }: AppToastMessage): void => {
    if (operation === 'ui.toast.dismiss') {
      remove(toastId);
      return;
    }
    const ok = operation === 'ui.toast.show' || shown.has(toastId);
    if (ok) show(toastId, input);
    rpc.appToasts.answer.mutate({ requestId, ok }).catch(() => undefined);
  };

  const subscription = rpc.appToasts.watch.subscribe({ routeId }, { onData: receive });
  return () => {
    subscription.unsubscribe();
    for (const toastId of Array.from(shown.keys())) remove(toastId);
  };
}
