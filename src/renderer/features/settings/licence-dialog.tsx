import { useQuery } from '@tanstack/react-query';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { usePageServices } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';

export function LicenceDialog({ onClose }: { onClose: () => void }) {
  const { app } = usePageServices().openRpc;
  const packages = useQuery(app.listUsedPackages.queryOptions());
  return (
    <Dialog isOpen onClose={onClose} title={t('settings.about.licences')}>
      {/* The text is focusable so that it can be scrolled with the keyboard. */}
      <div tabIndex={0} className="min-h-[60vh] outline-none">
        {packages.isPending && <SkeletonLines label={t('design.loading')} />}
        {packages.isError && (
          <ErrorState error={packages.error} onRetry={() => void packages.refetch()} />
        )}
        <ul className="selectable">
          {packages.data?.map(({ name, version, licence }) => (
            <li key={`${name}@${version}`} className="flex h-7 items-center gap-3">
              <span className="min-w-0 truncate">{name}</span>
              <span className="flex-1 text-small text-muted">{version}</span>
              <span className="text-muted">{licence}</span>
            </li>
          ))}
        </ul>
      </div>
    </Dialog>
  );
}
