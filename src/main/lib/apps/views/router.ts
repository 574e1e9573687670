import * as z from 'zod';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import type { Sender } from '#platform/shell/api.ts';
import {
  type AppCatalogSnapshot,
  type AppInputBoxRequest,
  appViewClosePhases,
  appViewCloseReasons,
  type AppViewDisplayRequest,
  type AppViewPush,
} from '#shared/apps/views.ts';
import { disposeAll } from '#shared/async/disposable.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { CodedError } from '#shared/errors.ts';
import {
  type AppCatalog,
  nkappInstalledDeskComponentCatalog,
  nkappSidebarCatalog,
  waitForInstalledApps,
} from './app-catalogs.ts';
import { getAppViews } from './app-views.ts';
import { inputBoxRequests, viewRequests } from './page-requests.ts';

const id = z.string().min(1).max(256);
const conversation = z.object({ chatId: id, subChatId: id });
const document = z.object({ documentId: id });
const bindingId = id;
const requestId = id;
const delivery = z.literal('standard-v1');
const maxTimeoutMs = 10 * 60_000;

const message = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('connect'), requestId }),
  z.object({ kind: z.literal('cancel'), bindingId: bindingId.optional(), requestId, delivery }),
  z.object({
    kind: z.literal('invoke'),
    bindingId,
    requestId,
    delivery,
    operation: id,
    input: z.unknown(),
    timeoutMs: z.int().min(1).max(maxTimeoutMs).optional(),
  }),
  z.object({ kind: z.literal('session-context'), bindingId }),
  z.object({ kind: z.literal('detach'), bindingId }),
  z.object({
    kind: z.literal('close'),
    bindingId,
    operationId: id,
    reason: z.enum(appViewCloseReasons),
    phase: z.enum(appViewClosePhases),
    deadlineAt: z.int(),
  }),
  z.object({ kind: z.literal('release') }),
  z.object({ kind: z.literal('authorization-code-available') }),
  z.object({ kind: z.enum(['authorization-code', 'authorization-code-cancel']), requestId }),
]);

const answer = z.looseObject({ kind: z.string(), requestId: z.unknown() });

function requireCaller({ caller }: { caller?: Sender }): Sender {
  if (caller) return caller;
  throw new CodedError('NKAPP_VIEW_UNAVAILABLE');
}

async function* followCatalog<Entry>(
  catalog: AppCatalog<Entry>,
  signal: AbortSignal | undefined,
): AsyncGenerator<AppCatalogSnapshot<Entry>> {
  const changes = eventStream(catalog.subscribe, signal);
  yield catalog.read();
  yield* changes;
}

/** Installed applications and their views, for the pages that show them. */
export default router({
  getInstalledDeskComponents: identityProcedure.query(() =>
    nkappInstalledDeskComponentCatalog.read(),
  ),

  /** Yields the installed applications, and again when they change. */
  installedDeskComponents: identityProcedure.subscription(({ signal }) =>
    followCatalog(nkappInstalledDeskComponentCatalog, signal),
  ),

  /** Yields the views that the sidebar offers, and again when they change. */
  sidebarViews: identityProcedure.subscription(({ signal }) =>
    followCatalog(nkappSidebarCatalog, signal),
  ),

  /** Returns how a new conversation with the application's agent can begin. */
  getHome: identityProcedure
    .input(
      z.object({
        appId: id,
        locale: z.string().max(64),
        theme: z.enum(['light', 'dark']),
        workspace: z.object({ directories: z.array(z.string()).max(64) }),
      }),
    )
    .query(async ({ input: { appId, ...environment }, signal }) => {
      await waitForInstalledApps();
      return getAppViews().readHome(appId, environment, signal);
    }),

  /** Registers a document for a view. Each load of the view's document needs a new one. */
  openView: identityProcedure
    .input(
      z.object({
        appId: id,
        viewId: id,
        input: z.unknown(),
        key: id.optional(),
        layoutId: id,
        viewInstanceId: id.optional(),
        conversation: conversation.optional(),
      }),
    )
    .mutation(async ({ ctx, input }) => {
      await waitForInstalledApps();
      return getAppViews().endpoints.open(requireCaller(ctx), ctx.scope, input);
    }),

  /** Moves a view to another conversation. */
  rebindView: identityProcedure
    .input(document.extend({ conversation: conversation.optional() }))
    .mutation(({ ctx, input }) => {
      const { endpoints } = getAppViews();
      return endpoints.rebind(requireCaller(ctx), ctx.scope, input.documentId, input.conversation);
    }),

  /** Yields what the application tells a document. */
  viewPushes: identityProcedure.input(document).subscription(({ ctx, input, signal }) => {
    const { endpoints } = getAppViews();
    const owner = requireCaller(ctx);
    return eventStream<AppViewPush>(
      (listener) => endpoints.subscribe(owner, ctx.scope, input.documentId, listener),
      signal,
    );
  }),

  /** Carries a document's message to its application. The result says whether it succeeded. */
  sendViewMessage: identityProcedure
    .input(document.extend({ message }))
    .mutation(({ ctx, input }) => {
      const { endpoints } = getAppViews();
      return endpoints.handleStandardAppEndpoint(
        requireCaller(ctx),
        ctx.scope,
        input.documentId,
        input.message,
      );
    }),

  /** Forgets a view whose tab has been closed. */
  closeView: identityProcedure
    .input(z.object({ appId: id, viewInstanceId: id }))
    .mutation(({ input }) =>
      getAppViews().mounts.releaseForHost(input.appId, input.viewInstanceId),
    ),

  /** Yields what applications ask of this window: to show or close a view, or to open their input box. */
  windowRequests: identityProcedure.subscription(({ ctx, signal }) => {
    const { page } = requireCaller(ctx);
    return eventStream<AppViewDisplayRequest | AppInputBoxRequest>((listener) => {
      const stops = [viewRequests, inputBoxRequests].map((requests) =>
        requests.subscribe(page.id, listener),
      );
      return () => disposeAll(stops);
    }, signal);
  }),

  /** Asks whether the window may still do what a request says. It does so at once afterwards. */
  admitWindowRequest: identityProcedure
    .input(z.object({ requestId: id, kind: z.enum(['view', 'input-box']) }))
    .mutation(({ ctx, input }) => {
      const requests = input.kind === 'view' ? viewRequests : inputBoxRequests;
      return requests.admit(input.requestId, requireCaller(ctx).page.id);
    }),

  answerWindowRequest: identityProcedure
    .input(z.object({ serverName: id, subChatId: z.string(), answer }))
    .mutation(({ ctx, input }) => {
      const { id: pageId } = requireCaller(ctx).page;
      return [viewRequests, inputBoxRequests].some((requests) =>
        requests.accept(input.serverName, input.subChatId, input.answer, pageId),
      );
    }),
});
