import { useEffect, useMemo, useRef } from 'react';
import * as z from 'zod/mini';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { createSpaceConnectorAuthorizer } from '#renderer/platform/spaces/connectors/connector-authorizer.ts';
import { useSpaceApiClient } from '#renderer/platform/spaces/use-space-request.ts';
import { useSpaceScope } from '#renderer/platform/spaces/use-space-scope.ts';
import { pageOf } from '#shared/spaces/records.ts';
import { authorizationStartSchema, spaceConnectorSchema } from './connector-records.ts';

export type SpaceConnectors = ReturnType<typeof useSpaceConnectors>;

/** Returns the operations on the connectors of a space, and the sign-in to them. */
export function useSpaceConnectors(spaceId: string) {
  const client = useSpaceApiClient();
  const scope = useSpaceScope();
  const session = usePageSession();
  const isMounted = useRef(false);
  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);
  return useMemo(() => {
    const hub = `/space/v1/spaces/${encodeURIComponent(spaceId)}/digital-employee/skill-hub`;
    const personalAccess = (installId: string): string =>
      `${hub}/installs/${encodeURIComponent(installId)}/preauthorization/personal`;
    const { rpc } = session;
    const authorizer = createSpaceConnectorAuthorizer({
      scope,
      activation: session,
      windows: {
        async authorize(createSession, { automaticRegistration, signal }) {
          const request = { scope, session: createSession(), automaticRegistration };
          const { authorizeConnector } = rpc.collaborationSpace;
          return (await authorizeConnector.mutate(request, { signal })).connectionId;
        },
      },
      isCurrent: () => isMounted.current && session.isCurrent(),
    });
    return {
      ...authorizer,
      async list(signal?: AbortSignal) {
        const path = `${hub}/connectors`;
        const answer = await client.checkedSpaceRequest(scope, { method: 'GET', path, signal });
        return z.parse(pageOf(spaceConnectorSchema), answer).items;
      },
      /** Asks how the user can give access to their account. */
      async startAuthorization(installId: string, signal: AbortSignal) {
        const path = `${personalAccess(installId)}/start`;
        const answer = await client.checkedSpaceRequest(scope, { method: 'POST', path, signal });
        return authorizationStartSchema.parse(answer);
      },
      completeMarketConnectorAuthorization: (
        installId: string,
        request: { expected_version: number; nonce: string; connection_id?: string },
        signal: AbortSignal,
      ) => {
        const path = `${personalAccess(installId)}/complete`;
        const body = { ...request };
        return client.checkedSpaceRequest(scope, { method: 'POST', path, body, signal });
      },
      revoke: (installId: string, signal: AbortSignal) => {
        const path = `${personalAccess(installId)}/revoke`;
        return client.checkedSpaceRequest(scope, { method: 'POST', path, signal });
      },
    };
  }, [client, scope, session, spaceId]);
}
