import * as z from 'zod';
import type { ModuleRegistration, ModuleState } from '../adapter-registry.ts';
import { STANDARD_AUDIT_MODULE_KEY, STANDARD_AUDIT_SOURCE_ID } from '../module-keys.ts';
import { type ConfigValue, holdValue } from './held-value.ts';

const settingsSchema = z.union([
  z.boolean(),
  z.object({
    enabled: z.boolean(),
    kinds: z
      .object({ user_log: z.boolean().optional(), agent_log: z.boolean().optional() })
      .optional(),
  }),
]);

type StandardAuditSettings = z.infer<typeof settingsSchema>;
type State = ModuleState<StandardAuditSettings> | undefined;

const state = holdValue<State>(undefined);

/** Holds which records the organisation requires of its members, with the scope that they are for. */
export const standardAuditSettings: ConfigValue<State> = state;

export const standardAuditModule: ModuleRegistration<StandardAuditSettings> = {
  sourceId: STANDARD_AUDIT_SOURCE_ID,
  moduleKey: STANDARD_AUDIT_MODULE_KEY,
  syncMode: 'pull-primary',
  refreshPolicy: { requestTimeoutMs: 5000, failureRetryDelaysMs: [5000, 30_000, 120_000] },
  cachePolicy: { persistence: 'module-table' },
  prepare(raw) {
    const { data } = settingsSchema.safeParse(raw ?? false);
    return data === undefined
      ? { ok: false, reason: 'standard-audit schema is invalid' }
      : { ok: true, value: data };
  },
  onState: state.set,
};
