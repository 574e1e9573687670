import * as z from 'zod';
import { SpaceApiError } from '#shared/spaces/errors.ts';
import { spaceScopeSchema } from '#shared/spaces/scope.ts';
import type { SpaceApi } from '../api/space-api.ts';

export const personalKeySchema = z.object({
  scope: spaceScopeSchema,
  connectorId: z.string().min(1),
  /** Whose market has the connector. */
  origin: z.enum(['org', 'public']),
  credentials: z.record(z.string(), z.string()),
});

const credentialStateSchema = z.object({ configured: z.boolean() });

interface Caller {
  signal?: AbortSignal;
  /** Throws once the calling page is no longer the one that asked. */
  assertCallerCurrent: () => void;
}

/** Saves the user's own key for a connector of the market. `configured` tells whether the connector can be used now. */
export async function saveSpaceMarketConnectorPersonalKey(
  api: Pick<SpaceApi, 'requestSpaceApi' | 'assertSpaceScope'>,
  { scope, connectorId, origin, credentials }: z.infer<typeof personalKeySchema>,
  { signal, assertCallerCurrent }: Caller,
): Promise<{ status: number; configured: boolean }> {
  const assertCurrent = (): void => {
    signal?.throwIfAborted();
    assertCallerCurrent();
    api.assertSpaceScope(scope);
  };
  assertCurrent();
  const path = `/biz/user/v1/skill-hub/connectors/${encodeURIComponent(connectorId)}/credentials`;
  const request = { method: 'PATCH', path: `${path}?origin=${origin}`, body: credentials } as const;
  const answer = await api
    .requestSpaceApi(scope, { ...request, signal, assertCurrent })
    .catch((error: unknown) => {
      assertCurrent();
      if (error instanceof SpaceApiError) throw error;
      throw new SpaceApiError(502, 'connector-credentials-save-failed');
    });
  assertCurrent();
  const state = answer.ok ? credentialStateSchema.safeParse(answer.data).data : undefined;
  return { status: answer.status, configured: state?.configured === true };
}
