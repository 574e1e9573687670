import * as z from 'zod';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { NuvikWorkApiSession, type TokenSource } from '#main/auth/api/api-session.ts';
import { getUpgradeQueryUrl } from '#main/lib/config/endpoints/service-urls.ts';
import { createApiConfigFor } from '#main/lib/config/product-api/api-config.ts';
import { RELEASE_NOTES_PATH, type ReleaseNotes } from '#shared/updates/update-query.ts';

const releaseNotesSchema = z.object({
  version: z.string(),
  config: z.record(z.string(), z.object({ pages: z.array(z.string()) })),
});

interface Options {
  fetch: typeof globalThis.fetch;
  getTokens: () => TokenSource;
  releaseLine: string;
}

/** Returns what is new in the version, or null if nobody has written that down. */
export async function fetchReleaseNotes(
  version: string,
  { fetch, getTokens, releaseLine }: Options,
): Promise<ReleaseNotes | null> {
  const session = new NuvikWorkApiSession({
    config: createApiConfigFor(new URL(getUpgradeQueryUrl()).origin),
    fetchImpl: fetch,
    resolveAuthManager: getTokens,
  });
  const { platform, arch } = process;
  const query = { version, releaseLine, platform, arch };
  try {
    const { data } = await session.request({ method: 'GET', path: RELEASE_NOTES_PATH, query });
    return releaseNotesSchema.parse(data);
  } catch (error) {
    if (error instanceof ApiHttpError && error.status === 404) return null;
    throw error;
  }
}
