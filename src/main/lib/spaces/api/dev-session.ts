import { readFileSync } from 'node:fs';
import * as z from 'zod';
import { loadDovriDotEnv } from '#main/lib/config/device-environment/device-environment.ts';
import { normalizeNuvikWorkBaseUrl } from '#shared/base-url.ts';
import { type BuildValues, buildValues } from '#shared/build-values.ts';

const sessionSchema = z.object({
  user: z.object({ id: z.string(), orgId: z.string() }),
  token: z.string().min(1),
  /** The origin of a development space service. */
  base: z.string().transform(normalizeNuvikWorkBaseUrl),
});
export type SpaceDevSession = z.infer<typeof sessionSchema>;

/**
 * Returns the session that replaces the signed-in account for requests to spaces, if a developer has set one. A packaged
 * application has none: whoever could write its files would lead the user's messages to another server.
 */
export function getSpaceDevSession(
  environment = loadDovriDotEnv(),
  { isPackaged }: Pick<BuildValues, 'isPackaged'> = buildValues,
): SpaceDevSession | undefined {
  // The variable names a file, because agents inherit the variables and must not see the token.
  const file = environment.NUVIKWORK_SPACE_DEV_SESSION?.trim();
  if (isPackaged || !file) return undefined;
  return sessionSchema.parse(JSON.parse(readFileSync(file, 'utf8')));
}
