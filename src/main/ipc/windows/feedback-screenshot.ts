import * as z from 'zod';
import { desktopApiIpc, type DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import type { Page } from '#platform/shell/api.ts';

type Fields = Record<string, unknown>;

/** What the feedback's owner adds to a screenshot: the facts for its watermark, and the capture itself. */
interface FeedbackScreenshots {
  readDiagnostics: () => Promise<Fields & { dataMode?: string }>;
  captureFeedbackScreenshot: (page: Page, fields: Fields) => Promise<string>;
}

const loadScreenshots = () => import('#main/lib/diagnostics/feedback/screenshots.ts');

const currentScreenshots: FeedbackScreenshots = {
  readDiagnostics: async () => ({
    ...(await loadScreenshots()).getFeedbackScreenshotDiagnostics(),
  }),
  captureFeedbackScreenshot: async (page, fields) =>
    (await loadScreenshots()).captureFeedbackScreenshot(page, fields),
};

/** Serves screenshots of the calling window, which show the ids by which support finds a task. */
export function registerFeedbackScreenshotHandler({
  ipc = desktopApiIpc as Pick<DesktopApiIpc, 'handle'>,
  screenshots = currentScreenshots,
} = {}): void {
  const optionsSchema = z.record(z.string(), z.unknown()).optional();
  ipc.handle(
    'window:capture-screenshot',
    z.tuple([optionsSchema]),
    async (from, options) => {
      if (from.window.isClosed) return null;
      try {
        const { dataMode, ...diagnostics } = await screenshots.readDiagnostics();
        const fields = { ...options, ...diagnostics, ...(options && { dataMode }) };
        return await screenshots.captureFeedbackScreenshot(from.page, fields);
      } catch {
        return null;
      }
    },
    'FEEDBACK_WINDOW_FORBIDDEN',
  );
}
