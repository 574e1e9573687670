import * as z from 'zod';
import type { SpaceResponse } from '#shared/spaces/route-request.ts';
import { spaceScopeSchema } from '#shared/spaces/scope.ts';
import type { SpaceApi } from '../api/space-api.ts';

export const tambloConnectionSchema = z.discriminatedUnion('operation', [
  /** Reads the connection of a space, or that for a space that is still being created. */
  z.object({
    operation: z.literal('connection'),
    scope: spaceScopeSchema,
    spaceId: z.string().min(1).optional(),
  }),
  /** Finds the e-mail address of the account behind a connection. */
  z.object({ operation: z.literal('lookup'), scope: spaceScopeSchema, connectionId: z.string() }),
]);

const lookupSchema = z.object({
  code: z.enum(['ok', 'SUCCESS']),
  data: z.object({ connection: z.unknown() }).optional().catch(undefined),
});

/** Reads a connection to Tamblo. A lookup answers with the address as `data`, or null unless the connection is the user's own. */
export async function requestSpaceTambloConnection(
  api: Pick<SpaceApi, 'requestSpaceApi'>,
  input: z.infer<typeof tambloConnectionSchema>,
  signal?: AbortSignal,
): Promise<SpaceResponse> {
  signal?.throwIfAborted();
  const { scope } = input;
  if (input.operation === 'connection') {
    const path =
      input.spaceId === undefined
        ? '/space/v1/tamblo-resource-drafts/connection'
        : `/space/v1/spaces/${encodeURIComponent(input.spaceId)}/connectors/tamblo/connection`;
    return api.requestSpaceApi(scope, { method: 'GET', path, signal });
  }
  const query = new URLSearchParams({
    provider_config_key: 'tamblo',
    connection_id: input.connectionId,
  });
  const path = `/user/connections/lookup?${query}`;
  const answer = await api.requestSpaceApi(scope, { method: 'GET', path, signal });
  const found = lookupSchema.safeParse(answer.data).data;
  if (!answer.ok || !found) return { ...answer, ok: false, data: null };
  const own = z.object({
    connection_id: z.literal(input.connectionId),
    provider: z.literal('tamblo'),
    provider_config_key: z.literal('tamblo'),
    tags: z.object({ end_user_id: z.literal(scope.userId) }),
    authorized_info: z.object({ user_email: z.string() }),
  });
  const connection = own.safeParse(found.data?.connection).data;
  return { ...answer, data: connection?.authorized_info.user_email ?? null };
}
