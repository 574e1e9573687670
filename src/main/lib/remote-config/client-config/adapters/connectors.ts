import * as z from 'zod';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { defineModuleAdapter } from './held-value.ts';

const log = createCategoryLogger('ClientConfig');

const SUPPORTED_BUILTIN_CONNECTOR_IDS: ReadonlySet<string> = new Set([
  'apple',
  'browser',
  'computer-use',
  'google',
  'kpw',
  'microsoft',
]);

// An unknown field could narrow a rule, so ignoring it might allow more than the organisation intends.
const ruleSchema = z
  .strictObject({ id: z.string(), origin: z.string(), command: z.string() })
  .partial();

const accessPolicySchema = z.object({
  mode: z.enum(['allow_all', 'rules', 'deny_all']),
  rules: z.array(ruleSchema).default([]),
});

const builtinPolicySchema = z.object({
  revision: z.union([z.string(), z.number()]).optional(),
  items: z.array(z.object({ id: z.string(), enabled: z.unknown().optional() })),
});

const moduleSchema = z.object({
  'access-policy': accessPolicySchema.optional(),
  'builtin-policy': builtinPolicySchema.optional(),
});

interface ConnectorPolicies {
  accessPolicy?: z.infer<typeof accessPolicySchema>;
  builtinPolicy?: z.infer<typeof builtinPolicySchema>;
}

/** Holds which custom connectors may run and which built-in ones are offered. */
export const connectorsClientConfigAdapter = defineModuleAdapter<ConnectorPolicies>({
  moduleKey: 'connectors',
  empty: { accessPolicy: undefined, builtinPolicy: undefined },
  prepare(module) {
    const { data, error } = moduleSchema.safeParse(module);
    if (data) {
      const value = { accessPolicy: data['access-policy'], builtinPolicy: data['builtin-policy'] };
      return { ok: true, value };
    }
    const isBuiltin = error.issues.some(({ path }) => path[0] === 'builtin-policy');
    const part = isBuiltin ? 'builtin-policy' : 'access-policy';
    return { ok: false, reason: `connectors ${part} schema is invalid` };
  },
});

/** Returns the enabled built-in connectors that this client supports, or undefined if there is no policy. */
export function getBuiltinConnectorPolicyProjection(
  policy = connectorsClientConfigAdapter.get().builtinPolicy,
): { revision?: string | number; items: { id: string }[] } | undefined {
  if (!policy) return undefined;
  const items = policy.items.flatMap(({ id, enabled }) => {
    if (enabled !== true) return [];
    if (SUPPORTED_BUILTIN_CONNECTOR_IDS.has(id)) return [{ id }];
    log.debug('Ignoring unknown builtin connector policy item', { id });
    return [];
  });
  return { ...policy, items };
}
