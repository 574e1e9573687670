import { X } from 'lucide-react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { SpaceUpload, SpaceUploads } from './space-uploads.ts';

interface UploadListProps {
  uploads: SpaceUploads;
  list: readonly SpaceUpload[];
}

/** Lists the uploads that are running or have failed. */
export function UploadList({ uploads, list }: UploadListProps) {
  if (list.length === 0) return null;
  return (
    <ul
      aria-label={t('spaces.drive.uploads')}
      className="mb-2 max-h-40 shrink-0 overflow-y-auto rounded-card bg-sunken px-3 py-1"
    >
      {list.map(({ id, name, status, loaded, total, reason }) => (
        <li key={id} className="flex min-h-9 items-center gap-3">
          <span className="min-w-16 flex-1 truncate">{name}</span>
          {status === 'failed' ? (
            <span role="alert" className="text-small text-danger">
              {reason}
            </span>
          ) : (
            <progress
              aria-label={name}
              value={loaded}
              max={total || 1}
              className="w-24 accent-accent"
            />
          )}
          <IconButton
            icon={X}
            label={t(status === 'failed' ? 'common.close' : 'spaces.drive.upload.cancel')}
            onClick={() => uploads.remove(id)}
          />
        </li>
      ))}
    </ul>
  );
}
