import type { Element } from '@xmldom/xmldom';
import { formatTable, parseNumberList, printNumbered } from '../common/paging.ts';
import { describeChart } from '../ooxml/charts.ts';
import { attribute, child, children, descendants, is } from '../ooxml/xml.ts';
import { findNotes, listShapes, Presentation, type Slide } from './presentation.ts';
import { getRole, readParagraph } from './shape-text.ts';

/** Returns the numbered shapes and the notes of each slide. */
export async function readPresentation(file: string, list?: string): Promise<string> {
  const presentation = new Presentation(file);
  const slides = presentation.listSlides();
  const nameAll = (layouts: string[]) =>
    [...new Set(layouts.map((part) => `"${presentation.getLayoutName(part)}"`))].join(', ');
  const body = await printNumbered(
    parseNumberList(list, slides.length, { isForReading: true }),
    'slides',
    (number) => {
      const slide = slides[number - 1]!;
      const { archive, part } = slide;
      const hidden = attribute(archive.xml(part), 'show') === '0' ? ', hidden' : '';
      const shapes = listShapes(slide).flatMap((shape, index) => {
        const text = describeShape(slide, shape);
        return text ? `[${index + 1}] ${text}` : [];
      });
      const notes = readText(findNotes(slide)?.shape).trim();
      const heading = `\n## Slide ${number} (${nameAll(archive.related(part, 'slideLayout'))}${hidden})`;
      return [heading, ...shapes, ...(notes ? [`Notes: ${notes}`] : [])].join('\n');
    },
  );
  return `${slides.length} slides. Layouts: ${nameAll(presentation.listLayouts())}\n${body}`;
}

function describeShape({ archive, part }: Slide, shape: Element): string {
  if (is(shape, 'p:pic'))
    return `(picture: ${attribute(descendants(shape, 'p:cNvPr')[0], 'descr') ?? ''})`;
  if (is(shape, 'p:sp')) {
    const role = getRole(shape);
    if (role === 'sldNum') return '';
    return role ? `(${role}) ${readText(shape)}` : readText(shape);
  }
  const chart = archive.targetOf(part, descendants(shape, 'c:chart')[0]);
  if (chart) return describeChart(archive.xml(chart));
  const rows = descendants(shape, 'a:tr').map((row) => children(row, 'a:tc').map(readText));
  return rows.length > 0 ? `(table)\n${formatTable(rows)}` : '(diagram or embedded object)';
}

function readText(shape: Element | undefined): string {
  const lines = descendants(shape, 'a:p').map((paragraph) => {
    const text = readParagraph(paragraph);
    const properties = child(paragraph, 'a:pPr');
    const hasBullet =
      child(properties, 'a:buChar') ??
      (getRole(shape!) === 'body' && !child(properties, 'a:buNone'));
    const isOnSlide = is(paragraph.ownerDocument!.documentElement!, 'p:sld');
    const marker = child(properties, 'a:buAutoNum') ? '1. ' : hasBullet && isOnSlide ? '- ' : '';
    return text && '   '.repeat(Number(attribute(properties, 'lvl') ?? 0)) + marker + text;
  });
  return lines.filter(Boolean).join('\n');
}
