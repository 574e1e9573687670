import * as z from 'zod';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { isBrowserConnectorOn } from '#main/lib/app-connectors/browser-relay/start.ts';
import { browserTabRequests } from '#main/lib/app-connectors/browser-relay/tab-requests.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { CodedError } from '#shared/errors.ts';
import { identityProcedure, router } from './trpc.ts';

/** The relay loads only for users who have the connector on, or look at it. */
const loadRelay = async () => import('#main/lib/app-connectors/browser-relay/browser-relay.ts');
const getHost = async () => (await loadRelay()).getBrowserRelayHost();

/** The connector that lets agents use the user's browser through its extension. */
export default router({
  /** Yields the connector's status, and again after each change. */
  status: identityProcedure.subscription(async function* ({ ctx, signal }) {
    const { getBrowserRelayHost, getChromeExtensionInstallPath } = await loadRelay();
    const relay = getBrowserRelayHost();
    const read = () =>
      runWithChatIdentityScope(ctx.scope, async () => ({
        ...(await relay.getExtensionRelayStatus()),
        /** Where the user's browser finds the extension. */
        extensionFolder: getChromeExtensionInstallPath(),
      }));
    if (runWithChatIdentityScope(ctx.scope, isBrowserConnectorOn) && !relay.isAgentMode()) {
      // The status shows if that fails.
      await runWithChatIdentityScope(ctx.scope, () => relay.refreshExtensionRelay()).catch(
        () => {},
      );
    }
    const changes = eventStream(relay.onChanged, signal);
    yield await read();
    for await (const _change of changes) yield await read();
  }),

  setEnabled: identityProcedure
    .input(z.object({ isEnabled: z.boolean() }))
    .mutation(async ({ input }) => {
      const relay = await getHost();
      const agent = relay.isAgentMode() ? relay.agent : undefined;
      if (agent && input.isEnabled) await agent.enableBrowserAgentConnector();
      else if (agent) await agent.disableBrowserAgentConnector();
      else await (input.isEnabled ? relay.enableExtensionRelay() : relay.disableExtensionRelay());
    }),
  setActiveClient: identityProcedure
    .input(z.object({ clientId: z.string() }))
    .mutation(async ({ input }) => (await getHost()).setActiveBrowserClient(input.clientId)),

  /** Shows the extension's folder, from which the user loads it into the browser. */
  revealExtension: identityProcedure.mutation(async () =>
    (await loadRelay()).getExtensionDeployment().revealChromeExtensionInstallFolder(),
  ),

  /** Lists the tabs of the browser in use, each with the read target that a mention of it names. */
  listTabs: identityProcedure.query(async () => {
    if (!isBrowserConnectorOn()) return [];
    const { getBrowserRelayHost, withReadTarget } = await loadRelay();
    const relay = getBrowserRelayHost();
    const { v2ExtensionConnected, mode } = await relay.getExtensionRelayStatus();
    if (!v2ExtensionConnected || mode === 'agent') return [];
    return (await relay.listBrowserTabs()).tabs.map(withReadTarget);
  }),
  /** Reads the text of a tab, which must still show the expected site. */
  captureTab: identityProcedure
    .input(
      z.object({
        browserClientId: z.string(),
        tabId: z.int().nonnegative(),
        expectedOrigin: z.string().optional(),
      }),
    )
    .query(async ({ input }) => {
      if (!isBrowserConnectorOn()) throw new CodedError('BROWSER_RELAY_NOT_ALLOWED');
      return (await getHost()).captureBrowserTabContext(input);
    }),
  /** Yields each tab about which the user asks from the browser. */
  tabRequests: identityProcedure.subscription(async function* ({ signal }) {
    for await (const tab of eventStream(browserTabRequests.onRequested, signal)) {
      yield (await loadRelay()).withReadTarget(tab);
    }
  }),
});
