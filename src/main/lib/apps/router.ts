import * as z from 'zod';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { identityProcedure, type RpcContext, router } from '#main/rpc/trpc.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { findAgentConversationView } from './agents/presentation/conversation-view.ts';
import { inputQueueChangeSchema } from './agents/presentation/input-queues.ts';
import { getAppsService, getExternalBundleInstall } from './market/apps-platform.ts';
import { acceptCollection, externalAppInstallService } from './market/opened-packages.ts';
import { getFloatingSurfaceOwner } from './surfaces/app-surfaces.ts';
import { AppsError, withPublicErrors } from './market/public-error.ts';
import { readLocalArchive } from './packages/management/local-archives.ts';
import { nkappInstalledDeskComponentCatalog } from './views/app-catalogs.ts';

const appId = z.string().min(1).max(255);
const app = z.object({ appId });
const shownRelease = z.object({ appId, packageRef: z.uuid() });
const operation = z.object({ operationId: z.uuid() });
const shownBundle = z.object({ requestId: z.uuid(), revision: z.int() });
const token = z.string().min(1).max(128);

export const appsProcedures = router({
  listInstalled: identityProcedure.query(() => getAppsService().listInstalled()),
  /** Fires after each change of the installed applications and of what is done with them. */
  onChanged: identityProcedure.subscription(({ signal }) =>
    eventStream<void>(getAppsService().onChanged, signal),
  ),

  listMarket: identityProcedure
    .input(
      z.object({
        query: z.string().max(200).optional(),
        categoryId: z.string().max(128).optional(),
        cursor: z.string().max(8192).optional(),
      }),
    )
    .query(({ input }) => withPublicErrors(() => getAppsService().listMarket(input))),
  getDetail: identityProcedure
    .input(app)
    .query(({ input }) => withPublicErrors(() => getAppsService().getDetail(input.appId))),
  queryRelease: identityProcedure
    .input(app)
    .query(({ input }) => withPublicErrors(() => getAppsService().queryRelease(input.appId))),

  install: identityProcedure
    .input(shownRelease)
    .mutation(({ input }) =>
      withPublicErrors(() => getAppsService().install(input.appId, input.packageRef)),
    ),
  update: identityProcedure
    .input(shownRelease)
    .mutation(({ input }) =>
      withPublicErrors(() => getAppsService().update(input.appId, input.packageRef)),
    ),
  uninstall: identityProcedure
    .input(
      z.object({
        appId,
        installationId: z.string(),
        revision: z.string(),
        removeData: z.boolean().default(false),
      }),
    )
    .mutation(({ input }) =>
      withPublicErrors(() => getAppsService().uninstall(input.appId, input, input.removeData)),
    ),
  enable: identityProcedure
    .input(app)
    .mutation(({ input }) => withPublicErrors(() => getAppsService().switchApp(input.appId, true))),
  disable: identityProcedure
    .input(app)
    .mutation(({ input }) =>
      withPublicErrors(() => getAppsService().switchApp(input.appId, false)),
    ),
  getOperation: identityProcedure
    .input(operation)
    .query(({ input }) => getAppsService().getOperation(input.operationId) ?? null),
  cancelOperation: identityProcedure
    .input(operation)
    .mutation(({ input }) => getAppsService().cancelOperation(input.operationId)),

  /** Asks this window to show the view of an application. */
  open: identityProcedure
    .input(app.extend({ viewId: z.string().optional() }))
    .mutation(({ ctx, input }) =>
      withPublicErrors(async () => getAppsService().open(pageOf(ctx), input.appId, input.viewId)),
    ),
  /** Opens developer tools for the code of an application that the user has installed from a file. */
  debug: identityProcedure
    .input(app)
    .mutation(({ input }) => withPublicErrors(() => getAppsService().debug(input.appId))),
  getWindowLaunch: identityProcedure.query(
    ({ ctx }) => getAppsService().getWindowLaunch(pageOf(ctx)) ?? null,
  ),
  acknowledgeWindowLaunch: identityProcedure
    .input(z.object({ requestId: z.uuid() }))
    .mutation(({ ctx, input }) =>
      getAppsService().acknowledgeWindowLaunch(pageOf(ctx), input.requestId),
    ),

  /** Yields what an application has asked of its agent in a conversation and what still waits there. */
  agentInputs: identityProcedure
    .input(z.object({ subChatId: z.string().min(1).max(256) }))
    .subscription(async function* ({ input, signal }) {
      const view = findAgentConversationView();
      if (view) yield* view.watchInputs(input.subChatId, signal);
    }),
  changeAgentInputs: identityProcedure
    .input(z.object({ bindingId: z.uuid(), change: inputQueueChangeSchema }))
    .mutation(({ input }) =>
      findAgentConversationView()?.changeInputs(input.bindingId, input.change),
    ),
  /** Returns what the user can mention in a conversation with an application's own agent, and null in any other. */
  getMentionable: identityProcedure
    .input(z.object({ chatId: z.string().min(1).max(256), subChatId: z.string().min(1).max(256) }))
    .query(
      async ({ input }) => (await findAgentConversationView()?.readMentionable(input)) ?? null,
    ),

  /** Returns what an application shows in this window, which floats over the desktop. */
  getFloatingView: identityProcedure.query(({ ctx }) => {
    const shown = getFloatingSurfaceOwner()?.readUiContext({ id: pageOf(ctx) });
    if (!shown) return null;
    const { surfaceId, viewId } = shown;
    const { appId } = shown.scope;
    const { entries } = nkappInstalledDeskComponentCatalog.read();
    const { name = appId, displayName } = entries.find((entry) => entry.appId === appId) ?? {};
    return { appId, surfaceId, viewId, name, displayName };
  }),

  /** Applications whose files are incomplete. */
  listDamaged: identityProcedure.query(() =>
    withPublicErrors(() => getAppsService().listDamaged()),
  ),
  removeDamaged: identityProcedure
    .input(z.object({ appId, revision: z.string() }))
    .mutation(({ input }) => withPublicErrors(() => getAppsService().removeDamaged(input))),

  /** Fires when packages were opened outside the application, and when the state of their installation changes. */
  onPackageOpened: identityProcedure.subscription(({ signal }) =>
    eventStream<void>(getExternalBundleInstall().onChanged, signal),
  ),
  /** Returns the next package that was opened outside the application, unless it was opened with others. */
  takeOpenedPackage: identityProcedure.mutation(
    () => externalAppInstallService.takeSingle() ?? null,
  ),
  /** Returns packages that were opened together, if the user is to be asked about them now. */
  getOpenedBundle: identityProcedure.query(
    async () => (await getExternalBundleInstall().reconcile()) ?? null,
  ),
  /** Reads the packages again that are not installed yet. */
  refreshOpenedBundle: identityProcedure
    .input(shownBundle)
    .mutation(({ input: { requestId, revision } }) =>
      withPublicErrors(() => getExternalBundleInstall().refresh(requestId, revision)),
    ),
  installOpenedBundle: identityProcedure
    .input(shownBundle.extend({ chosen: z.array(z.string().max(32_768)).max(16) }))
    .mutation(({ input: { requestId, revision, chosen } }) =>
      withPublicErrors(() => getExternalBundleInstall().install(requestId, revision, chosen)),
    ),
  closeOpenedBundle: identityProcedure
    .input(z.object({ requestId: z.uuid() }))
    .mutation(({ input }) => getExternalBundleInstall().close(input.requestId)),
  /**
   * Lets the user choose a package, or takes a given one. Returns null if they chose nothing, or a collection, about whose
   * packages the window then asks.
   */
  selectPackage: identityProcedure
    .input(z.object({ path: z.string().max(32_768).optional() }))
    .mutation(({ input }) =>
      withPublicErrors(async () => {
        const file = input.path ?? (await choosePackage());
        if (file === undefined || (await acceptCollection(file))) return null;
        return getAppsService().selectPackage(await readLocalArchive(file));
      }),
    ),
  installSelected: identityProcedure
    .input(z.object({ appId, token, installedRevision: z.string().optional() }))
    .mutation(({ input }) => withPublicErrors(() => getAppsService().installSelected(input))),
  discardSelected: identityProcedure
    .input(z.object({ token }))
    .mutation(({ input }) => withPublicErrors(() => getAppsService().discardSelected(input.token))),
});

function pageOf({ caller }: RpcContext): number {
  if (caller) return caller.page.id;
  throw new AppsError('apps-unavailable');
}

async function choosePackage(): Promise<string | undefined> {
  const { dialogs, windows } = getShell();
  const filters = [{ name: t('apps.packageFiles'), extensions: ['nkapp'] }];
  const [file] = await dialogs.open(windows.focused() ?? null, { kind: 'file', filters });
  return file;
}
