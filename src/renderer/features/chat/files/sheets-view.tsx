import { useState } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { Tabs } from '#renderer/platform/design/tabs.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { maxSheetRows, type Sheet } from './documents/sheet.ts';

/** Shows the sheets of a workbook, or the single table of a CSV file. */
export function SheetsView({ sheets }: { sheets: readonly Sheet[] }) {
  const [shown, setShown] = useState('0');
  const [only, ...others] = sheets;
  if (!only) return null;
  if (others.length === 0) return <SheetTable sheet={only} />;
  return (
    <Tabs
      label={t('chat.sheets')}
      value={shown}
      onChange={setShown}
      tabs={sheets.map((sheet, index) => ({
        id: String(index),
        label: sheet.name,
        content: <SheetTable sheet={sheet} />,
      }))}
    />
  );
}

const number = /^[-+(]?[^\w\s]?\s?\d[\d.,\s]*(?:\s?[%\p{Sc}])?\)?$/u;

function SheetTable({ sheet: { rows } }: { sheet: Sheet }) {
  const [head = [], ...body] = rows;
  const columns = Array.from(
    { length: Math.max(0, ...rows.map((row) => row.length)) },
    (_, index) => index,
  );
  const cellClass = (text = ''): string =>
    classNames(
      'max-w-80 truncate border-b border-line px-3 py-1.5',
      number.test(text) ? 'text-right' : 'text-left',
    );
  return (
    <>
      <div
        tabIndex={0}
        className="selectable max-h-[60vh] overflow-auto rounded-control border border-line"
      >
        <table className="min-w-full border-separate border-spacing-0 tabular-nums">
          <thead className="sticky top-0 bg-sunken">
            <tr>
              {columns.map((column) => (
                <th
                  key={column}
                  className={classNames(cellClass(body[0]?.[column]), 'font-medium')}
                >
                  {head[column]}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {body.map((row, index) => (
              <tr key={index}>
                {columns.map((column) => (
                  <td key={column} title={row[column]} className={cellClass(row[column])}>
                    {row[column]}
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      {rows.length === maxSheetRows && <p className="mt-3 text-muted">{t('chat.previewCut')}</p>}
    </>
  );
}
