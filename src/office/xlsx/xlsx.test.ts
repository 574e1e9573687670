import * as library from '@formulajs/formulajs';
import { readFileSync } from 'node:fs';
import ExcelJS from 'exceljs';
import { expect, test, vi } from 'vitest';
import { OfficePackage } from '../ooxml/office-package.ts';
import { formulaCases, formulaData } from '../test/formula-cases.ts';
import { useOfficeSkills } from '../test/workspace.ts';
import { callFunction } from './formulas/functions.ts';
import type { Scalar } from './formulas/values.ts';
import { Workbook } from './workbook.ts';

const setUp = useOfficeSkills();

const budget = {
  name: '预算',
  rows: [
    ['Item', 'Postcode', 'Due', 'Plan', 'Double'],
    ['Rent', 10115, '2026-03-31', 1200.5],
    ['差旅', '01067', '2026-04-30', 800],
    ['Repairs', null, '2026-12-01', 40],
  ],
  total: ['Total', null, null, '=SUM(D2:D4)', '=SUM(E2:E4)'],
  columns: { D: { format: '#,##0.00' }, E: { formula: '=D2*2' } },
  charts: [{ type: 'column', categories: 'A2:A4', values: ['E2:E4'], at: 'A8' }],
  pictures: [{ file: 'dot.png', at: 'G1' }],
};

test('a new workbook has values, formats and a chart', async (context) => {
  const { run, show, readParts } = setUp(context);
  expect(await run('create a.xlsx', { sheets: [budget] })).toBe('Saved a.xlsx');
  const parts = readParts('a.xlsx');
  expect(parts['xl/worksheets/sheet1.xml']).toMatch(
    /<dimension ref="A1:E5"\/>.*SUM\(E2:E4\)<\/f><v>4081</s,
  );
  expect(parts['xl/charts/chart1.xml']).toContain('<c:v>2401</c:v>');
  expect(await show('a.xlsx')).toMatch(/Rent 10115 2026-03-31 1,200\.50 2401 差旅 01067.*2,401/);
});

test('formulas have the values that LibreOffice calculates', async (context) => {
  const { run, convert, changePart, readParts } = setUp(context);
  const formulas =
    String.raw`-2^2+10%*3 | 0.1+0.2=0.3 | "a"&1.5&Z9 | SUM(@B2:B4) | AVERAGE(@D:D) | COUNTA(@B2:B4)
    SUMIF(@A2:A4,"re*",@D2:D4) | COUNTIFS(@D2:D4,">=800",@A2:A4,"<>rent") | MAXIFS(@D2:D4,@D2:D4,"<1000")
    SUMIFS(@D2:D4,@C2:C4,">"&DATE(2026,4,1)) | SUMPRODUCT((MONTH(@C2:C4)>3)*@D2:D4) | MAX(IF(@D2:D4<900,@D2:D4))
    VLOOKUP("RENT",@A2:D4,4,FALSE) | INDEX(@A2:A4,MATCH(800,@D2:D4,0)) | INDEX(@A1:E1,2) | MATCH(5,{1,4,9})
    IFERROR(1/0,"none") | IF(@D4>0,"ok",1/0) | IFS(@D4>50,"a",TRUE,"b") | TEXTJOIN("-",TRUE,@A2:A4) | 1/Z9
    TEXT(@C2,"yyyy-mm") | TEXT(@D2,"#,##0.00") | ROUND(PMT(0.05/12,60,-10000),2) | ROUND(STDEV.S(@D2:D4),4)
    EOMONTH(@C2,1)-@C2 | EDATE(@C2,-1)-@C2 | NETWORKDAYS(@C2,@C3) | WEEKDAY(@C2,2) | RANK(@D3,@D2:D4)
    ROUND(NPV(0.1,@D2:D4),2) | LARGE(@D2:D4,2) | CONCAT(LEFT(@A2,2),LEN(@A3)) | AND(@D2>1,NOT(ISBLANK(@B4)))
    QUARTILE(@C2:D9,1) | COUNT(@A1:D9) | COUNTBLANK(@D2:D9)`
      .split(/\s*[|\n]\s*/)
      .map((formula) => [`=${formula.replaceAll('@', '预算!')}`]);
  const sheets = [budget, { name: 'F', rows: [['Result'], ...formulas] }];
  expect(await run('create a.xlsx', { sheets })).toBe('Saved a.xlsx\nF!A22 gives #DIV/0!.');
  const ours = await run('read a.xlsx --sheet F');
  expect(readParts('a.xlsx')['xl/worksheets/sheet2.xml']).toContain('_xlfn.TEXTJOIN(');
  changePart('a.xlsx', 'xl/worksheets/sheet2.xml', (xml) =>
    xml.replace(/<\/f><v>.*?<\/v>/g, '</f>').replace(/ t="(?:str|b|e)"/g, ''),
  );
  expect(await run(`read ${await convert('a.xlsx', 'xlsx')} --sheet F`)).toBe(ours);
});

test('each function that is calculated gives what LibreOffice gives', async (context) => {
  const { run, locate, convert, changePart } = setUp(context);
  const rows = [['Result'], ...formulaCases.map((formula) => [`=${formula}`])];
  await run('create a.xlsx', { sheets: [...formulaData, { name: 'F', rows }] });
  const readResults = (file: string) => {
    const sheet = new Workbook(OfficePackage.open(locate(file))).getSheet('F');
    return formulaCases.map((_, index) => sheet.find(index + 2, 1)?.value);
  };
  const ours = readResults('a.xlsx');
  changePart('a.xlsx', 'xl/worksheets/sheet3.xml', (xml) =>
    xml.replace(/<\/f><v>.*?<\/v>/gs, '</f>').replace(/ t="(?:str|b|e)"/g, ''),
  );
  const theirs = readResults(await convert('a.xlsx', 'xlsx'));
  const isSame = (a: Scalar | undefined, b: Scalar | undefined) => {
    if (typeof a === 'number' && typeof b === 'number')
      return Math.abs(a - b) <= 1e-9 * Math.max(1, Math.abs(a));
    // LibreOffice stores most of its errors as #VALUE!.
    return a instanceof Error ? b instanceof Error : a === b;
  };
  const different = formulaCases.flatMap((formula, index) =>
    isSame(ours[index], theirs[index]) ? [] : [[formula, ours[index], theirs[index]]],
  );
  expect(different).toEqual([]);
  const compared = new Set(formulaCases.flatMap((text) => text.match(/[A-Z][\w.]*(?=\()/g) ?? []));
  const isCalculated = (name: string) => {
    try {
      callFunction(name, []);
      return true;
    } catch (error) {
      return !String(error).endsWith('is not calculated here');
    }
  };
  const others = Object.keys(library).filter((name) => !compared.has(name) && isCalculated(name));
  expect(others, 'only random numbers cannot be compared').toEqual(['RAND', 'RANDBETWEEN']);
});

test('a formula that cannot be calculated is reported and gets no value', async (context) => {
  const { run } = setUp(context);
  const create = (...row: string[]) =>
    run('create a.xlsx --overwrite', { sheets: [{ name: 'S', rows: [row] }] });
  expect(await create('=OFFSET(Z1,1,1)', '=A1+1', '=C1')).toMatch(
    /A1 .*OFFSET[^]*B1 has no value[^]*C1 .*circular/,
  );
  expect(await run('read a.xlsx')).toContain(',=A1+1,=C1');
  await expect(create('=SUM(1;2)')).rejects.toThrow('commas');
});

test('a formula leaves the cells that it reads as they are', async (context) => {
  const { run } = setUp(context);
  const rows = [
    ['=IRR(B1:B4)', -1000],
    ['=CONCAT(C2:C3,".")', 400, 'a'],
    ['=COUNTA(C2:C3)', 500, 'b'],
    ['=SUMPRODUCT((B1:B4>400)*B1:B4)', 600],
  ];
  await run('create a.xlsx', { sheets: [{ name: 'S', rows }] });
  expect(await run('read a.xlsx')).toMatch(/2,ab\.,.*\n3,2,.*\n4,1100,/);
});

test('a formula for one cell of a range is not calculated for all of them', async (context) => {
  const { run, locate } = setUp(context);
  const book = new ExcelJS.Workbook();
  book.addWorksheet('S').addRows([
    [1, { formula: 'SUM(A1:A2*2)' }],
    [2, { formula: 'A1*2' }],
  ]);
  await book.xlsx.writeFile(locate('a.xlsx'));
  expect(await run('read a.xlsx')).toContain('1,1,=SUM(A1:A2*2)\n2,2,2');
});

test('a balance that adds up from the last row is calculated', async (context) => {
  const { run } = setUp(context);
  const rows = Array.from({ length: 2000 }, (_, index) => [`=A${index + 2}+1`]);
  await run('create a.xlsx', { sheets: [{ name: 'S', rows: [...rows, [1]] }] });
  expect(await run('read a.xlsx --rows 1-1')).toContain('2001');
});

test.for(['Pacific/Kiritimati', 'Pacific/Pago_Pago'])(
  'today is the date on the clock in %s',
  async (zone, context) => {
    vi.stubEnv('TZ', zone);
    const { run } = setUp(context);
    const rows = [['=TEXT(TODAY(),"yyyy-mm-dd")', '=TEXT(DATE(2026,3,31),"yyyy-mm-dd")']];
    await run('create a.xlsx', { sheets: [{ name: 'S', rows }] });
    const today = new Date().toLocaleDateString('sv');
    expect(await run('read a.xlsx')).toContain(`${today},2026-03-31`);
  },
);

test('an edit recalculates what depends on it and leaves the rest alone', async (context) => {
  const { run, convert, readParts, listChangedParts } = setUp(context);
  await run('create a.xlsx', {
    sheets: [budget, { name: 'Other', rows: [[5, '=SUBTOTAL(9,A1:A1)']] }],
  });
  const original = await convert('a.xlsx', 'xlsx');
  await run(`edit ${original} --to b.xlsx`, [
    { op: 'set', sheet: '预算', at: 'D3', rows: [[1000]] },
  ]);
  const [chart = '', ...others] = listChangedParts(original, 'b.xlsx');
  // LibreOffice counts the charts of all its documents.
  expect(chart).toMatch(/^xl\/charts\/chart\d+\.xml$/);
  expect(others).toEqual(['xl/workbook.xml', 'xl/worksheets/sheet1.xml']);
  expect(readParts('b.xlsx')[chart]).toContain('<c:v>2000</c:v>');
  expect(await run('read b.xlsx')).toMatch(/5,Total,,,2240.5,4481[^]*1,5,5/);
});

test('a running total follows a change from its row on', async (context) => {
  const { run } = setUp(context);
  const rows = [1, 2, 3, 4].map((row) => [row, `=SUM(A$1:A${row})`]);
  await run('create a.xlsx', { sheets: [{ name: 'S', rows }] });
  await run('edit a.xlsx', [{ op: 'set', sheet: 'S', at: 'A3', rows: [[30]] }]);
  expect(await run('read a.xlsx')).toContain('1,1,1\n2,2,3\n3,30,33\n4,4,37');
});

test('references, shared formulas, merged cells and comments follow inserted and deleted rows', async (context) => {
  const { run, locate, show } = setUp(context);
  const book = new ExcelJS.Workbook();
  const sheet = book.addWorksheet('My data');
  sheet.addRows([[1], [2], [3], [{ formula: 'SUM(A1:A3)', result: 6 }], ['End']]);
  sheet.fillFormula('B1:B3', 'A1*10', [10, 20, 30]);
  sheet.mergeCells('A5:B5');
  sheet.getCell('A3').note = 'Check';
  sheet.getCell('A4').name = 'Total';
  book.addWorksheet('Sum').addRow([
    { formula: 'Total*2', result: 12 },
    { formula: "'My data'!A1", result: 1 },
  ]);
  await book.xlsx.writeFile(locate('a.xlsx'));
  const result = await run('edit a.xlsx', [
    { op: 'insertRows', sheet: 'My data', row: 3, count: 2 },
    { op: 'fill', sheet: 'My data', range: 'A3:A4', value: '=A2+100' },
    { op: 'deleteRows', sheet: 'My data', row: 1 },
    { op: 'format', sheet: 'Sum', range: 'A1', format: '0.00', bold: true },
    { op: 'addSheet', name: 'New' },
    { op: 'set', sheet: 'New', at: 'B2', rows: [['2026-01-31', '5%']] },
  ]);
  expect(result).toContain('Sum!B1 gives #REF!');
  expect(await run('read a.xlsx --formulas')).toContain(
    '1,2,=A1*10\n2,=A1+100,\n3,=A2+100,\n4,3,=A4*10\n5,=SUM(A1:A4),\n6,End,\n(merged) A6:B6\n(comment A4) Check',
  );
  expect(await show('a.xlsx')).toMatch(/618\.00.*5%/);
});

test('formulas, widths, merged cells and comments follow inserted and deleted columns', async (context) => {
  const { run, locate, show } = setUp(context);
  const book = new ExcelJS.Workbook();
  const sheet = book.addWorksheet('Costs');
  sheet.addRows([
    ['Team', 'Net', 'Gross'],
    ['East', 100, { formula: 'B2*2', result: 200 }],
    ['West', 50, { formula: 'B3*2', result: 100 }],
  ]);
  sheet.getColumn(2).width = 30;
  sheet.mergeCells('B4:C4');
  sheet.getCell('C3').note = 'Check';
  const total = { formula: 'SUMIFS(Costs!$C:$C,Costs!$A:$A,"West")', result: 100 };
  book.addWorksheet('Sum').addRow([total, { formula: 'Costs!B2', result: 100 }]);
  await book.xlsx.writeFile(locate('a.xlsx'));
  await run('edit a.xlsx', [
    { op: 'insertColumns', sheet: 'Costs', column: 'B', count: 2 },
    { op: 'set', sheet: 'Costs', at: 'B1', rows: [['Name']] },
    { op: 'set', sheet: 'Costs', at: 'D3', rows: [[70]] },
  ]);
  expect(await run('read a.xlsx --formulas')).toMatch(
    /1,Team,Name,,Net,Gross\n2,East,,,100,=D2\*2\n3,West,,,70,=D3\*2\n[^]*\(merged\) D4:E4\n\(comment E3\) Check/,
  );
  const edited = await new ExcelJS.Workbook().xlsx.readFile(locate('a.xlsx'));
  expect(edited.getWorksheet('Costs')!.getColumn(4).width).toBe(30);
  expect(await show('a.xlsx')).toMatch(/140 100/);
  const result = await run('edit a.xlsx', [{ op: 'deleteColumns', sheet: 'Costs', column: 'D' }]);
  expect(result).toContain('Sum!B1 gives #REF!');
});

test('totals over several sheets follow changes and keep their place', async (context) => {
  const { run, locate } = setUp(context);
  const book = new ExcelJS.Workbook();
  for (const month of ['Jan', 'Feb', 'Mar'])
    book.addWorksheet(month).addRows([
      ['Rent', 100],
      ['Food', 50],
    ]);
  book.addWorksheet('Year').addRow(['Rent', { formula: 'SUM(Jan:Mar!B1)', result: 300 }]);
  await book.xlsx.writeFile(locate('a.xlsx'));
  const change = { op: 'set', sheet: 'Feb', at: 'B1', rows: [[1000]] };
  const insert = (sheet: string) => ({ op: 'insertRows', sheet, row: 1 });
  expect(await run('edit a.xlsx', [change, insert('Year')])).toBe('Saved a.xlsx');
  expect(await run('read a.xlsx --sheet Year')).toContain('2,Rent,1200');
  expect(await run('read a.xlsx --sheet Year --formulas')).toContain('2,Rent,=SUM(Jan:Mar!B1)');
  expect(await run('edit a.xlsx', [insert('Jan')])).toMatch(/"Jan" only.*Year!B2/);
});

test('merged cells, page breaks and the boxes of comments follow the rows', async (context) => {
  const { run, locate, readParts } = setUp(context);
  const book = new ExcelJS.Workbook();
  const sheet = book.addWorksheet('S');
  sheet.addRows(Array.from({ length: 12 }, (_, index) => [index + 1]));
  sheet.mergeCells('A5:A6');
  sheet.mergeCells('A8:A10');
  sheet.getCell('A7').note = 'Check';
  sheet.getRow(10).addPageBreak();
  await book.xlsx.writeFile(locate('a.xlsx'));
  const describe = () => {
    const parts = readParts('a.xlsx');
    const find = (part: string, pattern: RegExp) =>
      Array.from(parts[part]!.matchAll(pattern), ([, text]) => text);
    const [box = ''] = find('xl/drawings/vmlDrawing1.vml', /<x:Anchor>(.*?)</g);
    return [
      ...find('xl/worksheets/sheet1.xml', /<(?:mergeCell ref|brk id)="(.*?)"/g),
      ...box.split(',').flatMap((text, index) => (index % 4 === 2 ? Number(text) : [])),
    ];
  };
  expect(describe()).toEqual(['A5:A6', 'A8:A10', '10', 5, 9]);
  await run('edit a.xlsx', [{ op: 'insertRows', row: 3, count: 5 }]);
  expect(describe()).toEqual(['A10:A11', 'A13:A15', '15', 10, 14]);
  await run('edit a.xlsx', [{ op: 'deleteRows', row: 11 }]);
  expect(describe(), 'one cell cannot be merged').toEqual(['A12:A14', '14', 9, 13]);
});

test('one sheet of a very long workbook can be read', async (context) => {
  const { run, changePart } = setUp(context);
  await run('create a.xlsx', {
    sheets: ['Summary', '2025'].map((name) => ({ name, rows: [['Total', 5]] })),
  });
  const row = `<row><c t="str"><v>${'x'.repeat(32_000)}</v></c></row>`;
  changePart('a.xlsx', 'xl/worksheets/sheet2.xml', (xml) =>
    xml.replace(/<row.*<\/row>/s, row.repeat(1000)),
  );
  expect(await run('read a.xlsx --sheet Summary')).toContain('Total,5');
  const change = { op: 'set', sheet: 'Summary', at: 'B1', rows: [[6]] };
  await expect(run('edit a.xlsx', [change])).rejects.toThrow(
    /too large to be changed[^]*save the sheet/,
  );
});

test.for([
  ['English', 'Day,Amount\n1,84.50\n2,"2,310.00"\n3,950\n', 3344.5],
  ['German', 'Tag;Betrag\n1;84,50\n2;2.310,00\n3;"950"\n', 3344.5],
  ['computed', 'Day,Amount\n1,0.30000000000000004\n2,1.5E+3\n3,2e-1\n', 1500.5],
  ['French', 'Jour;Montant\n1;84,50\n2;2\u202F310,00\n3;950\n', 3344.5],
  ['mixed', 'Day,Amount\n1,84.50\n2,$3\n3,950\n', 1034.5, 'B3 is "$3", which is text'],
  ['ambiguous', 'Tag;Menge\n1;1.250\n2;3\n3;4\n', 1257, 'B2 is "1.250" and was read as 1250'],
] as const)('the total of a CSV file with %s numbers', async (row, context) => {
  const [, csv, total, note] = row;
  const { run, write } = setUp(context);
  write('a.csv', csv);
  const sheet = { name: 'S', csv: 'a.csv', total: [null, '=SUM(B2:B4)'] };
  const output = await run('create a.xlsx', { sheets: [sheet] });
  expect(output).toMatch(note ? /^Saved a.xlsx\na.csv: / : /^Saved a.xlsx$/);
  expect(output).toContain(note ?? '');
  expect(await run('read a.xlsx')).toContain(`\n5,,${total}`);
});

test('CSV is imported as data', async (context) => {
  const { run, write } = setUp(context);
  const chinese = Buffer.from('b1b1bea9', 'hex');
  write(
    'a.csv',
    Buffer.concat([
      chinese,
      Buffer.from(';B\n"a; b";1200.5;5%;2024-13-01;007;600 123 456;=1+1\u0001\n'),
    ]),
  );
  await run('create a.xlsx', { sheets: [{ name: 'S', csv: 'a.csv' }] });
  expect(await run('read a.xlsx')).toContain(
    '1,北京,B,,,,,\n2,a; b,1200.5,0.05,2024-13-01,007,600 123 456,=1+1',
  );
});

test('a column can be calculated beside the data of a CSV file', async (context) => {
  const { run, write, locate } = setUp(context);
  write('a.csv', 'Region;Sum\nWest ;5\nEast;3\n');
  const columns = {
    C: { header: 'Area', formula: '=TRIM(A2)' },
    D: { header: 'Double', formula: '=B2*2' },
  };
  await run('create a.xlsx', { sheets: [{ name: 'S', csv: 'a.csv', columns }] });
  expect(await run('read a.xlsx')).toMatch(/^1,Region,Sum,Area,Double\n2,West ?,5,West,10$/m);
  const sheet = (await new ExcelJS.Workbook().xlsx.readFile(locate('a.xlsx'))).getWorksheet('S')!;
  const sides = ['C1', 'C2', 'D1', 'D2'].map((cell) => sheet.getCell(cell).alignment.horizontal);
  expect(sides).toEqual(['left', 'left', 'right', 'right']);
});

test('a long order number is not shown as a power of ten', async (context) => {
  const { run, locate } = setUp(context);
  const order = 202_612_270_001;
  await run('create a.xlsx', { sheets: [{ name: 'S', rows: [['Order'], [order], [7]] }] });
  await run('edit a.xlsx', [{ op: 'set', at: 'B2', rows: [[order], [7]] }]);
  const sheet = (await new ExcelJS.Workbook().xlsx.readFile(locate('a.xlsx'))).getWorksheet('S')!;
  const formats = ['A2', 'B2', 'A3', 'B3'].map((cell) => sheet.getCell(cell).numFmt ?? 'General');
  expect(formats).toEqual(['0', '0', 'General', 'General']);
  expect(sheet.getColumn('B').width, 'else Excel shows ####').toBeGreaterThan(12);
});

test('a column has room for its longest word beside the indent', async (context) => {
  const { run, locate } = setUp(context);
  const rows = [
    ['Month', 'Cost'],
    ['November', 610],
    ['', '=A2&" and all other months"'],
  ];
  await run('create a.xlsx', { sheets: [{ name: 'S', rows }] });
  const sheet = (await new ExcelJS.Workbook().xlsx.readFile(locate('a.xlsx'))).getWorksheet('S')!;
  const indent = 3;
  const paddingAndWideLetters = 2;
  for (const [column, longest] of Object.entries({
    A: 'November',
    B: 'November and all other months',
  })) {
    expect(sheet.getColumn(column).width).toBeGreaterThanOrEqual(
      longest.length + indent + paddingAndWideLetters,
    );
  }
});

test('a workbook with many wide sheets is read in short', async (context) => {
  const { run, write } = setUp(context);
  const workbook = new ExcelJS.Workbook();
  for (let month = 1; month <= 12; month++) {
    const sheet = workbook.addWorksheet(`Month ${month}`);
    for (let row = 0; row < 30; row++) {
      sheet.addRow(Array.from({ length: 20 }, (_, column) => `Cost centre ${row}-${column}`));
    }
    sheet.getCell('A1').value = 1.75;
    sheet.getCell('A1').numFmt = '[h]:mm';
    sheet.getCell('ZZ1').fill = { type: 'pattern', pattern: 'solid' };
    sheet.state = month === 2 ? 'veryHidden' : 'visible';
  }
  write('a.xlsx', Buffer.from(await workbook.xlsx.writeBuffer()));
  const text = await run('read a.xlsx');
  expect(text.length).toBeLessThan(30_000);
  expect(text).toContain('Continue with --sheet "Month 12" --rows');
  expect(text, 'without the empty columns').toMatch(/,T\n1,42:00:00,/);
  expect(text.match(/.*hidden.*/g)).toEqual(['## Month 2 (A1:ZZ30, hidden)']);
});

test('a line break that a file stores as a code is read as one', async (context) => {
  const { run, changePart, write } = setUp(context);
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet('A').addRow(['CODED', 'a_b']);
  write('a.xlsx', Buffer.from(await workbook.xlsx.writeBuffer()));
  changePart('a.xlsx', 'xl/sharedStrings.xml', (xml) => xml.replace('CODED', 'x_x000D_\ny'));
  expect(await run('read a.xlsx')).toContain('\n1,"x\r\ny",a_b');
});

test('a date with points is no text', async (context) => {
  const { run, show } = setUp(context);
  const rows = [['Paid'], ['3.11.2026'], ['=A2+1']];
  await run('create a.xlsx', { sheets: [{ name: 'S', rows }] });
  expect(await run('read a.xlsx')).toContain('\n2,2026-11-03');
  expect(await show('a.xlsx')).toContain('03.11.2026');
});

test('a sheet reads the same however a program wrote its XML', async (context) => {
  const { run, changePart } = setUp(context);
  const rows = [
    ['Item', 'Due'],
    ['Rent', '2026-03-31'],
    [null, '=A2&"!"'],
    ['Last', 4.5],
  ];
  await run('create a.xlsx', { sheets: [{ name: 'S', rows }] });
  const expected = await run('read a.xlsx');
  expect(expected).toContain('\n1,Item,Due\n2,Rent,2026-03-31\n3,,Rent!\n4,Last,4.5');
  const rewrite = (change: (xml: string) => string) =>
    changePart('a.xlsx', 'xl/worksheets/sheet1.xml', change);
  rewrite((xml) => xml.replaceAll('<c ', '\n<c ').replace('<row', '<row r="1"/><row'));
  expect(await run('read a.xlsx')).toBe(expected);
  rewrite((xml) => xml.replace('</row>', '<!-- </row><row> --></row>'));
  expect(await run('read a.xlsx')).toBe(expected);
  rewrite((xml) => xml.replace(/<(\/?)(?=[a-z])/gi, '<$1x:').replace('xmlns=', 'xmlns:x='));
  expect(await run('read a.xlsx')).toBe(expected);
});

test('the data of a pivot table grows with its rows', async (context) => {
  const { run, changePart, readParts } = setUp(context);
  await run('create a.xlsx', {
    sheets: [{ name: 'Data', rows: [['Region'], ['North'], ['South']] }],
  });
  const cache = 'xl/pivotCache/pivotCacheDefinition1.xml';
  changePart(
    'a.xlsx',
    cache,
    () =>
      '<pivotCacheDefinition xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"><cacheSource type="worksheet"><worksheetSource ref="A1:A3" sheet="Data"/></cacheSource></pivotCacheDefinition>',
  );
  changePart('a.xlsx', 'xl/_rels/workbook.xml.rels', (xml) =>
    xml.replace(
      '</Relationships>',
      '<Relationship Id="pivot" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/pivotCacheDefinition" Target="pivotCache/pivotCacheDefinition1.xml"/></Relationships>',
    ),
  );
  await run('edit a.xlsx', [{ op: 'insertRows', row: 3 }]);
  expect(readParts('a.xlsx')[cache]).toContain('ref="A1:A4"');
});

test('a value is not written where merged cells would hide it', async (context) => {
  const { run, write } = setUp(context);
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet('Invoice').mergeCells('A1:C2');
  write('a.xlsx', Buffer.from(await workbook.xlsx.writeBuffer()));
  const set = (...row: (string | null)[]) =>
    run('edit a.xlsx', [{ op: 'set', at: 'A1', rows: [row] }]);
  await expect(set('Total', '12')).rejects.toThrow('B1 is hidden');
  await set('Total', null, null, '12');
  expect(await run('read a.xlsx')).toContain('\n1,Total,,,12');
});

test('formulas are calculated without a change of the file', async (context) => {
  const { run, write, locate } = setUp(context);
  const other = { name: 'Other', rows: [['Paid'], ['=SUM(A3:A9)'], [5]] };
  await run('create a.xlsx', { sheets: [budget, other] });
  const before = readFileSync(locate('a.xlsx'));
  const formulas = '=SUM(D2:D4)\nMAX(Other!A2:A3)*2\n=D2/0\n';
  expect(await run('calculate a.xlsx --sheet 预算', formulas)).toBe(
    '=SUM(D2:D4) → 2040.5\nMAX(Other!A2:A3)*2 → 10\n=D2/0 → #DIV/0!',
  );
  expect(await run('calculate a.xlsx --sheet 预算', '=SUM(D2;D3)\n=D2')).toMatch(
    /another sheet\.\)\n=D2 → 1200\.5$/,
  );
  expect(await run('calculate a.xlsx', '=0.1+0.2+Other!A3-D4')).toBe(
    '(Cells without the name of a sheet are those of "预算")\n=0.1+0.2+Other!A3-D4 → -34.7',
  );
  expect(readFileSync(locate('a.xlsx')).equals(before)).toBe(true);
  write('a.csv', 'Region;Sum\nWest ;1.200,50\nEast;800\n');
  expect(await run('calculate a.csv', '=SUMIFS(a!B:B,A:A,"West")')).toMatch(/→ 1200\.5$/);
});

test('programs get the values of a sheet as JSON', async (context) => {
  const { run, write } = setUp(context);
  await run('create a.xlsx', { sheets: [budget] });
  expect(JSON.parse(await run('read a.xlsx --json --rows 2-4'))).toEqual({
    预算: [
      ['Rent', 10115, '2026-03-31', 1200.5, 2401],
      ['差旅', '01067', '2026-04-30', 800, 1600],
      ['Repairs', null, '2026-12-01', 40, 80],
    ],
  });
  write('a.csv', 'Item;Sum\n01;2,5\n');
  expect(JSON.parse(await run('read a.csv --json'))).toEqual({
    CSV: [
      ['Item', 'Sum'],
      ['01', 2.5],
    ],
  });
});

test('a new sheet can look like its neighbour, and a chart stays on one printed page', async (context) => {
  const { run, locate } = setUp(context);
  const book = new ExcelJS.Workbook();
  const costs = book.addWorksheet('My costs', { pageSetup: { orientation: 'portrait' } });
  costs.addRows([
    ['Item', 'Sum'],
    ['Rent', 5],
  ]);
  const header = {
    font: { name: 'Arial', size: 9 },
    fill: { type: 'pattern', pattern: 'solid', fgColor: { theme: 4 } },
  };
  costs.getCell('A1').style = header as ExcelJS.Style;
  await book.xlsx.writeFile(locate('a.xlsx'));
  expect(await run('read a.xlsx')).toMatch(/\(look of A1:A1\) fill [\dA-F]{6}, font Arial 9/);
  const chart = { op: 'chart', type: 'column', categories: 'A2:A2', values: ['B2:B2'], at: 'A5' };
  await run('edit a.xlsx', [
    { op: 'addSheet', name: 'New' },
    {
      op: 'set',
      sheet: 'New',
      at: 'A1',
      rows: [
        ['Item', 'Sum'],
        ['Power', 7],
      ],
    },
    { op: 'format', sheet: 'New', range: 'A1:B1', like: 'My costs!A1', bold: true },
    { ...chart, sheet: 'New' },
    { ...chart, sheet: 'My costs', categories: 'New!A2:A2' },
  ]);
  const changed = await new ExcelJS.Workbook().xlsx.readFile(locate('a.xlsx'));
  const { font, fill } = changed.getWorksheet('New')!.getCell('B1');
  expect({ font, fill }).toMatchObject({ ...header, font: { ...header.font, bold: true } });
  const describe = (name: string) => {
    const { fitToPage, fitToHeight, orientation } = changed.getWorksheet(name)!.pageSetup;
    return { fitToPage, fitToHeight, orientation };
  };
  expect(describe('New')).toMatchObject({ fitToPage: true, fitToHeight: 1 });
  expect(describe('My costs'), 'the author has set it up').toMatchObject({
    fitToPage: false,
    orientation: 'portrait',
  });
});

test('a chart names its columns as the cells show dates', async (context) => {
  const { run, show, readParts } = setUp(context);
  const rows = [
    ['Month', 'Sales'],
    ['2026-01-01', 41],
    ['2026-02-01', 46],
  ];
  const chart = { type: 'column', categories: 'A2:A3', values: ['B2:B3'], at: 'D2' };
  const columns = { A: { format: 'mmm yyyy' } };
  await run('create a.xlsx', { sheets: [{ name: 'A', rows, columns, charts: [chart] }] });
  expect((await show('a.xlsx')).match(/Feb 2026/g)).toHaveLength(2);
  const edit = (values: string) =>
    run('edit a.xlsx', [{ op: 'chart', ...chart, categories: 'A1:A3', values: [values] }]);
  await expect(edit('B1:B3')).rejects.toThrow('begins with the header');
  await expect(edit('B2:B3')).rejects.toThrow('same number of cells');
  await run('edit a.xlsx', [{ op: 'chart', ...chart, title: 'Corrected' }]);
  const charts = Object.entries(readParts('a.xlsx')).filter(([part]) => /charts\/chart/.test(part));
  expect(charts).toEqual([[expect.any(String), expect.stringContaining('Corrected')]]);
});

test('numbers that a model has put into quotes are understood, or reported', async (context) => {
  const { run } = setUp(context);
  const rows = '"rows": [["Item", "Price"], ["Taxi", "34.20"], ["Lunch, ]", "75.46"],]';
  const plan = `{"sheets": [{"name": "A", ${rows}, "total": ["Total", "=SUM(B2:B3)"], "columns": {"A": {"width": "30"}}}`;
  const problem = 'leaves out "75.46", which is text and not a number';
  expect(await run('create a.xlsx', plan)).toBe(`Saved a.xlsx\nA!B4 ${problem}.`);
  expect(await run('calculate a.xlsx', '=SUM(B2:B3)')).toBe(`=SUM(B2:B3) → 0 (${problem})`);
  expect(await run('read a.xlsx')).toContain('"Lunch, ]"');
});

test('amounts with one currency are numbers, and those with several stay text', async (context) => {
  const { run, locate } = setUp(context);
  const header = ['Fee', 'Price', 'Both'];
  const rows = [header, ['£90', '1.250,50 €', '£90'], ['£1,200.50', '-80 €', '80 €']];
  await run('create a.xlsx', { sheets: [{ name: 'A', rows, total: ['=SUM(A2:A3)'] }] });
  expect(await run('calculate a.xlsx', '=SUM(A2:A3)\n=SUM(B:B)\n=COUNT(C:C)')).toBe(
    '=SUM(A2:A3) → 1290.5\n=SUM(B:B) → 1170.5\n=COUNT(C:C) → 0',
  );
  const sheet = (await new ExcelJS.Workbook().xlsx.readFile(locate('a.xlsx'))).getWorksheet('A')!;
  expect(sheet.getCell('A4').numFmt).toBe('"£"#,##0.00');
});

test('long texts fit on a page, and a note below the table changes no column', async (context) => {
  const { run, locate } = setUp(context);
  const long = 'A session about batteries for small grids';
  const note =
    'Morning is from 8 to 12, afternoon from 15 to 18, and the practice is closed at weekends';
  const rows = [Array(8).fill('Talk'), Array(8).fill(long), ['Ann'], [note]];
  await run('create a.xlsx', { sheets: [{ name: 'S', rows, columns: { A: { width: 8 } } }] });
  const sheet = (await new ExcelJS.Workbook().xlsx.readFile(locate('a.xlsx'))).getWorksheet('S')!;
  expect(sheet.getColumn('H').width).toBeLessThan(long.length);
  expect(sheet.getCell('H2').alignment.wrapText).toBe(true);
  expect(sheet.getCell('A4').value).toBe(note);
  expect(sheet.getCell('A4').alignment.wrapText).toBeFalsy();
});

test('a total of several currencies is reported, and one for each is not', async (context) => {
  const { run } = setUp(context);
  const rows = [
    ['Paid to', 'Sum', 'In'],
    ['Taxi', 34.2, 'GBP'],
    ['Hotel', 291.88, 'EUR'],
    ['Lunch', 75.46, 'GBP'],
  ];
  const add = (total: string) =>
    run('create a.xlsx --overwrite', { sheets: [{ name: 'A', rows, total: ['Total', total] }] });
  expect(await add('=SUM(B2:B4)')).toContain('A!B5 adds up GBP and EUR: give each currency');
  expect(await add('=SUMIFS(B2:B4,C2:C4,"GBP")')).toBe('Saved a.xlsx');
});

test('characters that Excel refuses in the name of a sheet are replaced, also where formulas name it', async (context) => {
  const { run, readParts } = setUp(context);
  const sheets = [
    { name: 'Plan/Ist', rows: [['Sum'], [4]] },
    { name: 'B', rows: [['Double'], ["='Plan/Ist'!A2*2"]] },
  ];
  const said = 'The sheet "Plan/Ist" is called "Plan-Ist", because Excel allows no';
  expect(await run('create a.xlsx', { sheets })).toContain(said);
  expect(readParts('a.xlsx')['xl/worksheets/sheet2.xml']).toMatch(/Plan-Ist'!A2\*2<\/f><v>8</);
  const add = { op: 'addSheet', name: 'Q1?' };
  const set = { op: 'set', sheet: 'Q1?', at: 'A1', rows: [[1]] };
  expect(await run('edit a.xlsx', [add, set])).toContain('is called "Q1-"');
});

test('a sheet gets another name, also where formulas, names, links and charts use it', async (context) => {
  const { run, readParts, changePart } = setUp(context);
  const [before, after] = ["Cost of 'fairs' & ads", 'Cost of fairs, ads & travel 2026'];
  const quoted = `'${before.replaceAll("'", "''")}'`;
  const rows = [['Item'], [4], ['=A2*2']];
  const formulas = [['Sum'], [`=${quoted}!A3+1`], [`=SUM(${quoted}!A:A)`]];
  const area = `${quoted}!A2:A3`;
  const chart = { type: 'column', categories: area, values: [area], at: 'D1' };
  const sheets = [
    { name: before, rows },
    { name: 'Sum', rows: formulas, charts: [chart] },
  ];
  await run('create a.xlsx', { sheets });
  const titles = `${quoted.replace('&', '&amp;')}!$1:$1</definedName>`;
  expect(readParts('a.xlsx')['xl/workbook.xml']).toContain(titles);
  changePart('a.xlsx', 'xl/worksheets/sheet2.xml', (xml) =>
    xml.replace(
      /(?=<pageMargins|<pageSetup|<drawing)/,
      `<hyperlinks><hyperlink ref="A1" location="${quoted.replace('&', '&amp;')}!A1"/></hyperlinks>`,
    ),
  );
  const rename = { op: 'renameSheet', sheet: before, name: after };
  expect(await run('edit a.xlsx', [rename])).toContain('is called "Cost of fairs, ads…2026"');
  const shown = await run('read a.xlsx --formulas');
  expect(shown).toContain("='Cost of fairs, ads…2026'!A3+1");
  expect(shown).toContain("=SUM('Cost of fairs, ads…2026'!A:A)");
  expect(await run('read a.xlsx --sheet Sum')).toMatch(/2,9\n3,12/);
  expect(Object.values(readParts('a.xlsx')).join()).not.toContain("fairs'");
  await expect(run('edit a.xlsx', [{ ...rename, sheet: 'Sum' }])).rejects.toThrow('exists already');
});

test('a long name of a sheet is shortened, also where formulas, edits and charts use it', async (context) => {
  const { run, show, readParts } = setUp(context);
  const [north, south] = ['North', 'South'].map(
    (region) => `Ann's sales by quarter, product and region ${region}`,
  ) as [string, string];
  const plain = 'Umsatz_nach_Region_und_Quartal_2026';
  const reference = `'${north.replace("'", "''")}'!A2`;
  const sheets = [
    { name: north, rows: [['Sum'], [4]] },
    {
      name: south,
      rows: [
        ['Double', 'Text'],
        [`=${reference}*2`, `="${plain}!A2"`],
      ],
    },
    { name: plain, rows: [['Next'], [`=${plain}!B9+${reference}+1`]] },
  ];
  expect(await run('create a.xlsx', { sheets })).toContain(
    `The sheet "${north}" is called "Ann's sales by quarter…North"`,
  );
  const chart = { type: 'column', categories: 'A2:A2', values: [`${north}!A2:A2`], at: 'D1' };
  await run('edit a.xlsx', [
    { op: 'set', sheet: south, at: 'A3', rows: [[`=${reference}+5`]] },
    { op: 'chart', sheet: south, ...chart },
  ]);
  expect(await run('read a.xlsx')).toMatch(
    new RegExp(`\\n2,8,${plain}!A2\\n3,9[^]*\\n1,Next\\n2,5\\n`),
  );
  const workbook = Buffer.from(readParts('a.xlsx')['xl/workbook.xml']!, 'latin1').toString();
  const names = Array.from(workbook.matchAll(/<sheet [^>]*name="([^"]+)"/g), ([, name]) =>
    name!.replace(/&\w+;/, "'"),
  );
  expect(names.map(({ length }) => length <= 31)).toEqual([true, true, true]);
  expect(await show('a.xlsx')).toMatch(/Double.*8.*9/);
});

test('a column is aligned as what its formulas give', async (context) => {
  const { run, locate } = setUp(context);
  const rows = [
    ['Item', 'State', 'Rest', 'Chosen'],
    ['Rent', '=IF(1>0,"paid","open")', '=IF(1>0,"",5)', '=A2'],
    ['Tea', '=IF(1>2,"paid","open")', '=2+3', '=A3'],
  ];
  const formats = [{ range: 'D1:D3', align: 'center' }];
  await run('create a.xlsx', { sheets: [{ name: 'A', rows, formats }] });
  const sheet = (await new ExcelJS.Workbook().xlsx.readFile(locate('a.xlsx'))).getWorksheet('A')!;
  const alignments = ['A3', 'B1', 'B3', 'C1', 'C3', 'D3'].map(
    (address) => sheet.getCell(address).alignment.horizontal,
  );
  expect(alignments).toEqual(['left', 'left', 'left', 'right', 'right', 'center']);
});
