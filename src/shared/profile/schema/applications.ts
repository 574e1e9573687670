import * as z from 'zod';
import { NKAPP_RUNTIME_CONFIG } from '../manifest/nkapp-runtime.ts';
import type { SchemaKit } from './kit.ts';

/** Builds the schema of the application platform's module. */
export function buildNkappsSchema(kit: SchemaKit) {
  const { options, text, flag, sources, ids, integers, packagedOnly } = kit;
  const day = 86_400_000;
  return options({
    access: z.record(
      text,
      options({ visible: flag, enabled: flag, accounts: ids, organizations: ids }),
    ),
    enabled: flag,
    sources,
    policy: packagedOnly(
      options({
        signingKeySource: z.enum(['fixed', 'open-platform']),
        mutableHostIntegrationAppIds: ids,
        globalModelHostIntegrationAppIds: ids,
        stateViewHostIntegrationAppIds: ids,
        autoUpdate: integers({
          startupDelayMs: [5000, 3_600_000],
          intervalMs: [900_000, day],
          maxCandidateAgeMs: [3_600_000, 7 * day],
        }).extend({ enabled: flag.optional() }),
        placement: text,
        threadCompatibleAppIds: ids,
        runtimeResolver: text,
        composition: buildNkappRuntimeCompositionSchema(kit),
      }),
    ),
  });
}

/** Builds the schema of how applications are placed in processes, threads and realms. */
export function buildNkappRuntimeCompositionSchema({ object, options, integer, text }: SchemaKit) {
  const identifier = text
    .min(1)
    .max(1024)
    .refine((id) => id === id.trim() && !id.includes('*'), 'Expected an exact identifier');

  const recipe = object({
    id: identifier,
    processScope: z.enum(NKAPP_RUNTIME_CONFIG.processScopes),
    threadScope: z.enum(NKAPP_RUNTIME_CONFIG.threadScopes),
    realm: z.enum(NKAPP_RUNTIME_CONFIG.realms),
  });
  const assignment = object({
    appId: identifier,
    archiveSha256: text.regex(/^[0-9a-f]{64}$/i).toLowerCase(),
    platforms: z.array(z.enum(NKAPP_RUNTIME_CONFIG.platforms)).min(1).max(4),
    candidateRecipes: z.array(identifier).min(1).max(16),
    poolDomain: identifier.optional(),
  });

  return object({
    schemaVersion: z.literal(1),
    recipes: z.array(recipe).max(64),
    assignments: z.array(assignment).max(1024),
    capacity: options({
      maxProcesses: integer(1),
      maxCells: integer(1),
      maxExecutionUnits: integer(1),
    }).optional(),
    idlePool: object({
      maxIdleProcesses: integer(0),
      idleTimeoutMs: integer(1, NKAPP_RUNTIME_CONFIG.idlePool.maxTimeoutMs),
    }).optional(),
  });
}
