import type { Schemes } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';

/** Adds the origins that render untrusted files. Their code loads with the first request. */
export function registerViewerSchemes(schemes: Schemes): Dispose {
  const disposals = [
    schemes.register('document-viewer', async (request) =>
      (await import('./document-frame-scheme.ts')).serveDocumentFrame(request),
    ),
    schemes.register('html-preview', async (request) =>
      (await import('./html-previews.ts')).getHtmlPreviews().serve(request),
    ),
    schemes.register('widget', async (request) =>
      (await import('./widget-frame-scheme.ts')).serveWidgetFrame(request),
    ),
  ];
  return () => disposeAll(disposals);
}
