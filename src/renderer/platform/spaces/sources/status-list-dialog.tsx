import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { t } from '#renderer/platform/locale/t.ts';

interface StatusListDialogProps {
  title: string;
  rows: readonly { id: string; title: string; status: string; description?: string }[];
  /** Says that nothing moves at the moment, and why. */
  pausedLabel?: string;
  onClose: () => void;
  onBack?: () => void;
  closeLabel?: string;
  backLabel?: string;
}

/** Lists how each item of a longer piece of work is doing. */
export function CollaborationSpaceStatusListDialog(props: StatusListDialogProps) {
  const { title, rows, pausedLabel, onClose, onBack } = props;
  const { closeLabel = t('common.close'), backLabel = t('spaces.back') } = props;
  return (
    <Dialog
      isOpen
      title={title}
      closeLabel={closeLabel}
      onClose={onClose}
      footer={
        <>
          {onBack && <Button onClick={onBack}>{backLabel}</Button>}
          <Button kind="primary" onClick={onClose}>
            {closeLabel}
          </Button>
        </>
      }
    >
      <ul aria-label={title} className="divide-y divide-line">
        {rows.map(({ id, title: name, status, description }) => (
          <li key={id} className="py-2">
            <span className="flex items-baseline justify-between gap-3">
              <span className="min-w-0 truncate">{name}</span>
              <span role="status" className="shrink-0 text-small text-muted">
                {status}
              </span>
            </span>
            {description && (
              <p className="text-small whitespace-pre-line text-muted">{description}</p>
            )}
          </li>
        ))}
      </ul>
      {pausedLabel && <p className="pt-3 text-muted">{pausedLabel}</p>}
    </Dialog>
  );
}
