import type { Element } from '@xmldom/xmldom';
import type PptxGenJS from 'pptxgenjs';
import { colors, fonts, getSeriesColors } from '../common/theme.ts';
import type { OfficePackage } from '../ooxml/office-package.ts';
import { append, attribute, child, children, descendants, remove } from '../ooxml/xml.ts';
import { getRole, listIndent } from './shape-text.ts';

/** A rectangle in inches. */
export interface Box {
  x: number;
  y: number;
  w: number;
  h: number;
}

export const gap = 0.4;
export const contentBox: Box = { x: 0.7, y: 1.65, w: 11.93, h: 5.1 };
export const titleBox: Box = { ...contentBox, y: 0.4, h: 1 };
export const sideTextBox: Box = { ...contentBox, w: 4.3 };
export const bodySize = 22;

export const layouts = {
  cover: 'Title Slide',
  text: 'Title and Content',
  textAndVisual: 'Text and Visual',
  free: 'Title Only',
};

/** Defines the layouts, with real placeholders, so that the slides stay easy to edit and to restyle. */
export function defineLayouts(deck: PptxGenJS, accent: string, footer = ''): void {
  const placeholder = (
    type: 'title' | 'body',
    options: Omit<PptxGenJS.PlaceholderProps, 'name' | 'type'>,
  ) => ({
    placeholder: {
      options: { name: type, type, align: 'left' as const, margin: 0, ...options },
      text: '',
    },
  });
  const small = { y: 6.95, h: 0.3, fontSize: 11, color: colors.muted, margin: 0 };
  deck.defineSlideMaster({
    title: layouts.cover,
    background: { color: accent },
    objects: [
      placeholder('title', {
        x: 1,
        y: 1.6,
        w: 11.3,
        h: 2.3,
        fontSize: 44,
        bold: true,
        color: colors.white,
        valign: 'bottom',
      }),
      placeholder('body', {
        x: 1,
        y: 4.2,
        w: 11.3,
        h: 2,
        fontSize: 22,
        color: colors.white,
        valign: 'top',
      }),
    ],
  });
  const bodies = [
    [layouts.text, contentBox],
    [layouts.textAndVisual, sideTextBox],
    [layouts.free],
  ] as const;
  for (const [title, box] of bodies) {
    deck.defineSlideMaster({
      title,
      background: { color: colors.white },
      slideNumber: { ...small, x: 11.63, w: 1, align: 'right' },
      objects: [
        { rect: { x: 0, y: 0, w: '100%', h: 0.12, fill: { color: accent } } },
        { text: { text: footer, options: { ...small, x: contentBox.x, w: 10 } } },
        placeholder('title', {
          ...titleBox,
          fontSize: 30,
          bold: true,
          color: accent,
          valign: 'middle',
        }),
        ...(box
          ? [
              placeholder('body', {
                ...box,
                fontSize: bodySize,
                color: colors.text,
                valign: box === sideTextBox ? 'middle' : 'top',
              }),
            ]
          : []),
      ],
    });
  }
}

/** Adds what the library cannot express: list levels and insets in the layouts, theme colours and a Chinese font. */
export function completeTemplate(archive: OfficePackage, accent: string): void {
  for (const master of archive.related('ppt/presentation.xml', 'slideMaster')) {
    for (const layout of archive.related(master, 'slideLayout')) {
      const isCover = attribute(child(archive.xml(layout), 'p:cSld'), 'name') === layouts.cover;
      for (const shape of descendants(archive.xml(layout), 'p:sp')) {
        const role = getRole(shape);
        if (role === 'body') defineListLevels(shape);
        if (role !== 'body' && role !== 'title') continue;
        const frame = child(shape, 'p:txBody', 'a:bodyPr');
        for (const side of ['lIns', 'tIns', 'rIns', 'bIns']) frame?.setAttribute(side, '0');
        if (role === 'title') frame?.setAttribute('anchor', isCover ? 'b' : 'ctr');
      }
    }
    const theme = archive.xml(archive.related(master, 'theme')[0]!);
    for (const font of descendants(theme, 'a:ea')) font.setAttribute('typeface', fonts.eastAsian);
    for (const [index, color] of getSeriesColors(accent).entries()) {
      child(descendants(theme, `a:accent${index + 1}`)[0], 'a:srgbClr')?.setAttribute('val', color);
    }
  }
}

function defineListLevels(shape: Element): void {
  const list = child(shape, 'p:txBody', 'a:lstStyle')!;
  const color = attribute(descendants(list, 'a:srgbClr')[0], 'val') ?? colors.text;
  remove(...children(list));
  for (const level of [1, 2, 3]) {
    append(
      list,
      `<a:lvl${level}pPr marL="${level * listIndent}" indent="${-listIndent}" algn="l">
        <a:spcBef><a:spcPts val="${level === 1 ? 1400 : 500}"/></a:spcBef><a:buChar char="${level === 2 ? '–' : '•'}"/>
        <a:defRPr sz="${(bodySize - (level - 1) * 3) * 100}"><a:solidFill><a:srgbClr val="${color}"/></a:solidFill></a:defRPr>
      </a:lvl${level}pPr>`,
    );
  }
}
