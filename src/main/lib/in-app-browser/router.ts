import * as z from 'zod';
import { getShell } from '#main/lib/desktop/shell.ts';
import { identityProcedure, router, type RpcContext } from '#main/rpc/trpc.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { CodedError } from '#shared/errors.ts';
import type { InAppBrowserEvent } from '#shared/in-app-browser/records.ts';
import { sessionRefSchema } from '#shared/in-app-browser/session-ref.ts';
import { activateTab, openAddress, openFile } from './browser-operations.ts';
import { getInAppBrowser } from './start.ts';

const sessionSchema = z.object({ session: sessionRefSchema });
const tabSchema = sessionSchema.extend({ tabId: z.string().min(1) });
const guestSchema = tabSchema.extend({ guestGeneration: z.int(), webContentsId: z.int() });
const downloadSchema = sessionSchema.extend({ downloadId: z.string().min(1) });

/** Closes the tabs of an earlier identity first, so that no call sees them. */
function browser() {
  const current = getInAppBrowser();
  current.identity.synchronizeIdentity();
  return current;
}

function windowOf({ caller }: RpcContext) {
  if (!caller) throw new CodedError('WINDOW_CLOSED');
  return caller.window;
}

export const inAppBrowserProcedures = router({
  query: identityProcedure
    .input(sessionSchema)
    .query(({ ctx, input }) =>
      browser().restore.queryInAppBrowserWhenReady(input.session, windowOf(ctx)),
    ),
  /** Opens typed or linked text in a new tab, or a blank tab. */
  open: identityProcedure
    .input(
      sessionSchema.extend({
        url: z.string().optional(),
        description: z.string().optional(),
        activate: z.boolean().optional(),
        reuse: z.boolean().optional(),
      }),
    )
    .mutation(({ ctx, input: { session, ...request } }) =>
      openAddress(browser(), { ...session, ...request }, windowOf(ctx), ctx.caller),
    ),
  /** Opens an HTML document of the conversation. */
  openFile: identityProcedure
    .input(
      z.object({
        subChatId: z.string(),
        filePath: z.string(),
        description: z.string().optional(),
        presentation: z.enum(['tab', 'inline']).optional(),
      }),
    )
    .mutation(({ ctx, input }) => openFile(browser(), input, windowOf(ctx))),
  activate: identityProcedure
    .input(tabSchema)
    .mutation(({ ctx, input: { session, tabId } }) =>
      activateTab(browser(), { ...session, tabId }, windowOf(ctx)),
    ),
  close: identityProcedure
    .input(tabSchema)
    .mutation(({ ctx, input: { session, tabId } }) =>
      browser().tabClosing.closeInAppBrowserTab({ ...session, tabId }, windowOf(ctx)),
    ),
  closeSession: identityProcedure
    .input(sessionSchema)
    .mutation(({ ctx, input }) =>
      browser().sessions.closeInAppBrowserSession(input.session, {}, windowOf(ctx)),
    ),

  /** Creates the tab's guest view, which `GuestView` then shows in the slot named like the tab. */
  mount: identityProcedure
    .input(tabSchema.extend({ guestGeneration: z.int().optional() }))
    .mutation(({ ctx, input: { session, ...request } }) =>
      browser().mounting.mount({ ...session, ...request }, windowOf(ctx)),
    ),
  present: identityProcedure
    .input(guestSchema.extend({ presented: z.boolean() }))
    .mutation(({ ctx, input: { session, ...request } }) =>
      browser().mounting.setInAppBrowserGuestPresentation(
        { ...session, ...request },
        windowOf(ctx),
      ),
    ),
  detach: identityProcedure
    .input(guestSchema)
    .mutation(({ ctx, input: { session, ...request } }) =>
      browser().mounting.detachInAppBrowserGuest({ ...session, ...request }, windowOf(ctx)),
    ),
  suspendGuest: identityProcedure
    .input(guestSchema)
    .mutation(({ ctx, input: { session, ...request } }) =>
      browser().mounting.suspendGuest({ ...session, ...request }, windowOf(ctx)),
    ),

  navigate: identityProcedure
    .input(tabSchema.extend({ url: z.string() }))
    .mutation(({ ctx, input: { session, ...request } }) =>
      browser().navigation.navigate({ ...session, ...request }, windowOf(ctx)),
    ),
  command: identityProcedure
    .input(tabSchema.extend({ command: z.enum(['back', 'forward', 'reload', 'recover', 'stop']) }))
    .mutation(({ ctx, input: { session, ...request } }) =>
      browser().navigation.command({ ...session, ...request }, windowOf(ctx)),
    ),

  listDownloads: identityProcedure
    .input(sessionSchema)
    .query(({ input }) => browser().downloads.list(input.session)),
  cancelDownload: identityProcedure
    .input(downloadSchema)
    .mutation(({ input }) => browser().downloads.cancel(input.session, input.downloadId)),
  /** Shows a completed download in the file manager. */
  revealDownload: identityProcedure.input(downloadSchema).mutation(async ({ input }) => {
    const filePath = browser().downloads.find(input.session, input.downloadId)?.filePath;
    if (filePath) await getShell().app.showInFolder(filePath);
  }),

  completeHostCommand: identityProcedure
    .input(z.object({ id: z.string(), isCompleted: z.boolean() }))
    .mutation(({ ctx, input }) =>
      browser().hostCommands.completeHostCommand(input.id, windowOf(ctx).id, input.isCompleted),
    ),
  /** The events of the calling window. */
  events: identityProcedure.subscription(({ ctx, signal }) => {
    const { id } = windowOf(ctx);
    const on = (listener: (event: InAppBrowserEvent) => void) =>
      browser().events.subscribe((event, windowId) => {
        if (windowId === undefined || windowId === id) listener(event);
      });
    return eventStream(on, signal);
  }),
});
