import { ChevronRight } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { driveFileName } from '#shared/spaces/drive-paths.ts';

interface FolderPathProps {
  path: string;
  onOpen: (path: string) => void;
}

/** Shows where a folder is, and leads back to those around it. */
export function FolderPath({ path, onOpen }: FolderPathProps) {
  const names = path.split('/').filter(Boolean);
  if (names.length === 0) return null;
  const paths = ['/', ...names.map((_name, index) => `/${names.slice(0, index + 1).join('/')}`)];
  return (
    <nav aria-label={t('spaces.drive.folders')} className="mb-1 flex flex-wrap items-center">
      {paths.map((each, index) => (
        <span key={each} className="flex min-w-0 items-center">
          {index > 0 && <ChevronRight size={16} className="shrink-0 text-faint" aria-hidden />}
          <Button
            kind="quiet"
            size="small"
            aria-current={each === path ? 'page' : undefined}
            className="max-w-48 truncate aria-[current]:text-ink"
            onClick={() => onOpen(each)}
          >
            {driveFileName(each) || t('spaces.files')}
          </Button>
        </span>
      ))}
    </nav>
  );
}
