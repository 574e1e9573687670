import { memo } from 'react';
import { maxColumns } from './mend-tree.ts';
import { Prose } from './prose.tsx';
import { directionOf } from './set-directions.ts';

const rowsTogether = 20;

const tableStart = /^ {0,3}\|.*\n {0,3}\|[ :|-]+\n(?=.)/;
const otherLine = /\n(?! {0,3}\|)/;

/** Returns whether a block consists of one table that can be rendered in chunks. It has at least one row. */
export function isTable(source: string): boolean {
  if (!tableStart.test(source) || otherLine.test(source.trimEnd())) return false;
  const [head = '', marks = ''] = source.split('\n', 2);
  const columns = countCells(head);
  return columns <= maxColumns && columns === countCells(marks);
}

function countCells(line: string): number {
  return line
    .trim()
    .replaceAll(/^\||(?<!\\)\|$/g, '')
    .split(/(?<!\\)\|/).length;
}

/** Renders a table in chunks of rows, so that appending a row has a constant cost. */
export function TableBlock({ source, isGrowing }: { source: string; isGrowing: boolean }) {
  const [head, marks, ...rows] = source.trimEnd().split('\n');
  const groups = Array.from({ length: Math.ceil(rows.length / rowsTogether) }, (_, index) =>
    rows.slice(index * rowsTogether, (index + 1) * rowsTogether),
  );
  return (
    <div className="table-frame" tabIndex={0}>
      <table dir={directionOf(source)}>
        {groups.map((group, index) => (
          <Rows
            key={index}
            source={[head, marks, ...group].join('\n')}
            isFirst={index === 0}
            isGrowing={isGrowing && index === groups.length - 1}
          />
        ))}
      </table>
    </div>
  );
}

const Rows = memo(function Rows(props: { source: string; isFirst: boolean; isGrowing: boolean }) {
  const { source, isFirst, isGrowing } = props;
  return (
    <Prose source={source} isGrowing={isGrowing} part={isFirst ? 'table-start' : 'table-rows'} />
  );
});
