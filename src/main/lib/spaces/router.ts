import * as z from 'zod';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { CodedError } from '#shared/errors.ts';
import { spaceRouteRequestSchema } from '#shared/spaces/route-request.ts';
import { spaceScopeSchema } from '#shared/spaces/scope.ts';
import { getSpaceApi } from './api/space-api.ts';
import { measureSpaceListLoad } from './collaboration/diagnostics/operation-metrics.ts';
import {
  personalKeySchema,
  saveSpaceMarketConnectorPersonalKey,
} from './personal-assistant/market-key.ts';
import { getSpaceConnectors } from './personal-assistant/space-connectors.ts';
import {
  requestSpaceTambloConnection,
  tambloConnectionSchema,
} from './personal-assistant/tamblo-connection.ts';
import { spaceDriveProcedures } from './drive/router.ts';
import { getSpaceDrives } from './drive/space-drives.ts';

export const collaborationSpaceRouter = router({
  /** Sends a page's request to the space service. The schema admits only the routes that pages need. */
  request: identityProcedure.input(spaceRouteRequestSchema).mutation(({ input, signal }) => {
    const request = { ...input, signal };
    if (input.service === 'drive')
      return getSpaceDrives().drive.requestSpaceDrive(input.context, request);
    const send = () => getSpaceApi().requestSpaceApi(input.scope, request);
    const isList = /^\/space\/v1\/users\/me\/spaces(?:\?|$)/.test(input.path);
    return isList ? measureSpaceListLoad(send) : send();
  }),

  drive: spaceDriveProcedures,

  saveMarketConnectorPersonalKey: identityProcedure
    .input(personalKeySchema)
    .mutation(({ input, ctx: { caller }, signal }) =>
      saveSpaceMarketConnectorPersonalKey(getSpaceApi(), input, {
        signal,
        assertCallerCurrent() {
          if (!caller?.isCurrent) throw new CodedError('PAGE_GONE');
        },
      }),
    ),
  /** Has the user sign in to a connector of a space, and returns the id of the new connection. */
  authorizeConnector: identityProcedure
    .input(
      z.object({
        scope: spaceScopeSchema,
        session: z.unknown(),
        automaticRegistration: z.boolean(),
      }),
    )
    .mutation(async ({ input: { scope, session, automaticRegistration }, signal }) => {
      const api = getSpaceApi();
      api.assertSpaceScope(scope);
      const { spaceAuthorizationWindows: windows } = getSpaceConnectors();
      const connectionId = await windows.authorize(session, { automaticRegistration, signal });
      api.assertSpaceScope(scope);
      return { connectionId };
    }),
  tambloConnection: identityProcedure
    .input(tambloConnectionSchema)
    .query(({ input, signal }) => requestSpaceTambloConnection(getSpaceApi(), input, signal)),
});
