import { PptxScrollViewer } from '@silurus/ooxml/pptx';
import { findScroller, officeOptions, pagedOptions, takeArchive, toSearchText } from './office.ts';
import { scrollPosition, type RenderedDocument, type RenderRequest } from './renderer.ts';
import { enableDragSelection, readSelectedText } from './text-layer.ts';

export async function renderPptx(request: RenderRequest): Promise<RenderedDocument> {
  const { container, report } = request;
  const viewer = new PptxScrollViewer(container, {
    ...officeOptions(request),
    ...pagedOptions,
    onVisibleSlideChange: (index, total) => report({ type: 'pages', current: index + 1, total }),
  });
  await viewer.load(takeArchive(request));
  enableDragSelection(container);
  return {
    initialZoom: 'fit',
    getScale: () => viewer.getScale(),
    setZoom: (zoom) => (zoom === 'fit' ? viewer.fitWidth() : viewer.setScale(zoom)),
    goTo: (slide) => viewer.scrollToSlide(slide - 1),
    async reveal(target) {
      if (target.kind !== 'text') return;
      await viewer.findText(toSearchText(target.quote));
      if (target.slide) viewer.scrollToSlide(target.slide - 1);
    },
    readSelection: (range) => readSelectedText(container, range),
    locate() {
      const context = viewer.getSelectionContext();
      const index = context?.kind === 'text' ? context.slideIndexes[0] : undefined;
      return { slide: (index ?? viewer.topVisibleSlide) + 1 };
    },
    ...scrollPosition(() => findScroller(container)),
    destroy: () => viewer.destroy(),
  };
}
