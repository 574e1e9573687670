import * as z from 'zod';
import { desktopApiIpc, type DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import type { Page } from '#platform/shell/api.ts';

type Fields = Record<string, unknown>;

/** What the feedback's owner adds to a screenshot: the facts for its watermark, and the capture itself. */
interface FeedbackScreenshots {
  readDiagnostics: () => Promise<Fields & { dataMode?: string }>;
  captureFeedbackScreenshot: (page: Page, fields: Fields) => Promise<string>;
}

const plainScreenshots: FeedbackScreenshots = {
  readDiagnostics: async () => ({}),
  async captureFeedbackScreenshot(page) {
    return `data:image/png;base64,${Buffer.from(await page.capture()).toString('base64')}`;
  },
};

/** Serves screenshots of the calling window. Until feedback has an owner, they carry no watermark. */
export function registerFeedbackScreenshotHandler({
  ipc = desktopApiIpc as Pick<DesktopApiIpc, 'handle'>,
  screenshots = plainScreenshots,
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
