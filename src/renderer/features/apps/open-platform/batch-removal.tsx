import { useMutation } from '@tanstack/react-query';
import { useEffect, useRef, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { joinNames } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';

/** How an application can be removed now. */
export interface ManagementHandle {
  /** Changes with each installation and update. */
  readonly identity: string;
  readonly disabled: boolean;
  /** Gives true if the application is removed. */
  readonly remove: () => Promise<boolean>;
}

export interface ManagedApp {
  readonly key: string;
  readonly name: string;
  readonly management: ManagementHandle;
}

interface BatchResult {
  readonly id: string;
  readonly name: string;
  readonly action: 'remove';
  readonly status: 'success' | 'error';
}

/**
 * Removes the chosen applications one after another. One that has changed since it was chosen stays. Stops as soon as the
 * batch is not current any more.
 */
export async function removeApps(
  chosen: readonly ManagedApp[],
  findCurrent: (key: string) => ManagementHandle | undefined,
  isCurrent: () => boolean,
): Promise<BatchResult[]> {
  const results: BatchResult[] = [];
  for (const { key, name, management } of chosen) {
    if (!isCurrent()) break;
    const handle = findCurrent(key);
    const isSame = handle?.disabled === false && handle.identity === management.identity;
    const isRemoved = isSame && (await handle.remove().catch(() => false));
    const status = isRemoved ? 'success' : 'error';
    results.push({ id: key, name, action: 'remove', status });
  }
  return results;
}

interface BatchRemovalDialogProps {
  apps: readonly ManagedApp[];
  onClose: () => void;
}

/** Lets the user choose applications and removes them. */
export function BatchRemovalDialog({ apps, onClose }: BatchRemovalDialogProps) {
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set());
  const shown = useRef(apps);
  const isMounted = useRef(true);
  useEffect(() => {
    shown.current = apps;
  }, [apps]);
  useEffect(() => {
    isMounted.current = true;
    return () => void (isMounted.current = false);
  }, []);
  const selected = apps.filter(({ key }) => chosen.has(key));
  const removal = useMutation({
    mutationFn: (targets: readonly ManagedApp[]) =>
      removeApps(
        targets,
        (key) => shown.current.find((app) => app.key === key)?.management,
        () => isMounted.current,
      ),
    onSuccess: (results) => {
      const failed = results.filter(({ status }) => status === 'error');
      const count = results.length - failed.length;
      if (count > 0) toast.success(t('apps.batch.done', { count }));
      if (failed.length > 0) {
        const names = joinNames(failed.map(({ name }) => name));
        toast.error(t('apps.batch.failed', { names }));
      }
      onClose();
    },
  });
  const toggle = (key: string, isChosen: boolean): void => {
    const next = new Set(chosen);
    if (isChosen) next.add(key);
    else next.delete(key);
    setChosen(next);
  };
  return (
    <Dialog
      isOpen
      onClose={onClose}
      title={t('apps.batch.title')}
      description={t('apps.batch.text')}
      footer={
        <>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button
            kind="danger"
            isBusy={removal.isPending}
            disabled={selected.length === 0}
            onClick={() => removal.mutate(selected)}
          >
            {t('apps.batch.action', { count: selected.length })}
          </Button>
        </>
      }
    >
      <ul className="flex flex-col gap-1">
        {apps.map(({ key, name, management }) => (
          <li key={key}>
            <label className="flex items-center gap-2 py-1">
              <input
                type="checkbox"
                checked={chosen.has(key)}
                disabled={management.disabled || removal.isPending}
                onChange={(event) => toggle(key, event.target.checked)}
              />
              {name}
            </label>
          </li>
        ))}
      </ul>
    </Dialog>
  );
}
