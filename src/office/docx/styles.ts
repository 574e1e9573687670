import { BorderStyle, type IStylesOptions } from 'docx';
import { colors, fonts } from '../common/theme.ts';

export const paragraphSpacing = 140;

/** Returns the styles of a new document. Font sizes are in half points and distances in twips. */
export function createStyles(accent: string, isChinese: boolean): IStylesOptions {
  const heading = (outlineLevel: number, size: number, before: number) => ({
    run: { size, bold: true, color: accent },
    paragraph: { outlineLevel, keepNext: true, spacing: { before, after: 100 } },
  });
  const line = (size: number, space: number) => ({
    style: BorderStyle.SINGLE,
    color: accent,
    size,
    space,
  });
  const style = (id: string, name: string) => ({ id, name, basedOn: 'Normal', quickFormat: true });
  return {
    default: {
      document: {
        run: {
          font: { ascii: fonts.latin, hAnsi: fonts.latin, eastAsia: fonts.eastAsian },
          size: isChinese ? 21 : 22,
          language: { eastAsia: 'zh-CN' },
        },
        paragraph: { spacing: { after: paragraphSpacing, line: 271, lineRule: 'auto' } },
      },
      title: {
        run: { size: 48, bold: true, color: accent },
        paragraph: { spacing: { after: 280 }, border: { bottom: line(8, 6) } },
      },
      heading1: heading(0, 30, 360),
      heading2: heading(1, 25, 260),
      heading3: heading(2, 22, 200),
      heading4: heading(3, 22, 160),
      listParagraph: { paragraph: { spacing: { after: 70 } } },
    },
    paragraphStyles: [
      { id: 'Normal', name: 'Normal', quickFormat: true },
      {
        ...style('Quote', 'Quote'),
        run: { color: colors.muted },
        paragraph: { indent: { left: 300 }, border: { left: line(18, 10) } },
      },
      {
        ...style('Caption', 'caption'),
        run: { size: 18, color: colors.muted },
        paragraph: { alignment: 'center', spacing: { after: 220 } },
      },
      {
        ...style('Code', 'Code'),
        run: { size: 19, font: fonts.code },
        paragraph: { shading: { type: 'clear', fill: colors.shade } },
      },
      {
        ...style('TableText', 'Table Text'),
        run: { size: 20 },
        paragraph: { spacing: { after: 0, line: 240, lineRule: 'auto' } },
      },
      { ...style('Margin', 'Margin Text'), run: { size: 18, color: colors.muted } },
    ],
  };
}
