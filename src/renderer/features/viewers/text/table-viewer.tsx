import { useVirtualizer } from '@tanstack/react-virtual';
import { Table2 } from 'lucide-react';
import { useMemo } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { ViewerNotice } from '#renderer/platform/viewers/viewer-states.tsx';
import type { FileViewerProps } from '#renderer/platform/workbench/viewer-types.ts';
import { FileText } from './file-text.tsx';
import { parseTable } from './parse-table.ts';
import { useTextMarks } from './use-text-marks.ts';

const rowHeight = 32;
const maxColumns = 200;
const numeric = /^[-+(]?[^\w\s]?\s?\d[\d.,\s]*[%\p{Sc}]?\)?$/u;
const cellClass = 'truncate border-r border-b border-line px-3';

export default function TableViewer(props: FileViewerProps) {
  return <FileText file={props.file}>{({ text }) => <Table {...props} text={text} />}</FileText>;
}

/** Renders only the visible rows, under a header that stays in view. */
function Table({ text, ...props }: FileViewerProps & { text: string }) {
  const { head, body, columns, isCut } = useMemo(() => layOut(parseTable(text)), [text]);
  const root = useTextMarks(props);
  // oxlint-disable-next-line react/incompatible-library -- its result is not memoized
  const virtualizer = useVirtualizer({
    count: body.length,
    getScrollElement: () => root.current,
    estimateSize: () => rowHeight,
    overscan: 20,
  });
  const rows = virtualizer.getVirtualItems();
  if (columns.length === 0) return <EmptyState icon={Table2} title={t('viewer.empty')} />;
  return (
    <>
      {isCut && <ViewerNotice>{t('viewer.notice.cut')}</ViewerNotice>}
      <div ref={root} tabIndex={0} className="min-h-0 flex-1 overflow-auto -outline-offset-2">
        <table
          aria-rowcount={body.length + 1}
          className="selectable w-0 table-fixed border-separate border-spacing-0 tabular-nums"
        >
          <thead className="sticky top-0 bg-sunken">
            <tr aria-rowindex={1} style={{ height: rowHeight }}>
              <td className={classNames(cellClass, 'w-16')} />
              {columns.map(({ width, align }, column) => (
                <th
                  key={column}
                  style={{ width }}
                  className={classNames(cellClass, align, 'font-medium')}
                >
                  {head[column]}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            <tr aria-hidden style={{ height: rows[0]?.start }} />
            {rows.map(({ index }) => (
              <tr key={index} aria-rowindex={index + 2} style={{ height: rowHeight }}>
                <td className="border-r border-b border-line bg-sunken px-2 text-right text-small text-muted select-none">
                  {index + 1}
                </td>
                {columns.map(({ align }, column) => (
                  <td
                    key={column}
                    title={body[index]![column]}
                    className={classNames(cellClass, align)}
                  >
                    {body[index]![column]}
                  </td>
                ))}
              </tr>
            ))}
            <tr
              aria-hidden
              style={{ height: virtualizer.getTotalSize() - (rows.at(-1)?.end ?? 0) }}
            />
          </tbody>
        </table>
      </div>
    </>
  );
}

/** Chooses each column's width and alignment from the first rows, so that they stay fixed while scrolling. */
function layOut(rows: string[][]) {
  const [head = [], ...body] = rows;
  const count = rows.reduce((most, row) => Math.max(most, row.length), 0);
  const sample = rows.slice(0, 200);
  const columns = Array.from({ length: Math.min(count, maxColumns) }, (_, column) => {
    const cells = sample.map((row) => (row[column] ?? '').slice(0, 40));
    const width = Math.min(360, Math.max(...cells.map(estimateWidth)) + 36);
    const isNumeric = cells.slice(1).every((cell) => cell === '' || numeric.test(cell));
    return { width, align: isNumeric ? 'text-right' : 'text-left' };
  });
  return { head, body, columns, isCut: count > maxColumns };
}

function estimateWidth(text: string): number {
  const wide = text.match(/[\u2E80-\uFFEF]/g)?.length ?? 0;
  return (text.length + wide) * 8.5;
}
