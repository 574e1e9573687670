import * as z from 'zod';
import { policyDefault } from '../manifest/policy-entries.ts';
import { buildAwarenessSinkConfigSchema } from './agent.ts';
import { buildNkappRuntimeCompositionSchema } from './applications.ts';
import { cloudRecallSharePercentSchema } from './extensions.ts';
import { schemaKit } from './kit.ts';
import { buildDesktopPromotionConfigSchema } from './promotion.ts';

// These validate single records that arrive outside a runtime section, such as from remote configuration.

export const awarenessSinkConfigOverrideSchema = z.lazy(() =>
  buildAwarenessSinkConfigSchema(schemaKit(false)),
);

export const desktopPromotionConfigSchema = z.lazy(() =>
  buildDesktopPromotionConfigSchema(schemaKit(false)),
);

export const nkappRuntimeCompositionSchema = z.lazy(() =>
  buildNkappRuntimeCompositionSchema(schemaKit(true)),
);

export const cloudMemoryRolloutSchema = z.lazy(() =>
  z.object({
    enabled: z.boolean(),
    cloudRecallSharePercent: cloudRecallSharePercentSchema.default(
      policyDefault('memory.cloudRecallSharePercent'),
    ),
    cloudReflectionEnabled: z.boolean().default(policyDefault('memory.cloudReflectionEnabled')),
  }),
);
