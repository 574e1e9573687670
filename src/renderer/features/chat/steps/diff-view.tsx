import { structuredPatch } from 'diff';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { fileNameOf } from '#shared/files/file-name.ts';

interface DiffViewProps {
  path: string;
  before: string;
  after: string;
}

const looks: Partial<Record<string, string>> = {
  '+': 'bg-success-soft',
  '-': 'bg-danger-soft',
};

/** What changed in a text, line by line. */
export function DiffView({ path, before, after }: DiffViewProps) {
  const { hunks } = structuredPatch(path, path, before, after, '', '', {
    context: 3,
    timeout: 500,
  }) ?? { hunks: [] };
  const lines = hunks.flatMap((hunk, index) => [...(index > 0 ? [' ⋯'] : []), ...hunk.lines]);
  const count = (sign: string): number => lines.filter((line) => line.startsWith(sign)).length;
  return (
    <figure className="overflow-hidden rounded-control border border-line">
      <figcaption
        className="flex gap-2 border-b border-line px-3 py-1 text-small text-muted"
        title={path}
      >
        <span className="flex-1 truncate">{fileNameOf(path)}</span>
        <span className="text-success">{`+${count('+')}`}</span>
        <span className="text-danger">{`−${count('-')}`}</span>
      </figcaption>
      <pre tabIndex={0} className="selectable max-h-80 overflow-auto py-1 font-mono text-small">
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
      </pre>
    </figure>
  );
}
