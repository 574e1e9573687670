import * as z from 'zod';
import type { ModuleRegistration, ModuleState, Prepared } from '../adapter-registry.ts';
import { ENTERPRISE_IM_CHANNEL_MODULE_KEY, ENTERPRISE_SETTINGS_SOURCE_ID } from '../module-keys.ts';
import { type ConfigValue, defineModuleAdapter, holdValue } from './held-value.ts';

const timestampSchema = z.union([z.string(), z.number()]);

export const imChannelPolicySchema = z.object({
  version: z.number(),
  updatedAt: timestampSchema.optional(),
  policies: z.array(
    z.object({
      channelType: z.string().transform(toPolicyChannelType),
      allowed: z.boolean().optional(),
      updatedAt: timestampSchema.optional(),
    }),
  ),
});

/** Says which chat platforms the organisation allows. */
export type ImChannelPolicy = z.infer<typeof imChannelPolicySchema>;

const imChannelModuleSchema = z.object({ policy: imChannelPolicySchema });

/** Servers differ in case and in the separator. */
function toPolicyChannelType(delivered: string): string {
  return delivered.trim().toLowerCase().replaceAll('-', '_');
}

function prepareImChannelModule(module: unknown): Prepared<ImChannelPolicy | null> {
  const { data } = imChannelModuleSchema.safeParse(module);
  return data
    ? { ok: true, value: data.policy }
    : { ok: false, reason: 'im-channel schema is invalid' };
}

/** Holds the policy from the primary source, which is where a premium deployment keeps it. */
export const imChannelClientConfigAdapter = defineModuleAdapter({
  moduleKey: 'im-channel',
  empty: null,
  prepare: prepareImChannelModule,
});

const enterpriseState = holdValue<ModuleState<ImChannelPolicy | null> | undefined>(undefined);

/** Holds the policy from the organisation's settings, with the phase of its lane. */
export const enterpriseImChannelPolicy: ConfigValue<ReturnType<typeof enterpriseState.get>> =
  enterpriseState;

export const enterpriseImChannelModule: ModuleRegistration<ImChannelPolicy | null> = {
  sourceId: ENTERPRISE_SETTINGS_SOURCE_ID,
  moduleKey: ENTERPRISE_IM_CHANNEL_MODULE_KEY,
  syncMode: 'push-primary-with-pull-fallback',
  refreshPolicy: {
    requestTimeoutMs: 5000,
    minimumAttemptIntervalMs: 30_000,
    failureRetryDelaysMs: [5000, 30_000, 120_000],
  },
  cachePolicy: { persistence: 'module-table' },
  prepare: (raw) => (raw === null ? { ok: true, value: null } : prepareImChannelModule(raw)),
  serialize: (policy) => policy && { policy },
  onState: enterpriseState.set,
};
