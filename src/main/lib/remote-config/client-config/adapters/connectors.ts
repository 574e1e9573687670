import * as z from 'zod';
import { defineModuleAdapter } from './held-value.ts';

const ruleSchema = z
  .strictObject({ id: z.string(), origin: z.string(), command: z.string() })
  .partial();

const accessPolicySchema = z.object({
  mode: z.enum(['allow_all', 'rules', 'deny_all']),
  // An unknown field narrows its rule, which then allows nothing. The rest of the policy must stay in force.
  rules: z
    .array(z.unknown())
    .transform((rules) => rules.flatMap((rule) => ruleSchema.safeParse(rule).data ?? []))
    .default([]),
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
