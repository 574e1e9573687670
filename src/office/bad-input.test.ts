import { randomBytes } from 'node:crypto';
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { deflateSync } from 'node:zlib';
import { PDFDocument } from '@cantoo/pdf-lib';
import { zipSync } from 'fflate';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { writeOutputFile } from './common/files.ts';
import { useOfficeSkills } from './test/workspace.ts';

const setUp = useOfficeSkills();
const compoundFile = Buffer.from('d0cf11e0a1b11ae1', 'hex');

function createZipBomb(): Buffer {
  const zip = Buffer.from(zipSync({ 'a.xml': randomBytes(2 ** 20) }));
  const unpackedSizeOffset = 24;
  zip.writeUInt32LE(2 ** 29, zip.lastIndexOf('PK\u0001\u0002') + unpackedSizeOffset);
  return zip;
}

function createPdfBomb(): Buffer {
  const stream = deflateSync(Buffer.alloc(310 * 2 ** 20), { level: 1 });
  return Buffer.concat([Buffer.from('%PDF-1.4\nstream\n'), stream, Buffer.from('endstream')]);
}

async function createEncryptedPdf(): Promise<Uint8Array> {
  const pdf = await PDFDocument.create();
  pdf.addPage();
  pdf.encrypt({ userPassword: 'secret', ownerPassword: 'secret' });
  return pdf.save();
}

test.for<[string, string, () => Uint8Array | string | Promise<Uint8Array>]>([
  ['a.docx', 'is damaged', () => 'PK nonsense'],
  [
    'a.xlsx',
    'is encrypted',
    () => Buffer.concat([compoundFile, Buffer.from('EncryptedPackage', 'utf16le')]),
  ],
  ['a.pptx', 'old binary Office format', () => compoundFile],
  ['a.pptx', 'is not a standard PowerPoint', () => zipSync({ 'a.txt': new Uint8Array(1) })],
  ['a.xlsx', 'zip bomb', createZipBomb],
  ['a.pdf', 'is damaged', () => '%PDF-1.4 nonsense'],
  ['a.pdf', 'is encrypted', createEncryptedPdf],
  ['a.pdf', 'zip bomb', createPdfBomb],
])('%s: %s', async ([name, message, create], context) => {
  const { run, write } = setUp(context);
  write(name, await create());
  await expect(run(`read ${name}`)).rejects.toThrow(message);
  await expect(run(`edit ${name}`, [])).rejects.toThrow(message);
});

test('huge files, huge pictures and entities are refused', async (context) => {
  const { run, write, locate, changePart } = setUp(context);
  write('huge.xlsx', '');
  truncateSync(locate('huge.xlsx'), 2 ** 30);
  await expect(run('read huge.xlsx')).rejects.toThrow('too large (1024 MB');

  const picture = readFileSync(locate('dot.png'));
  for (const offset of [16, 20]) picture.writeUInt32BE(40_000, offset);
  write('huge.png', picture);
  await expect(run('create a.pdf', '![](huge.png)')).rejects.toThrow('40000 × 40000 pixels');

  await run('create a.docx', 'Hello');
  const entity = '<!DOCTYPE d [<!ENTITY x SYSTEM "file:///etc/passwd">]>';
  changePart('a.docx', 'word/document.xml', (xml) =>
    xml.replace('?>', `?>${entity}`).replace('Hello', '&x;'),
  );
  await expect(run('read a.docx')).rejects.toThrow('is not valid XML');
});

test.for(['~$a.docx', '.~lock.a.docx#'])(
  'a document that another program has open is left as it is: %s',
  async (mark, context) => {
    const { run, write, locate } = setUp(context);
    await run('create a.docx', 'Hello');
    write(mark, '');
    const change = [{ op: 'replace', find: 'Hello', with: 'Changed' }];
    await expect(run('edit a.docx', change)).rejects.toThrow('a.docx is open in another program');
    await run('edit a.docx --to b.docx', change);
    rmSync(locate(mark));
    expect(await run('read a.docx')).toContain('Hello');
    await run('edit a.docx', change);
  },
);

test('the answer of Windows for an open document becomes a sentence', () => {
  const folder = temporaryDirectory();
  const file = path.join(folder, 'report.docx');
  writeFileSync(file, 'old');
  const refuse = () => {
    throw Object.assign(new Error('EPERM: operation not permitted'), { code: 'EPERM' });
  };
  const save = () => writeOutputFile(file, Buffer.from('new'), refuse);
  expect(save).toThrow(/report\.docx is open in another program/);
  expect(readFileSync(file, 'utf8')).toBe('old');
  expect(readdirSync(folder)).toEqual(['report.docx']);
});

test('"read" takes no second file, which its approval would not cover', async (context) => {
  const { run } = setUp(context);
  await run('create a.docx', 'Hello');
  await expect(run('read a.docx a.docx')).rejects.toThrow('Unexpected argument');
});

test('a call that was approved for one folder uses no file outside of it', async (context) => {
  const [{ locate, run }, other] = [setUp(context), setUp(context)];
  await other.run('create secret.docx', 'Secret');
  vi.stubEnv('NUVIKWORK_ONLY_FOLDER', locate('.'));
  onTestFinished(() => void vi.unstubAllEnvs());
  // The agent could have made these links after the approval.
  symlinkSync(other.locate('.'), locate('out'));
  symlinkSync(other.locate('dot.png'), locate('link.png'));
  await run('create new/a.docx', '![](dot.png)');
  const isRefused = 'which the user has not allowed';
  await expect(run('read out/secret.docx')).rejects.toThrow(isRefused);
  await expect(run('create out/a.docx', 'Hello')).rejects.toThrow(isRefused);
  await expect(run('create b.docx', '![](link.png)')).rejects.toThrow(isRefused);
  await expect(run('edit new/a.docx --to out/b.docx', [])).rejects.toThrow(isRefused);
  // The folder can be the home folder, where hidden files hold keys.
  mkdirSync(locate('.keys'));
  writeFileSync(locate('.keys/all.csv'), 'Mail,Key\nann,4711\n');
  const keys = { sheets: [{ name: 'Keys', csv: '.keys/all.csv' }] };
  await expect(run('create keys.xlsx', keys)).rejects.toThrow(isRefused);

  vi.stubEnv('NUVIKWORK_ATTACHED_FILES', JSON.stringify([other.locate('secret.docx')]));
  expect(await run('read out/secret.docx')).toContain('Secret');
  const change = [{ op: 'replace', find: 'Secret', with: 'Public' }];
  await expect(run('edit out/secret.docx', change)).rejects.toThrow(isRefused);
  await run('edit out/secret.docx --to copy.docx', change);
  expect(await run('read copy.docx')).toContain('Public');

  vi.stubEnv('NUVIKWORK_CHANGED_FILE', other.locate('secret.docx'));
  await run('edit out/secret.docx', change);
  expect(await run('read out/secret.docx')).toContain('Public');
  await expect(run('create out/a.docx', 'Hello')).rejects.toThrow(isRefused);
});

test.for([
  ['docx', 'docm', 'word', 'Hello', { op: 'replace', find: 'Hello', with: 'Changed' }],
  [
    'xlsx',
    'xlsm',
    'xl',
    { sheets: [{ name: 'A', rows: [['Hello']] }] },
    { op: 'set', sheet: 'A', at: 'A1', rows: [['Changed']] },
  ],
] as const)('an edit of a %s with macros keeps them, and its type', async (row, context) => {
  const [plain, withMacros, folder, content, operation] = row;
  const { run, locate, changePart, readParts } = setUp(context);
  const [name, copy] = [`a.${withMacros}`, `b.${withMacros}`];
  await expect(run(`create ${name}`, content)).rejects.toThrow(`must end in ".${plain}"`);
  await run(`create a.${plain}`, content);
  renameSync(locate(`a.${plain}`), locate(name));
  changePart(name, `${folder}/vbaProject.bin`, () => 'macros');
  const type = 'http://schemas.microsoft.com/office/2006/relationships/vbaProject';
  const link = `<Relationship Id="macros" Type="${type}" Target="vbaProject.bin"/>`;
  const links = `${folder}/_rels/${folder === 'xl' ? 'workbook' : 'document'}.xml.rels`;
  changePart(name, links, (xml) => xml.replace('</Relationships>', `${link}$&`));

  await expect(run(`edit ${name} --to b.${plain}`, [operation])).rejects.toThrow('must end in');
  await run(`edit ${name} --to ${copy}`, [operation]);
  expect(await run(`read ${copy}`)).toContain('Changed');
  expect(readParts(copy)[`${folder}/vbaProject.bin`]).toBe('macros');
});
