import { readFileSync } from 'node:fs';
import { PDFDocument } from '@cantoo/pdf-lib';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { useOfficeSkills } from '../test/workspace.ts';

const setUp = useOfficeSkills();

test('a long table continues under its header, and Chinese text is readable', async (context) => {
  const { run, convert, locate } = setUp(context);
  const rows = Array.from({ length: 45 }, (_, index) => `| Row ${index} | ${index} |\n`).join('');
  await run(
    'create a.pdf',
    `# Report 季度报告\n\n![A dot](dot.png)\n\n| Name | Sum |\n|---|---|\n${rows}`,
  );
  expect(await run('read a.pdf')).toMatch(
    /^2 pages[^]*Report 季度报告[^]*## Page 2.*\nName +Sum\n[^]*Row 44 +44/,
  );
  for (const picture of [
    await run('render a.pdf --pages 1 --to pages'),
    locate(await convert('a.pdf', 'png')),
  ]) {
    expect((await sharp(picture).stats()).channels[0]?.min).toBeLessThan(100);
  }
});

test.for([
  ['a short table', 1, 'Row 6'],
  ['a table that needs more than a page', 300, 'Row 1'],
] as const)('%s stays with its heading', async ([, length, last], context) => {
  const { run } = setUp(context);
  const text = 'long '.repeat(length);
  const rows = Array.from({ length: 6 }, (_, index) => `| ${text} Row ${index + 1} | 5 |`);
  const before = 'Before\n\n'.repeat(25);
  await run('create a.pdf', `${before}## Prices\n\n| Item | Sum |\n|---|---|\n${rows.join('\n')}`);
  const pages = (await run('read a.pdf')).split('## Page');
  expect(pages.find((page) => page.includes('Prices'))).toContain(last);
});

test('the cells of a table stand below each other, also beside empty ones', async (context) => {
  const { run } = setUp(context);
  const rows = ['| Bank charges | 12 | |', '| Sales of the whole month | | 24 |'];
  await run('create a.pdf', `| Text | Out | In |\n|---|--:|--:|\n${rows.join('\n')}`);
  const [head = '', charges = '', sales = ''] = (await run('read a.pdf')).split('\n').slice(3);
  const ends = { out: head.indexOf('Out') + 3, in: head.length };
  for (const [cell, end, others] of [
    [charges.length, ends.out, ends.in],
    [sales.length, ends.in, ends.out],
  ] as const) {
    expect(Math.abs(cell - end)).toBeLessThan(Math.abs(cell - others));
  }
});

test('pages are merged in the given order', async (context) => {
  const { run } = setUp(context);
  await run('create a.pdf', 'One (1) Ä\n\n---\n\nTwo\n\n---\n\nThree');
  await run('create b.pdf', 'Four');
  await run('merge c.pdf a.pdf:3,1 b.pdf');
  expect(await run('read c.pdf')).toMatch(/^3 pages[^]*Three[^]*One \(1\) Ä[^]*Four$/);
  await expect(run('read c.pdf --pages 4')).rejects.toThrow('not within 1-3');
});

test('a form is filled in and stamped, and keeps its other fields', async (context) => {
  const { run, write } = setUp(context);
  const pdf = await PDFDocument.create();
  const [page, form] = [pdf.addPage([400, 600]), pdf.getForm()];
  for (const name of ['Name', 'City']) form.createTextField(name).addToPage(page);
  form.getTextField('City').setText('Bonn');
  form.createCheckBox('Agreed').addToPage(page);
  write('a.pdf', await pdf.save());
  await run('edit a.pdf', [
    { op: 'fill', fields: { Name: '李伟', Agreed: true } },
    { op: 'rotate', degrees: 90 },
    { op: 'watermark', text: 'DRAFT' },
  ]);
  expect(await run('read a.pdf')).toContain(
    '(600 × 400 pt)\nDRAFT\n(field "Name") "李伟"\n(field "City") "Bonn"\n(field "Agreed": true | false) true',
  );
});

test('text in a field of several lines has a usual size', async (context) => {
  const { run, write, locate } = setUp(context);
  const pdf = await PDFDocument.create();
  const field = pdf.getForm().createTextField('Remarks');
  field.enableMultiline();
  field.addToPage(pdf.addPage([400, 600]), { width: 300, height: 200 });
  field.acroField.setDefaultAppearance('/Helv 0 Tf 0 g');
  write('a.pdf', await pdf.save({ updateFieldAppearances: false }));
  await run('edit a.pdf', [{ op: 'fill', fields: { Remarks: 'Fine' } }]);
  const filled = await PDFDocument.load(readFileSync(locate('a.pdf')));
  const appearance = filled.getForm().getTextField('Remarks').acroField.getDefaultAppearance();
  expect(appearance).toContain(' 12 Tf');
});

test('a form that opens without a password is joined and filled in, although it is encrypted', async (context) => {
  const { run, write } = setUp(context);
  const save = async (file: string, userPassword: string) => {
    const form = await PDFDocument.create();
    form.addPage().drawText('Application');
    form.getForm().createTextField('Name').addToPage(form.getPage(0), { x: 50, y: 50 });
    form.encrypt({ ownerPassword: 'bank', userPassword, permissions: { fillingForms: true } });
    write(file, await form.save());
  };
  await save('form.pdf', '');
  await run('merge all.pdf form.pdf form.pdf');
  expect(await run('read all.pdf')).toMatch(/Application[^]*Application/);
  await run('edit form.pdf --to filled.pdf', [{ op: 'fill', fields: { Name: 'Li Wei' } }]);
  expect(await run('read filled.pdf')).toMatch(/Application[^]*"Li Wei"/);
  await save('secret.pdf', 'bank');
  await expect(run('merge more.pdf secret.pdf')).rejects.toThrow('without a password');
});
