import { expect, test } from 'vitest';
import { useOfficeSkills } from '../test/workspace.ts';

const setUp = useOfficeSkills();

test('a usual export gives true sums, and what was odd is reported', async (context) => {
  const { run, write } = setUp(context);
  const lines = [
    'Sales export;;;;',
    'Created;19.11.2026;;;',
    '',
    'Order;Date;Region;Unit price €;Amount',
    '1001;19.11.2026;West ;1.250,00 €;2.500,00',
    '1002;03.12.2026 14:30; West;84,50 €;84,50',
    '1003;04.12.2026;"North";12,00 €;(36,00)',
    '1001;19.11.2026;West;1.250,00 €;2.500,00',
    'Total;;;;5.048,50',
  ];
  // "€" is the byte 80 in Windows-1252.
  const bytes = Buffer.from(lines.join('\r\n').replaceAll('€', '\x80'), 'latin1');
  write('a.csv', bytes);
  const output = await run('create a.xlsx', {
    sheets: [
      { name: 'S', csv: 'a.csv' },
      { name: 'T', rows: [['West'], ['=SUMIFS(S!E2:E5,S!C2:C5,"West")'], ['=SUM(S!D2:D5)']] },
    ],
  });
  expect(output.split('\n').map((line) => line.replace('a.csv: ', ''))).toEqual([
    'Saved a.xlsx',
    'These lines above the table were left out: "Sales export", "Created 19.11.2026". The table has the cells A1:E6.',
    'Row 6 ("Total") looks like a total. Leave it out of your own totals.',
    '1 rows repeat an earlier row in every field (5). Totals count them again: ask the user whether they are duplicates.',
    'Column D is in €, which its number format should show.',
  ]);
  const text = await run('read a.xlsx');
  expect(text).toContain(
    '1,Order,Date,Region,Unit price €,Amount\n2,1001,2026-11-19,West,1250,2500',
  );
  expect(text).toContain(
    '3,1002,2026-12-03 14:30:00,West,84.5,84.5\n4,1003,2026-12-04,North,12,-36',
  );
  expect(text).toContain('2,5084.5\n3,2596.5');
  expect(await run('read a.csv')).toContain('2,1001,2026-11-19,West,1250,2500');
});

test.for([
  ['"FORMAT";700;"Bookings";20260101;4;"EUR"\nAmount;Side;Account\n', '1,Amount,Side,Account'],
  ['Amount;Side;2026\n', '1,Amount,Side,2026'],
  // The last column has no name.
  ['Amount;Side\n', '1,Amount,Side'],
])('the header of %j is found', async ([top, header], context) => {
  const { run, write } = setUp(context);
  write('a.csv', `${top}12,50;S;0420\n7,10;H;1200\n9,00;S;1200\n`);
  const text = await run('read a.csv');
  expect(text).toContain(`${header}\n2,12.5,S,0420`);
});

test.for([
  ['11/19/2026', '03/04/2026', '2026-03-04', undefined],
  ['19/11/2026', '03/04/2026', '2026-04-03', undefined],
  ['01/02/26', '03/04/26', '2026-03-04', 'B2 is "01/02/26" and was read as 2026-01-02'],
  ['2026/01/31', '2026/04/03', '2026-04-03', undefined],
  ['13/02/2026', 'soon', 'soon', 'B3 is "soon", which is text in a column of dates'],
] as const)('a file with the date %s has %s as %s', async ([first, second, iso, note], context) => {
  const { run, write } = setUp(context);
  write('a.csv', `Id,Due,Sum\n1,${first},1.50\n2,${second},2.50\n3,${first},3.50\n`);
  const text = await run('read a.csv');
  expect(text).toContain(`3,2,${iso},2.5`);
  expect(text.startsWith('a.csv: ')).toBe(note !== undefined);
  expect(text).toContain(note ?? '');
});
