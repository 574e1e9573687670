import { readMarkdownText } from './markdown-text.ts';
import { readRelations } from './relations.ts';
import { readZip } from './read-zip.ts';
import { findAll, readXml } from './xml.ts';

const titleMark = '## ';

/** Returns the text of a PowerPoint presentation as Markdown, with a rule between slides. */
export async function readSlides(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  const readEntry = readZip(bytes);
  const main = 'ppt/presentation.xml';
  const fileOf = await readRelations(readEntry, main);
  const slides = findAll(await readXml(readEntry, main), 'sldId').map(async (slide) => {
    const content = await readXml(readEntry, fileOf(slide));
    const lines = [...findAll(content, 'sp'), ...findAll(content, 'tbl')].flatMap(readShape);
    // If no placeholder is marked as the title, the first text serves as one.
    if (lines[0] && !lines.some((line) => line.startsWith(titleMark))) {
      lines[0] = `${lines[0].replace('- ', titleMark)}\n`;
    }
    return lines.join('\n');
  });
  return (await Promise.all(slides)).join('\n\n---\n\n');
}

function readShape(shape: Element): string[] {
  const kind = findAll(shape, 'ph')[0]?.getAttribute('type') ?? '';
  // Slide numbers, dates and footers repeat on every slide.
  if (['sldNum', 'dt', 'ftr'].includes(kind)) return [];
  const isTitle = /title$/i.test(kind) && kind !== 'subTitle';
  return findAll(shape, 'p')
    .map((paragraph) => readMarkdownText(paragraph))
    .filter((text) => text !== '')
    .map((text) => (isTitle ? `${titleMark}${text}\n` : `- ${text}`));
}
