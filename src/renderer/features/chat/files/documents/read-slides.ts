import { readMarkdownText } from './markdown-text.ts';
import { readRelations } from './relations.ts';
import { readZip } from './read-zip.ts';
import { findAll, readXml } from './xml.ts';

/** What the slides of a PowerPoint presentation say, as Markdown, with a line between them. */
export async function readSlides(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  const readEntry = readZip(bytes);
  const main = 'ppt/presentation.xml';
  const fileOf = await readRelations(readEntry, main);
  const slides = findAll(await readXml(readEntry, main), 'sldId').map(async (slide) => {
    const content = await readXml(readEntry, fileOf(slide));
    return [...findAll(content, 'sp'), ...findAll(content, 'tbl')].flatMap(readShape).join('\n');
  });
  return (await Promise.all(slides)).join('\n\n---\n\n');
}

function readShape(shape: Element): string[] {
  const kind = findAll(shape, 'ph')[0]?.getAttribute('type') ?? '';
  // Numbers, dates and footers are the same on each slide.
  if (['sldNum', 'dt', 'ftr'].includes(kind)) return [];
  const isTitle = /title$/i.test(kind) && kind !== 'subTitle';
  return findAll(shape, 'p')
    .map(readMarkdownText)
    .filter((text) => text !== '')
    .map((text) => (isTitle ? `## ${text}\n` : `- ${text}`));
}
