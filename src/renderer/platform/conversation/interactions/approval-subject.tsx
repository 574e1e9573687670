import { classNames } from '#renderer/platform/design/class-names.ts';
import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import { withoutFormulas } from '#renderer/platform/design/markdown/prepare-source.ts';
import { ScrollBox } from '#renderer/platform/design/scroll-box.tsx';
import type { PendingApproval } from '#shared/chat-session/interactions.ts';
import { fitsCard } from '#shared/chat-session/show-approval.ts';
import { lineLooks } from '../steps/diff-view.tsx';

/** Shows the complete command, change or message that needs approval. */
export function ApprovalSubject({ interaction }: { interaction: PendingApproval }) {
  const { subject, form } = interaction.surfaceDetails;
  // A tool without arguments has nothing to show.
  if (!subject) return null;
  // What is short is always shown whole, and what is long gives way to the notes only so far.
  return (
    <ScrollBox
      className={classNames(
        'rounded-control bg-sunken px-3 py-2',
        fitsCard(subject) ? 'shrink-0' : 'min-h-28',
      )}
    >
      {form === 'document' ? (
        <Markdown text={withoutFormulas(subject)} keepsLines />
      ) : (
        <pre className="selectable font-mono text-small wrap-anywhere whitespace-pre-wrap">
          {form === 'change'
            ? subject.split('\n').map((line, index) => (
                <span key={index} className={classNames('block', lineLooks[line.charAt(0)])}>
                  {line || ' '}
                </span>
              ))
            : subject}
        </pre>
      )}
    </ScrollBox>
  );
}
