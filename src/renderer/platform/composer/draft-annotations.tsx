import { X } from 'lucide-react';
import { useDraft } from './draft.ts';
import { IconButton } from '../design/icon-button.tsx';
import { showErrorToast } from '../design/toast.tsx';
import { t } from '../locale/t.ts';
import { AnnotationQuote } from '../annotations/annotation-quote.tsx';
import type { PreviewReference } from '../annotations/reference.ts';
import { useDraftReferences } from './use-draft-references.ts';

interface DraftAnnotationsProps {
  draftName: string;
  onOpen: (reference: PreviewReference) => void;
}

/** Lists the annotations of the next message, where their comments can be edited. */
export function DraftAnnotations({ draftName, onOpen }: DraftAnnotationsProps) {
  const [{ annotations }] = useDraft(draftName);
  const references = useDraftReferences();
  if (!annotations?.length) return null;
  return (
    <ul
      aria-label={t('annotation.list')}
      className="flex max-h-56 flex-col gap-1.5 overflow-y-auto px-2 pt-2"
    >
      {references.read(draftName).map((reference) => (
        <li key={reference.id} className="flex gap-1 rounded-control bg-sunken py-2 pr-1.5 pl-2.5">
          <div className="min-w-0 flex-1">
            <AnnotationQuote reference={reference} onOpen={onOpen} />
            <input
              aria-label={t('annotation.comment')}
              placeholder={t('annotation.addComment')}
              value={reference.comment}
              className="mt-1.5 w-full outline-none"
              onChange={({ target }) =>
                void references
                  .saveComment(draftName, reference, target.value)
                  .catch(showErrorToast)
              }
            />
          </div>
          <IconButton
            icon={X}
            size="small"
            label={t('annotation.remove')}
            onClick={() =>
              void references.removeReferences(draftName, [reference.id]).catch(showErrorToast)
            }
          />
        </li>
      ))}
    </ul>
  );
}
