import { ChevronDown, ChevronRight, X } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { groupFailures, statusOf, type UploadState } from './upload-state.ts';

interface UploadProgressToastProps {
  upload: UploadState | undefined;
  /** How long a successful result stays, in milliseconds. */
  closeDelayMs?: number;
  onCancel: () => void;
  onDismiss: () => void;
}

const tones = { uploading: 'busy', success: 'ok', partial: 'error' } as const;

/** Shows the progress of an upload in a corner, and the files that could not be added. */
export function UploadProgressToast({
  upload,
  closeDelayMs = 4000,
  onCancel,
  onDismiss,
}: UploadProgressToastProps) {
  const status = upload && statusOf(upload);
  const dismiss = useEffectEvent(onDismiss);
  useEffect(() => {
    if (status !== 'success') return undefined;
    const timer = setTimeout(dismiss, closeDelayMs);
    return () => clearTimeout(timer);
  }, [status, closeDelayMs]);
  if (!upload || !status) return null;
  const { done, total, percent, failed } = upload;
  return (
    <section
      aria-label={t(`knowledgeBase.uploadProgress.${status}`)}
      className="absolute right-4 bottom-4 z-20 w-80 max-w-[calc(100%-2rem)] animate-rise rounded-card bg-raised p-3 shadow-floating"
    >
      <div className="flex items-center gap-2">
        <div role="status" className="min-w-0 flex-1">
          <Status tone={tones[status]}>{t(`knowledgeBase.uploadProgress.${status}`)}</Status>
        </div>
        <span className="text-small text-muted tabular-nums">
          {t('knowledgeBase.uploadProgress.value', { done, total })}
        </span>
        {status === 'uploading' ? (
          <Button kind="quiet" size="small" onClick={onCancel}>
            {t('knowledgeBase.uploadProgress.cancel')}
          </Button>
        ) : (
          <IconButton
            icon={X}
            size="small"
            label={t('knowledgeBase.uploadProgress.dismiss')}
            onClick={onDismiss}
          />
        )}
      </div>
      {status === 'uploading' && (
        <progress
          aria-label={t('knowledgeBase.uploadProgress.uploading')}
          className="mt-2 h-1 w-full accent-accent"
          value={done + failed.length + percent}
          max={Math.max(total, 1)}
        />
      )}
      {groupFailures(failed).map((group) => (
        <FailureGroup key={group.reason} {...group} />
      ))}
    </section>
  );
}

function FailureGroup({ reason, names }: ReturnType<typeof groupFailures>[number]) {
  const [isOpen, setIsOpen] = useState(true);
  const Icon = isOpen ? ChevronDown : ChevronRight;
  return (
    <div className="mt-2 text-small">
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex items-center gap-1 rounded-control"
        onClick={() => setIsOpen(!isOpen)}
      >
        <Icon size={14} aria-hidden />
        {t(reason)} ({names.length})
      </button>
      {isOpen && (
        <ul className="max-h-32 overflow-y-auto pl-5 text-muted" tabIndex={0}>
          {names.map((name, index) => (
            <li key={index} className="truncate">
              {name}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
