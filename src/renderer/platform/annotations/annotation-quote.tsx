import { TextQuote } from 'lucide-react';
import { FileIcon } from '../design/file-icon.tsx';
import { t } from '../locale/t.ts';
import { readAnswerSource } from './answer-source.ts';
import { describePlace, quoteOf } from './describe-target.ts';
import type { PreviewReference } from './reference.ts';

interface AnnotationQuoteProps {
  reference: PreviewReference;
  onOpen: (reference: PreviewReference) => void;
}

/** Shows what an annotation marks, as a button that opens the file at that place. */
export function AnnotationQuote({ reference, onOpen }: AnnotationQuoteProps) {
  const { source, target } = reference;
  const isAnswer = readAnswerSource(source) !== undefined;
  const name = isAnswer ? t('annotation.answer') : (source.name ?? source.id);
  const quote = quoteOf(target);
  return (
    <button
      type="button"
      title={t('annotation.show', { name })}
      className="group/quote block w-full min-w-0 border-l-2 border-accent pl-2.5 text-left"
      onClick={() => onOpen(reference)}
    >
      <span className="flex items-center gap-1.5 text-small text-muted group-hover/quote:text-ink [&_svg]:size-3.5">
        {isAnswer ? <TextQuote aria-hidden /> : <FileIcon name={name} />}
        <span className="truncate">
          {[name, describePlace(target)].filter(Boolean).join(' · ')}
        </span>
      </span>
      {quote && <span className="mt-0.5 line-clamp-2 wrap-anywhere text-muted">{quote}</span>}
    </button>
  );
}
