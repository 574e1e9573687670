import { DocxScrollViewer } from '@silurus/ooxml/docx';
import { findScroller, officeOptions, pagedOptions, takeArchive, toSearchText } from './office.ts';
import { scrollPosition, type RenderedDocument, type RenderRequest } from './renderer.ts';
import { enableDragSelection, readSelectedText } from './text-layer.ts';

export async function renderDocx(request: RenderRequest): Promise<RenderedDocument> {
  const { container, report } = request;
  const viewer = new DocxScrollViewer(container, {
    ...officeOptions(request),
    ...pagedOptions,
    // Shows the first pages while the rest is still being laid out.
    progressiveLayout: true,
    onVisiblePageChange: (index, total) => report({ type: 'pages', current: index + 1, total }),
  });
  await viewer.load(takeArchive(request));
  enableDragSelection(container);
  const position = scrollPosition(() => findScroller(container));
  return {
    initialZoom: 'fit',
    getScale: () => viewer.getScale(),
    setZoom: (zoom) => (zoom === 'fit' ? viewer.fitWidth() : viewer.setScale(zoom)),
    goTo: (page) => viewer.scrollToPage(page - 1),
    async reveal(target) {
      if (target.kind !== 'text') return;
      await viewer.waitUntilLayoutComplete();
      const matches = await viewer.findText(toSearchText(target.quote));
      if (target.page) viewer.scrollToPage(target.page - 1);
      if (matches.length === 1) await viewer.findNext();
    },
    readSelection: (range) => readSelectedText(container, range),
    locate() {
      const context = viewer.getSelectionContext();
      const index = context?.kind === 'text' ? context.pageIndexes[0] : undefined;
      return { page: (index ?? viewer.topVisiblePage) + 1 };
    },
    savePosition: position.savePosition,
    async restorePosition(saved) {
      if (saved.y > 0) await viewer.waitUntilLayoutComplete();
      position.restorePosition(saved);
    },
    destroy: () => viewer.destroy(),
  };
}
