import { AnnotationMode, getDocument, GlobalWorkerOptions } from 'pdfjs-dist/legacy/build/pdf.mjs';
// oxlint-disable-next-line import/default -- the bundler provides the URL as the default export
import workerAddress from 'pdfjs-dist/legacy/build/pdf.worker.min.mjs?url';
import 'pdfjs-dist/legacy/web/pdf_viewer.css';
import { scrollPosition, type RenderedDocument, type RenderRequest } from './renderer.ts';

export async function renderPdf(request: RenderRequest): Promise<RenderedDocument> {
  const { bytes, report, onError } = request;
  // The viewer reads the library from a global, so it must load second.
  const { EventBus, PDFLinkService, PDFViewer } =
    await import('pdfjs-dist/legacy/web/pdf_viewer.mjs');
  GlobalWorkerOptions.workerSrc = workerAddress;
  const resources = `${location.origin}/pdfjs`;
  const pdf = await getDocument({
    data: bytes,
    cMapUrl: `${resources}/cmaps/`,
    standardFontDataUrl: `${resources}/standard_fonts/`,
    wasmUrl: `${resources}/wasm/`,
    iccUrl: `${resources}/iccs/`,
    isEvalSupported: false,
    maxImageSize: 120_000_000,
  }).promise;
  if (await pdf.hasJSActions()) report({ type: 'notice', notice: 'scripts' });

  const container = createScroller(request);
  const eventBus = new EventBus();
  const linkService = new PDFLinkService({ eventBus });
  // Form fields are drawn but cannot be filled in, because nothing would save them.
  const viewer = new PDFViewer({
    container,
    eventBus,
    linkService,
    annotationMode: AnnotationMode.ENABLE,
  });
  const reportPages = (): void =>
    report({ type: 'pages', current: viewer.currentPageNumber, total: pdf.numPages });
  eventBus.on('pagechanging', reportPages);
  eventBus.on('pagerendered', ({ error }: { error?: unknown }) => error && onError(error));
  const isLaidOut = new Promise((resolve) => eventBus.on('pagesinit', resolve));
  linkService.setViewer(viewer);
  linkService.setDocument(pdf);
  viewer.setDocument(pdf);
  await Promise.race([isLaidOut, viewer.pagesPromise]);
  reportPages();

  const goTo = (pageNumber: number): void => viewer.scrollPageIntoView({ pageNumber });
  return {
    initialZoom: 'fit',
    getScale: () => viewer.currentScale,
    setZoom: (zoom) => (viewer.currentScaleValue = zoom === 'fit' ? 'page-width' : String(zoom)),
    goTo,
    reveal: (target) => {
      if (target.kind === 'text' && target.page) goTo(target.page);
    },
    locate(node) {
      const element = node instanceof Element ? node : node.parentElement;
      const page = element?.closest<HTMLElement>('.page')?.dataset.pageNumber;
      return { page: Number(page ?? viewer.currentPageNumber) };
    },
    ...scrollPosition(() => container),
    destroy: () => void pdf.destroy(),
  };
}

function createScroller({ container, report }: RenderRequest): HTMLDivElement {
  const scroller = container.appendChild(document.createElement('div'));
  scroller.className = 'pdf';
  scroller.tabIndex = 0;
  scroller.appendChild(document.createElement('div')).className = 'pdfViewer';
  scroller.addEventListener('click', (event) => {
    const link = (event.target as Element).closest('a');
    if (!link || link.origin === location.origin) return;
    event.preventDefault();
    report({ type: 'link', url: link.href });
  });
  return scroller;
}
