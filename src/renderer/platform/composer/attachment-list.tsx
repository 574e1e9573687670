import { useAtomValue } from 'jotai';
import { Spinner } from '../design/spinner.tsx';
import { t } from '../locale/t.ts';
import { AttachmentChip } from './attachment-chip.tsx';
import type { Attachment } from './draft.ts';
import { referenceOpenerAtom } from './view-references.ts';

interface AttachmentListProps {
  attachments: readonly Attachment[];
  /** The number of files that are still being read. */
  attachingCount: number;
  onRemove: (attachment: Attachment) => void;
}

/** Shows what goes with the message that the user is writing. */
export function AttachmentList({ attachments, attachingCount, onRemove }: AttachmentListProps) {
  const findOpener = useAtomValue(referenceOpenerAtom);
  if (attachments.length + attachingCount === 0) return null;
  return (
    <ul className="flex flex-wrap gap-2 px-3 pt-3">
      {attachments.map((attachment) => (
        <li key={attachment.id}>
          <AttachmentChip
            attachment={attachment}
            onOpen={findOpener(attachment)}
            onRemove={() => onRemove(attachment)}
          />
        </li>
      ))}
      {attachingCount > 0 && (
        <li className="flex h-12 animate-late items-center gap-2 px-2 text-muted">
          <Spinner />
          {t('composer.attaching')}
        </li>
      )}
    </ul>
  );
}
