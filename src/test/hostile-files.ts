import { gzipSync } from 'node:zlib';
import { strToU8, zipSync } from 'fflate';

interface HostileFile {
  name: string;
  content: () => Uint8Array;
}

const megabyte = 1024 * 1024;

/** A PDF of 3 kB whose page draws a form ten times, which draws another one ten times, and so on. */
function createNestedPdf(depth: number): Uint8Array {
  const resources = (next: number): string => `<</Font<</F 3 0 R>>/XObject<</X ${next} 0 R>>>>`;
  const stream = (entries: string, content: string): string =>
    `<<${entries}/Length ${content.length}>>stream\n${content}\nendstream`;
  const form = (index: number): string =>
    stream(
      `/Type/XObject/Subtype/Form/BBox[0 0 600 800]/Resources${resources(7 + index)}`,
      index === depth - 1 ? 'BT /F 9 Tf 10 10 Td (Invoice) Tj ET' : '/X Do '.repeat(10),
    );
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[4 0 R]/Count 1>>',
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents 5 0 R/Resources${resources(6)}>>`,
    stream('', '/X Do '.repeat(10)),
    ...Array.from({ length: depth }, (_, index) => form(index)),
  ].map((object, index) => `${index + 1} 0 obj\n${object}\nendobj\n`);
  return strToU8(`%PDF-1.4\n${objects.join('')}trailer\n<</Root 1 0 R>>\n%%EOF`);
}

/** Its table of objects names itself as the previous one. */
function createEndlessTable(): Uint8Array {
  const start = '%PDF-1.4\n1 0 obj\n<</Type/Catalog/Pages 1 0 R>>\nendobj\n';
  const table = 'xref\n0 1\n0000000000 65535 f \n';
  return strToU8(
    `${start}${table}trailer\n<</Size 2/Root 1 0 R/Prev ${start.length}>>\nstartxref\n${start.length}\n%%EOF`,
  );
}

/** Changes the size that the archive states for its only file. */
function declareSize(archive: Uint8Array, size: number): Uint8Array {
  const changed = Buffer.from(archive);
  changed.writeUInt32LE(size, changed.indexOf('PK\x01\x02') + 24);
  return changed;
}

const wordNamespace = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';

function createDocument(body: string, prolog = ''): Uint8Array {
  const xml = `${prolog}<w:document xmlns:w="${wordNamespace}"><w:body>${body}</w:body></w:document>`;
  return zipSync({ 'word/document.xml': strToU8(xml) }, { level: 1 });
}

/** Each entity consists of ten times the one before. */
function createEntityBomb(): Uint8Array {
  const entities = Array.from(
    { length: 10 },
    (_, index) => `<!ENTITY e${index + 1} "${`&e${index};`.repeat(10)}">`,
  );
  return createDocument(
    '<w:p><w:r><w:t>&e10;</w:t></w:r></w:p>',
    `<!DOCTYPE w:document [<!ENTITY e0 "Invoice">${entities.join('')}]>`,
  );
}

/** A compressed tar archive with one empty entry. */
function createTar(name: string, type: string, link = ''): Uint8Array {
  const header = Buffer.alloc(512);
  const write = (text: string, offset: number): unknown => header.write(text, offset, 'latin1');
  write(name, 0);
  write('0000644\0', 100);
  write(`${'0'.repeat(11)}\0`, 124);
  write('        ', 148);
  write(type, 156);
  write(link, 157);
  write('ustar\x0000', 257);
  const sum = header.reduce((total, byte) => total + byte, 0);
  write(`${sum.toString(8).padStart(6, '0')}\0 `, 148);
  return gzipSync(Buffer.concat([header, Buffer.alloc(1024)]));
}

const honestDocument = createDocument('<w:p><w:r><w:t>Invoice</w:t></w:r></w:p>'.repeat(2000));

/** Documents that keep a careless program busy for ever, fill its memory or crash it. None has text that can be read. */
export const hostileDocuments: readonly HostileFile[] = [
  { name: 'forms-that-draw-each-other.pdf', content: () => createNestedPdf(12) },
  { name: 'endless-table.pdf', content: createEndlessTable },
  { name: 'cut-off.pdf', content: () => createNestedPdf(1).subarray(0, 200) },
  { name: 'no-pdf.pdf', content: () => strToU8('%PDF-1.7 tenant') },
  { name: 'bomb.docx', content: () => declareSize(honestDocument, 1000 * megabyte) },
  { name: 'endless-nesting.docx', content: () => createDocument('<w:p>'.repeat(1_000_000)) },
  { name: 'entities.docx', content: createEntityBomb },
  { name: 'cut-off.docx', content: () => honestDocument.subarray(0, honestDocument.length / 2) },
  { name: 'a-picture.xlsx', content: () => strToU8('\x89PNG\r\n\x1a\n\0\0\0\rIHDR') },
  { name: 'no-slides.pptx', content: () => zipSync({ 'ppt/slides/slide1.xml': strToU8('<a') }) },
];

/** Zip archives that must not be unpacked. */
export const hostileArchives: readonly HostileFile[] = [
  {
    name: 'bomb.zip',
    content: () => zipSync({ zeros: new Uint8Array(20 * megabyte) }, { level: 1 }),
  },
  {
    name: 'lying-size.zip',
    content: () => declareSize(zipSync({ zeros: new Uint8Array(megabyte) }), 10),
  },
  { name: 'way-out.zip', content: () => zipSync({ '../../outside.txt': strToU8('a') }) },
  { name: 'windows-way-out.zip', content: () => zipSync({ '..\\..\\outside.txt': strToU8('a') }) },
  { name: 'absolute.zip', content: () => zipSync({ '/tmp/outside.txt': strToU8('a') }) },
  {
    name: 'link.zip',
    content: () => zipSync({ link: [strToU8('/etc'), { os: 3, attrs: 0o120777 * 2 ** 16 }] }),
  },
  { name: 'cut-off.zip', content: () => honestDocument.subarray(0, honestDocument.length / 2) },
  { name: 'no-archive.zip', content: () => strToU8('Invoice') },
];

/** Tar archives that must not be unpacked. */
export const hostileTarArchives: readonly HostileFile[] = [
  { name: 'link.tgz', content: () => createTar('link', '2', '/etc') },
  { name: 'hard-link.tgz', content: () => createTar('link', '1', '/etc/passwd') },
  { name: 'device.tgz', content: () => createTar('device', '3') },
  { name: 'way-out.tgz', content: () => createTar('../../outside.txt', '0') },
  { name: 'no-archive.tgz', content: () => strToU8('Invoice'.repeat(1000)) },
];

/** A web page that a recursive converter never finishes. */
export const hostilePage = (): Uint8Array => strToU8('<b>'.repeat(3_300_000));
