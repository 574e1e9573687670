import { getFileService } from '#main/lib/files/access/file-service.ts';
import { readTaskWorkspaceBrowserContext } from '#main/lib/files/browser/browser-context.ts';
import { resolveTarget } from '#main/lib/files/browser/resolve-target.ts';
import { getWorkspaceBrowser } from '#main/lib/files/browser/workspace-browser.ts';
import { toFrameAddress } from '#main/lib/files/viewing/enclosing-page.ts';
import { getHtmlPreviews } from '#main/lib/files/viewing/html-previews.ts';
import { readViewedText } from '#main/lib/files/viewing/read-text.ts';
import { watchFile } from '#main/lib/files/viewing/watch-file.ts';
import { conversationFileSchema } from '#shared/files/file-records.ts';
import {
  browseRequestSchema,
  directoryRequestSchema,
  taskPlaceSchema,
} from '#shared/files/workspace-browser.ts';
import { identityProcedure } from './trpc.ts';

/** The procedures of the `files` router that the file tree and the viewers call. */
export const fileViewingProcedures = {
  taskBrowserContext: identityProcedure
    .input(taskPlaceSchema)
    .query(({ input }) => readTaskWorkspaceBrowserContext(input.chatId, input.subChatId)),

  listDirectory: identityProcedure
    .input(directoryRequestSchema)
    .query(({ input, signal }) => getWorkspaceBrowser().list(input, signal)),

  resolveBrowseTarget: identityProcedure
    .input(browseRequestSchema)
    .query(({ input }) =>
      resolveTarget(input, readTaskWorkspaceBrowserContext(input.chatId, input.subChatId)),
    ),

  watch: identityProcedure
    .input(conversationFileSchema)
    .subscription(({ input, signal }) =>
      watchFile({ authorize: () => getFileService().authorize(input), signal }),
    ),

  readText: identityProcedure
    .input(conversationFileSchema)
    .query(async ({ input }) => readViewedText(await getFileService().authorize(input))),

  /**
   * Yields the address of an HTML file's preview, and a new one whenever a file that the page has loaded changes. The
   * latest address answers until the subscription ends.
   */
  previewHtml: identityProcedure.input(conversationFileSchema).subscription(async function* ({
    input,
    signal,
  }): AsyncGenerator<{ address: string }> {
    do {
      const { address, whenOutdated, close } = await getHtmlPreviews().open(input);
      try {
        yield { address: toFrameAddress(address) };
        await whenOutdated(signal);
      } finally {
        close();
      }
    } while (!signal?.aborted);
  }),
};
