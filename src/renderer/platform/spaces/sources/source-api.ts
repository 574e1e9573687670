import * as z from 'zod/mini';
import { errorCode } from '#shared/errors.ts';
import { SpaceApiError } from '#shared/spaces/errors.ts';
import type { SpaceApiClient } from '#shared/spaces/space-client.ts';
import { isServiceUrl } from '#shared/spaces/service-url.ts';
import type { SpaceResponse } from '#shared/spaces/route-request.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import {
  SourceImportError,
  sourceImportSchema,
  sourceResourcePageSchema,
  type SpaceSource,
  type SpaceSourceApi,
} from './source-records.ts';

const connectionSchema = z.looseObject({
  connection: z.nullable(z.looseObject({ id: z.string() })),
});
const marketSchema = z.looseObject({ market_url: z.string() });

interface Deps {
  client: SpaceApiClient;
  /** Asks for the Tamblo connection of the user, or for the account behind it. */
  tambloConnection: (
    request:
      | { scope: SpaceScope; operation: 'connection'; spaceId: string }
      | { scope: SpaceScope; operation: 'lookup'; connectionId: string },
    signal: AbortSignal,
  ) => Promise<SpaceResponse>;
}

/** Creates the client of one source. */
export function createSpaceSourceApi(
  source: SpaceSource,
  { client, tambloConnection }: Deps,
): SpaceSourceApi {
  const drafts = `/space/v1/${source}-resource-drafts`;
  const pathOf = (spaceId: string): string => `/space/v1/spaces/${encodeURIComponent(spaceId)}`;

  async function readConnection(
    scope: SpaceScope,
    spaceId: string,
    signal: AbortSignal,
  ): Promise<unknown> {
    if (source === 'tamblo') {
      const request = { scope, operation: 'connection', spaceId } as const;
      return checked(await tambloConnection(request, signal));
    }
    const path = `${pathOf(spaceId)}/connectors/${source}/connection`;
    return client.checkedSpaceRequest(scope, { method: 'GET', path, signal });
  }

  return {
    async connection(scope, spaceId, signal) {
      try {
        return connectionSchema.parse(await readConnection(scope, spaceId, signal)).connection;
      } catch (error) {
        if (errorCode(error) === 'tamblo_not_connected') return null;
        throw error;
      }
    },

    async marketUrl(scope, signal) {
      const path = `${drafts}/connection`;
      const answer = await client.checkedSpaceRequest(scope, { method: 'GET', path, signal });
      const { market_url: address } = marketSchema.parse(answer);
      if (!isServiceUrl(address)) throw new SpaceApiError(502, 'invalid_service_url');
      return address;
    },

    async account({ scope, connectionId, signal }) {
      const answer = await tambloConnection({ scope, operation: 'lookup', connectionId }, signal);
      return z.nullable(z.string()).parse(checked(answer));
    },

    fileLearning: (...request) => client.fileLearning(...request),

    async candidates(scope, { keyword, parentId }, cursor, signal) {
      const given = { keyword, parent_id: parentId, cursor };
      const members = Object.entries(given).filter(
        (entry): entry is [string, string] => !!entry[1],
      );
      const path = `${drafts}/candidates?${new URLSearchParams(members)}`;
      return sourceResourcePageSchema.parse(
        await client.checkedSpaceRequest(scope, { method: 'GET', path, signal }),
      );
    },

    async importSources(scope, spaceId, tokens, signal) {
      const path = `${pathOf(spaceId)}/${source}-resources/imports`;
      const body = { selection_tokens: [...tokens] };
      try {
        const answer = await client.checkedSpaceRequest(scope, {
          method: 'POST',
          path,
          body,
          signal,
        });
        const { items } = sourceImportSchema.parse(answer);
        return new Map(items.map((item) => [item.selection_token, item]));
      } catch (error) {
        // Nobody knows what a failing server has imported.
        if (!(error instanceof SpaceApiError) || error.status >= 500) throw error;
        throw new SourceImportError(error.code);
      }
    },
  };
}

function checked({ ok, status, data }: SpaceResponse): unknown {
  if (!ok) throw new SpaceApiError(status, 'request_failed');
  return data;
}
