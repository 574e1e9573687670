import type { slides_v1 as Slides } from '@googleapis/slides';

type TextContent = Slides.Schema$TextContent | undefined;

/** Returns the texts of a slide: those of its shapes and those in the cells of its tables. */
export function collectSlideTexts({ pageElements = [] }: Slides.Schema$Page): string[] {
  return pageElements
    .flatMap(ungroup)
    .flatMap(({ shape, table }) => [
      ...runsOf(shape?.text),
      ...(table?.tableRows ?? []).flatMap(({ tableCells = [] }) =>
        tableCells.flatMap(({ text }) => runsOf(text)),
      ),
    ])
    .map((text) => text.trim())
    .filter(Boolean);
}

export function listTables(slides: readonly Slides.Schema$Page[]) {
  return slides.flatMap((slide, index) =>
    (slide.pageElements ?? []).flatMap(({ objectId, table }) =>
      table
        ? {
            slideNumber: index + 1,
            objectId: objectId ?? slide.objectId,
            rows: (table.tableRows ?? []).map(({ tableCells = [] }) =>
              tableCells.map(({ text }) => runsOf(text).join('').trim()),
            ),
          }
        : [],
    ),
  );
}

/** Shapes that were grouped lie within the element of their group. */
function ungroup(element: Slides.Schema$PageElement): Slides.Schema$PageElement[] {
  return element.elementGroup?.children?.flatMap(ungroup) ?? [element];
}

function runsOf(text: TextContent): string[] {
  return (text?.textElements ?? []).map(({ textRun }) => textRun?.content ?? '');
}
