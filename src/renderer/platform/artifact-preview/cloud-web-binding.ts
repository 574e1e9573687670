import { useMemo, useSyncExternalStore } from 'react';
import type { Dispose } from '#shared/async/disposable.ts';

interface CloudPageSnapshot<Scope, Product> {
  frozen: boolean;
  status: string;
  taskId?: string;
  scope: Scope;
  standardWebSource: { capture: () => Product };
}

interface CloudContext<Scope, Product> {
  findPageController: (taskId: string) =>
    | {
        subscribe: (listener: () => void) => Dispose;
        getSnapshot: () => CloudPageSnapshot<Scope, Product> | undefined;
      }
    | undefined;
}

const subscribeToNothing = (): Dispose => () => {};

/** Binds the page of a cloud task as the source of a preview, once that page is ready. */
export function useCloudStandardWebBinding<Scope, Product>(
  taskId: string | undefined,
  context: CloudContext<Scope, Product>,
) {
  const controller = taskId === undefined ? undefined : context.findPageController(taskId);
  const page = useSyncExternalStore(controller?.subscribe ?? subscribeToNothing, () =>
    controller?.getSnapshot(),
  );
  const binding = useMemo(() => {
    if (!page || page.frozen || page.status !== 'ready' || page.taskId !== taskId) return undefined;
    try {
      const source = { kind: 'cloud', scope: page.scope, taskId } as const;
      return { source, product: page.standardWebSource.capture() };
    } catch {
      // The page's source has ended since the snapshot was taken.
      return undefined;
    }
  }, [page, taskId]);
  const isLoading = !page || (!page.frozen && page.status === 'loading');
  return { binding, pending: controller !== undefined && isLoading };
}
