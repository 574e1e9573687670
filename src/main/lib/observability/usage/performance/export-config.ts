import * as z from 'zod';
import { isLoopbackHost } from '#shared/loopback-host.ts';

const generation = z.int().nonnegative();

const configSchema = z.object({
  tenant: z.string().regex(/^[\w-]{1,64}$/),
  appStage: z.enum(['PROD', 'PRE_PUBLISH']),
  identity: z
    .object({
      uid: z.string().min(1).max(256),
      org_id: z.string().max(256),
      authContextGeneration: generation,
      identityVersion: generation,
      profileGeneration: generation,
    })
    .optional(),
  endpoint: z.string().refine(isMetricsEndpoint),
  appVersion: z.string(),
  platform: z.string(),
  /** The id of this installation. */
  instance: z.string(),
});

/** Says where the run indicators go, and whose they are. */
export type PerformanceExportConfig = z.infer<typeof configSchema>;

export function isValidPerformanceExportConfig(config: unknown): config is PerformanceExportConfig {
  return configSchema.safeParse(config).success;
}

/** Returns whether the address is that of a metrics endpoint, and nobody on the way can read what it receives. */
export function isMetricsEndpoint(address: string): boolean {
  const url = URL.parse(address);
  if (!url || url.username || url.password || url.search || url.hash) return false;
  const isPrivate = url.protocol === 'http:' && isLoopbackHost(url.hostname);
  return (url.protocol === 'https:' || isPrivate) && url.pathname === '/v1/metrics';
}
