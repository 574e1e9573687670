import { classNames } from '../design/class-names.ts';
import type { Mention } from './draft.ts';
import { splitAtMentions } from './mentions.ts';

interface MentionMarksProps {
  text: string;
  mentions: readonly Mention[];
  /** Must wrap the text as the field in front of the marks does. */
  className: string;
}

/** Marks the mentions of a text field from behind, and says what to type after a command. */
export function MentionMarks({ text, mentions, className }: MentionMarksProps) {
  const command = mentions.find(
    ({ label }) => label.startsWith('/') && `${text} `.startsWith(`${label} `),
  );
  // Without a mention there is nothing to mark, and a long text need not be laid out twice.
  const marked =
    mentions.length > 0
      ? [
          ...(command ? [command] : []),
          ...splitAtMentions(text.slice(command?.label.length ?? 0), mentions),
        ]
      : [];
  return (
    <div aria-hidden className={classNames(className, 'text-transparent')}>
      {marked.map((piece, index) =>
        typeof piece === 'string' ? (
          piece
        ) : (
          <mark key={index} className="rounded-[4px] bg-accent-soft text-transparent">
            {piece.label}
          </mark>
        ),
      )}
      {command?.hint && text === `${command.label} ` && (
        <span className="text-faint">{command.hint}</span>
      )}{' '}
    </div>
  );
}
