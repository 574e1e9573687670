import { X } from 'lucide-react';
import { describePlace, quoteOf } from '../annotations/describe-target.ts';
import type { AnnotationTarget } from '../annotations/reference.ts';
import { Button } from '../design/button.tsx';
import { IconButton } from '../design/icon-button.tsx';
import { t } from '../locale/t.ts';

interface MarkBarProps {
  target: AnnotationTarget;
  comment: string;
  onWrite: (comment: string) => void;
  onAdd: (target: AnnotationTarget, comment: string) => void;
  onDismiss: () => void;
}

/** Offers to add the selection to the next message. It leaves the focus in the viewer, so that copying works. */
export function MarkBar({ target, comment, onWrite, onAdd, onDismiss }: MarkBarProps) {
  return (
    <form
      aria-label={t('annotation.new')}
      className="absolute inset-x-4 bottom-11 z-10 mx-auto max-w-lg animate-rise rounded-card bg-raised p-2 pl-3 shadow-floating"
      onSubmit={(event) => {
        event.preventDefault();
        onAdd(target, comment.trim());
      }}
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || event.nativeEvent.isComposing) return;
        // Esc would otherwise stop the running turn too.
        event.preventDefault();
        event.stopPropagation();
        onDismiss();
      }}
    >
      <div className="flex items-center gap-2">
        <p className="min-w-0 flex-1 truncate border-l-2 border-accent pl-2 text-small text-muted">
          {[describePlace(target), quoteOf(target)].filter(Boolean).join(' · ')}
        </p>
        <IconButton icon={X} size="small" label={t('annotation.dismiss')} onClick={onDismiss} />
      </div>
      <div className="mt-1 flex items-center gap-2">
        <input
          aria-label={t('annotation.comment')}
          placeholder={t('annotation.whatToChange')}
          value={comment}
          className="h-8 min-w-0 flex-1 outline-none"
          onChange={(event) => onWrite(event.target.value)}
        />
        <Button type="submit" kind="primary" size="small">
          {t('annotation.add')}
        </Button>
      </div>
    </form>
  );
}
