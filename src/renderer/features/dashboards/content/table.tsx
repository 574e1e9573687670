import { useVirtualizer } from '@tanstack/react-virtual';
import { ArrowDown, ArrowUp } from 'lucide-react';
import { useMemo, useRef, useState, type CSSProperties } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import type { DashboardTable } from '#shared/dashboards/content.ts';
import { formatValue, type Precision } from './format-value.ts';

type Row = DashboardTable['rows'][number];

interface Order {
  column: number;
  isDescending: boolean;
}

const rowHeight = 32;
/** Up to here, all rows are in the page, where the browser's search finds them. */
const maxMountedRows = 100;
const row = 'grid border-b border-line last:border-0';
const cell = 'truncate px-3 py-1.5 first:pl-3.5 last:pr-3.5';

/** Shows a table that scrolls by itself and can be sorted. `isComplete` mounts every row, as paper needs it. */
export function TableBlock({ table, isComplete }: { table: DashboardTable; isComplete: boolean }) {
  const { title, columns } = table;
  const [order, setOrder] = useState<Order>();
  const rows = useMemo(() => sortRows(table.rows, order), [table.rows, order]);
  const precisions = useMemo(
    () => table.columns.map((_, index) => precisionOf(table, index)),
    [table],
  );
  const columnStyle = useMemo(() => layOut(table, precisions), [table, precisions]);
  const scroller = useRef<HTMLDivElement>(null);
  const isVirtual = !isComplete && rows.length > maxMountedRows;
  // oxlint-disable-next-line react/incompatible-library -- nothing here is memoized
  const virtualizer = useVirtualizer({
    count: isVirtual ? rows.length : 0,
    // Reading the place of the element would lay out the whole page.
    getScrollElement: () => (isVirtual ? scroller.current : null),
    estimateSize: () => rowHeight,
    overscan: 12,
  });
  const isNumeric = columns.map((_, index) => isNumericColumn(table.rows, index));
  const sortBy = (column: number): void =>
    setOrder((current) =>
      current?.column === column
        ? { column, isDescending: !current.isDescending }
        : { column, isDescending: isNumeric[column]! },
    );
  const cells = columns.map(({ format }, index) => ({
    format,
    precision: precisions[index],
    isNumeric: isNumeric[index]!,
  }));
  const renderRow = (values: Row, index: number, place?: CSSProperties) => (
    <TableRow key={index} {...{ values, index, cells }} style={{ ...columnStyle, ...place }} />
  );
  return (
    <div
      ref={scroller}
      role="region"
      aria-label={title}
      tabIndex={0}
      className={classNames('selectable overflow-auto', !isComplete && 'max-h-104')}
    >
      <div role="table" aria-label={title} aria-rowcount={rows.length + 1} className="min-w-max">
        <div
          role="row"
          aria-rowindex={1}
          className={classNames(row, 'sticky top-0 z-10 bg-raised text-small text-muted')}
          style={columnStyle}
        >
          {columns.map(({ name }, column) => (
            <ColumnHeader
              key={column}
              name={name}
              isNumeric={isNumeric[column]!}
              order={order?.column === column ? order : undefined}
              onSort={() => sortBy(column)}
            />
          ))}
        </div>
        {isVirtual ? (
          <div role="rowgroup" className="relative" style={{ height: virtualizer.getTotalSize() }}>
            {virtualizer.getVirtualItems().map(({ index, start }) =>
              renderRow(rows[index]!, index, {
                position: 'absolute',
                insetInline: 0,
                height: rowHeight,
                transform: `translateY(${start}px)`,
              }),
            )}
          </div>
        ) : (
          <div role="rowgroup">{rows.map((values, index) => renderRow(values, index))}</div>
        )}
      </div>
    </div>
  );
}

interface TableRowProps {
  values: Row;
  index: number;
  /** How to show the values of each column. */
  cells: readonly {
    format: DashboardTable['columns'][number]['format'];
    precision: Precision | undefined;
    isNumeric: boolean;
  }[];
  style: CSSProperties;
}

function TableRow({ values, index, cells, style }: TableRowProps) {
  return (
    <div role="row" aria-rowindex={index + 2} className={row} style={style}>
      {values.map((value, column) => (
        <div
          key={column}
          role="cell"
          title={typeof value === 'string' && value.length > 24 ? value : undefined}
          className={classNames(cell, cells[column]?.isNumeric && 'text-right tabular-nums')}
        >
          {formatValue(value, cells[column]?.format, cells[column]?.precision)}
        </div>
      ))}
    </div>
  );
}

interface ColumnHeaderProps {
  name: string;
  isNumeric: boolean;
  /** Given if the table is sorted by this column. */
  order: Order | undefined;
  onSort: () => void;
}

function ColumnHeader({ name, isNumeric, order, onSort }: ColumnHeaderProps) {
  return (
    <div role="columnheader" aria-sort={ariaSortOf(order)} className={cell}>
      <button
        type="button"
        className={classNames(
          'flex w-full items-center gap-1 hover:text-ink',
          isNumeric && 'justify-end',
        )}
        onClick={onSort}
      >
        <span className="truncate">{name}</span>
        {order &&
          (order.isDescending ? (
            <ArrowDown size={12} aria-hidden />
          ) : (
            <ArrowUp size={12} aria-hidden />
          ))}
      </button>
    </div>
  );
}

function ariaSortOf(order: Order | undefined) {
  if (!order) return 'none';
  return order.isDescending ? 'descending' : 'ascending';
}

function sortRows(rows: Row[], order?: Order): Row[] {
  if (!order) return rows;
  const { column, isDescending } = order;
  const { compare } = new Intl.Collator(undefined, { numeric: true });
  return rows.toSorted((a, b) => {
    const [x, y] = [a[column] ?? null, b[column] ?? null];
    // Empty cells stay at the end in both directions.
    if (x === null || y === null) return Number(x === null) - Number(y === null);
    const difference =
      typeof x === 'number' && typeof y === 'number' ? x - y : compare(String(x), String(y));
    return isDescending ? -difference : difference;
  });
}

function isNumericColumn(rows: Row[], column: number): boolean {
  const values = rows.slice(0, 200).map((values) => values[column]);
  return values.some((value) => typeof value === 'number') && !values.some(isText);
}

/** An invoice needs its cents, a column of whole amounts none, and a year no separator. */
function precisionOf({ columns, rows }: DashboardTable, column: number): Precision {
  const numbers = rows.map((row) => row[column]).filter((value) => typeof value === 'number');
  if (!numbers.every((value) => Number.isInteger(value))) return 'exact';
  const isYear = numbers.every((value) => value >= 1900 && value < 2100);
  return isYear && columns[column]!.format === undefined ? 'plain' : 'whole';
}

function isText(value: unknown): boolean {
  return typeof value === 'string' && value !== '';
}

/** The rows are separate grids, and most are not in the page, so their columns cannot size themselves. */
function layOut({ columns, rows }: DashboardTable, precisions: Precision[]): CSSProperties {
  const tracks = columns.map(({ name, format }, column) => {
    const lengths = rows
      .slice(0, 200)
      .map((row) => widthOf(formatValue(row[column] ?? null, format, precisions[column])));
    const longest = Math.min(Math.max(widthOf(name) + 2, ...lengths), 36);
    return `minmax(calc(${longest}ch + 1.75rem), ${longest}fr)`;
  });
  return { gridTemplateColumns: tracks.join(' ') };
}

/** Returns the width in digits. A Chinese character is about twice as wide. */
function widthOf(text: string): number {
  return text.length + (text.match(/[\u2E80-\uFFDC]/g)?.length ?? 0);
}
