import { useMemo } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { compareLines } from '#shared/messages/compare-lines.ts';

interface DiffViewProps {
  path: string;
  name: string;
  /** Empty for a new file, whose content is shown without diff markers. */
  before: string;
  after: string;
}

/** The backgrounds of changed lines, by their marks. */
export const lineLooks: Partial<Record<string, string>> = {
  '+': 'bg-success-soft',
  '-': 'bg-danger-soft',
};

/** Shows a line diff of two texts. */
export function DiffView({ path, name, before, after }: DiffViewProps) {
  const lines = useMemo(() => (before === '' ? [] : compareLines(before, after)), [before, after]);
  const count = (sign: string): number => lines.filter((line) => line.startsWith(sign)).length;
  return (
    // When space is short, the diff shrinks and scrolls, so that the text around it stays visible.
    <figure className="flex min-h-12 flex-col overflow-hidden rounded-control border border-line">
      <figcaption
        className="flex shrink-0 gap-2 border-b border-line px-3 py-1 text-small text-muted"
        title={path}
      >
        <span className="selectable flex-1 wrap-anywhere">{name}</span>
        {lines.length > 0 && (
          <>
            <span className="text-success">{`+${count('+')}`}</span>
            <span className="text-danger">{`−${count('-')}`}</span>
          </>
        )}
      </figcaption>
      <pre tabIndex={0} className="selectable max-h-80 overflow-auto py-1 font-mono text-small">
        {before === '' ? (
          <code className="block px-3 wrap-anywhere whitespace-pre-wrap">{after}</code>
        ) : (
          <code className="block">
            {lines.length === 0 && <span className="px-3">{t('chat.noDifference')}</span>}
            {lines.map((line, index) => (
              <span
                key={index}
                className={classNames(
                  'block pr-3 pl-5 -indent-2 wrap-anywhere whitespace-pre-wrap',
                  lineLooks[line[0] ?? ''],
                )}
              >
                {line}
              </span>
            ))}
          </code>
        )}
      </pre>
    </figure>
  );
}
