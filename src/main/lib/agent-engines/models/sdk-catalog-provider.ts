import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { AuthError } from '#main/auth/auth-error.ts';
import { createTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import type { AgentTransport } from '#platform/agent-sdk/options.ts';
import type { Query } from '#platform/agent-sdk/query.ts';
import { withSdkConfigDirectory } from '#platform/agent-sdk/session/transcript-paths.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { AsyncInputQueue } from '#shared/async/async-input-queue.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { CatalogProvider } from './catalog-provider.ts';

export const sdkCatalogProviderId = 'zezezizi';

interface Deps {
  getTransport: () => AgentTransport;
  /** Returns null if nobody is signed in. */
  getAccessToken: () => Promise<string | null>;
  getLanguage: () => string;
  /** Returns the SDK's environment, without that of the user's shell. */
  buildEnvironment: () => Promise<Record<string, string>>;
  log: CategoryLogger;
}

const controlRequestTimeoutMs = 60_000;

/** Returns the provider that asks the agent SDK for the models that it can run. */
export function createSdkCatalogProvider(deps: Deps): CatalogProvider {
  return {
    id: sdkCatalogProviderId,
    async fetch({ scope, signal }) {
      // Every query opens a transcript, which must not pile up among those of real conversations.
      const directory = await createTemporaryDirectory('model-catalog-sync-');
      let query: Query | undefined;
      try {
        const started = await createZezezIziModelCatalogSyncQuery(
          { ...scope, directory },
          new AbortController(),
          deps,
        );
        query = started;
        const ask = (deadline: AbortSignal) => started.getModelCatalog(deadline);
        const response = await withDeadline(controlRequestTimeoutMs, ask, { signal });
        return { response, confirmedAt: new Date().toISOString() };
      } finally {
        await query?.close();
        await rm(directory, { recursive: true, force: true });
      }
    },
  };
}

/** Starts a query that has no tools and never gets a turn, and so serves only control requests. */
async function createZezezIziModelCatalogSyncQuery(
  { scene, directory }: { scene: string; directory: string },
  abortController: AbortController,
  { getTransport, getAccessToken, getLanguage, buildEnvironment, log }: Deps,
): Promise<Query> {
  const { query } = await import('#platform/agent-sdk/query.ts');
  const env = { ...(await buildEnvironment()), DOVRI_SCENE: scene };
  const open = async (): Promise<Query> =>
    query({
      prompt: new AsyncInputQueue(),
      options: {
        sessionId: randomUUID(),
        cwd: process.cwd(),
        temporaryDirectory: directory,
        transport: getTransport(),
        async auth() {
          const token = await getAccessToken();
          if (!token) throw new AuthError('UNAUTHORIZED', 'identity is unavailable');
          return { authorization: `Bearer ${token}`, 'accept-language': getLanguage() };
        },
        model: () => ({ id: 'model-catalog-sync', contextWindow: 0, maxOutputTokens: 0 }),
        tools: [],
        env,
        abortController,
        log,
      },
    });
  return withSdkConfigDirectory(directory, open);
}
