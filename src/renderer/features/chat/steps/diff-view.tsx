import { structuredPatch } from 'diff';
import { classNames } from '#renderer/platform/design/class-names.ts';

interface DiffViewProps {
  path: string;
  name: string;
  /** Empty for a new text, which is shown as it is. */
  before: string;
  after: string;
}

const looks: Partial<Record<string, string>> = {
  '+': 'bg-success-soft',
  '-': 'bg-danger-soft',
};

/** What changed in a text, line by line. */
export function DiffView({ path, name, before, after }: DiffViewProps) {
  const lines = before === '' ? [] : compareLines(before, after);
  const count = (sign: string): number => lines.filter((line) => line.startsWith(sign)).length;
  return (
    // Where there is little room, the text gives way and what is around it stays.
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
          <code className="block w-fit min-w-full">
            {lines.map((line, index) => (
              <span
                key={index}
                className={classNames('block px-3 whitespace-pre', looks[line[0] ?? ''])}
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

function compareLines(before: string, after: string): string[] {
  const patch = structuredPatch('', '', before, after, '', '', { context: 3, timeout: 500 });
  return (patch?.hunks ?? []).flatMap((hunk, index) => [
    ...(index > 0 ? [' ⋯'] : []),
    // Without the remark that a text has no line end, which a piece of a file never has.
    ...hunk.lines.filter((line) => !line.startsWith('\\')),
  ]);
}
