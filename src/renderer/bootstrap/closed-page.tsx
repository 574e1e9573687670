import { Unplug } from 'lucide-react';
import { useEffect } from 'react';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { t } from '#renderer/platform/locale/t.ts';

/** Shown when the main process has exited but this window is still open, as a browser tab can be. */
export function ClosedPage() {
  useEffect(() => {
    // The address of the restarted application can differ only in its fragment, which loads nothing by itself.
    const open = (): void => location.reload();
    addEventListener('hashchange', open);
    return () => removeEventListener('hashchange', open);
  }, []);
  return (
    <div className="flex h-full">
      <EmptyState
        icon={Unplug}
        title={t('workbench.closed.title')}
        text={t('workbench.closed.text')}
      />
    </div>
  );
}
