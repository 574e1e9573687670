import * as z from 'zod';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getAccountConnectors } from '#main/lib/app-connectors/start.ts';
import { googleOAuthConfigSchema } from '#shared/app-connectors/google-auth.ts';
import { microsoft365OAuthConfigSchema } from '#shared/app-connectors/microsoft-365-oauth.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { identityProcedure, router } from './trpc.ts';

const serviceSchema = z.object({ service: z.enum(['google', 'microsoft']) });
const subConnectorSchema = serviceSchema.extend({ id: z.string(), isEnabled: z.boolean() });

/** The connectors that work with the user's accounts at Google and Microsoft. */
export default router({
  /** Yields the connector's status, and again after each change. */
  status: identityProcedure.input(serviceSchema).subscription(async function* ({
    ctx,
    input,
    signal,
  }) {
    const { [input.service]: connector, google } = getAccountConnectors();
    const read = () =>
      runWithChatIdentityScope(ctx.scope, () => ({
        ...connector.getStatus(),
        isVisible: connector !== google || google.isVisible(),
      }));
    const changes = eventStream(connector.onChanged, signal);
    yield read();
    runWithChatIdentityScope(ctx.scope, () => connector.checkSignIn());
    for await (const _change of changes) yield read();
  }),

  /** Stores the OAuth client that the user has created at the service. The secret is never returned. */
  saveClient: identityProcedure
    .input(
      z.discriminatedUnion('service', [
        z.object({ service: z.literal('google'), client: googleOAuthConfigSchema }),
        z.object({ service: z.literal('microsoft'), client: microsoft365OAuthConfigSchema }),
      ]),
    )
    .mutation(({ input }) => getAccountConnectors()[input.service].saveClient(input.client)),

  /** Opens the service's sign-in page and settles when the user is signed in. */
  connect: identityProcedure
    .input(serviceSchema)
    .mutation(({ input }) => getAccountConnectors()[input.service].connectAccount()),
  cancelConnect: identityProcedure
    .input(serviceSchema)
    .mutation(({ input }) => getAccountConnectors()[input.service].cancelConnect()),
  disconnect: identityProcedure
    .input(serviceSchema)
    .mutation(({ input }) => getAccountConnectors()[input.service].disconnectAccount()),

  setEnabled: identityProcedure
    .input(serviceSchema.extend({ isEnabled: z.boolean() }))
    .mutation(({ input: { service, isEnabled } }) => {
      const connector = getAccountConnectors()[service];
      return isEnabled ? connector.enableConnector() : connector.disableConnector();
    }),
  setSubConnector: identityProcedure
    .input(subConnectorSchema)
    .mutation(async ({ input: { service, id, isEnabled } }) => {
      const connector = getAccountConnectors()[service];
      if (isEnabled) await connector.enableSubConnector(id);
      else connector.disableSubConnector(id);
    }),
  setOrganizationMode: identityProcedure
    .input(z.object({ isOrganization: z.boolean() }))
    .mutation(({ input }) =>
      getAccountConnectors().microsoft.setOrganizationMode(input.isOrganization),
    ),
  /** Signs out and removes everything that the connector has stored. */
  uninstall: identityProcedure
    .input(serviceSchema)
    .mutation(({ input }) => getAccountConnectors()[input.service].uninstall()),
});
