import { Document, HeadingLevel, ImageRun, Packer, Paragraph } from 'docx';
import ExcelJS from 'exceljs';
import PptxGenJS from 'pptxgenjs';
import { PDFDocument } from '@cantoo/pdf-lib';
import sharp from 'sharp';

const filler = 'Orders from returning customers made up most of the growth in this period. '.repeat(
  6,
);

export function createPicture(width = 480): Promise<Buffer> {
  const create = { width, height: 200, channels: 3, background: '#2f6ea8' } as const;
  return sharp({ create }).png().toBuffer();
}

/** Returns a document with one chapter on each page. Its first page holds `claim`. */
export async function createReport(pages: number, claim: string): Promise<Buffer> {
  const data = await createPicture();
  const children = Array.from({ length: pages }, (_, index) => [
    new Paragraph({
      text: `Chapter ${index + 1}`,
      heading: HeadingLevel.HEADING_1,
      pageBreakBefore: index > 0,
    }),
    new Paragraph({
      text: index === 0 ? claim : 'The figures in detail.',
      spacing: { after: 200 },
    }),
    new Paragraph({
      children: [new ImageRun({ type: 'png', data, transformation: { width: 360, height: 150 } })],
    }),
    ...Array.from({ length: 5 }, () => new Paragraph({ text: filler, spacing: { before: 200 } })),
  ]).flat();
  return Packer.toBuffer(new Document({ sections: [{ children }] }));
}

/** Returns a workbook whose last formula has no stored result. */
export async function createBudget(): Promise<Buffer> {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet('Budget');
  sheet.columns = [{ width: 20 }, { width: 16, style: { numFmt: '"$"#,##0.00' } }];
  sheet.addRows([
    ['Item', 'Cost'],
    ['Rent', 1200],
    ['Travel', 340.5],
    ['Total', { formula: 'SUM(B2:B3)', result: 1540.5 }],
    ['Yearly', { formula: 'B4*12' }],
  ]);
  sheet.getRow(1).font = { bold: true };
  return Buffer.from(await workbook.xlsx.writeBuffer());
}

export async function createSlides(): Promise<Buffer> {
  const deck = new PptxGenJS();
  for (const title of ['Plan for spring', 'Next steps', 'Questions']) {
    const slide = deck.addSlide().addText(title, { x: 0.5, y: 0.3, w: 9, h: 0.8, fontSize: 32 });
    const series = [{ name: 'Sales', labels: ['March', 'April'], values: [3, 5] }];
    slide.addChart('bar', series, { x: 0.5, y: 1.3, w: 9, h: 4 });
  }
  return (await deck.write({ outputType: 'nodebuffer' })) as Buffer;
}

export async function createPdf(options: { pages: number; password?: string; script?: string }) {
  const pdf = await PDFDocument.create();
  for (let page = 1; page <= options.pages; page += 1) {
    pdf.addPage().drawText(`Terms of sheet ${page}`, { x: 60, y: 760 });
  }
  if (options.script) pdf.addJavaScript('start', options.script);
  if (options.password) pdf.encrypt({ userPassword: options.password });
  return pdf.save();
}

/** Returns a minute of silence as a WAV file. */
export function createSound(): Buffer {
  const rate = 8000;
  const samples = Buffer.alloc(rate * 60, 128);
  const numbers = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer);
  return Buffer.concat([
    Buffer.from('RIFF'),
    numbers(36 + samples.length),
    Buffer.from('WAVEfmt '),
    // One channel of uncompressed samples, with eight bits each.
    numbers(16, 0x1_0001, rate, rate, 0x8_0001),
    Buffer.from('data'),
    numbers(samples.length),
    samples,
  ]);
}
