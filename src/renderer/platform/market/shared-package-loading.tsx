import { Dialog } from '../design/dialog.tsx';
import { SkeletonLines } from '../design/skeleton.tsx';
import { t } from '../locale/t.ts';
import { downloadFailureText } from './extension-failures.ts';

interface SharedPackageLoadingProps {
  error: Error | null;
  onClose: () => void;
}

/** Stands in for the preview of a shared package until it is there, and says why it cannot be had. */
export function SharedPackageLoading({ error, onClose }: SharedPackageLoadingProps) {
  return (
    <Dialog isOpen onClose={onClose} title={t('skills.link.title')}>
      {error ? (
        <p role="alert" className="text-danger">
          {downloadFailureText(error, 'extensions.refused.link')}
        </p>
      ) : (
        <SkeletonLines label={t('design.loading')} />
      )}
    </Dialog>
  );
}
