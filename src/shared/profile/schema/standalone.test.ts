import { expect, test } from 'vitest';
import { AWARENESS_SINK_DEFAULTS } from '../manifest/feature-defaults.ts';
import {
  awarenessSinkConfigOverrideSchema,
  cloudMemoryRolloutSchema,
  desktopPromotionConfigSchema,
  nkappRuntimeCompositionSchema,
} from './standalone.ts';

test('remote records drop unknown keys, and a packaged composition rejects them', () => {
  expect(awarenessSinkConfigOverrideSchema.parse({ ...AWARENESS_SINK_DEFAULTS, later: 1 })).toEqual(
    AWARENESS_SINK_DEFAULTS,
  );
  expect(desktopPromotionConfigSchema.parse({ enabled: false, campaignId: 'a' })).toEqual({
    enabled: false,
  });
  const composition = { schemaVersion: 1, recipes: [], assignments: [] };
  expect(nkappRuntimeCompositionSchema.safeParse(composition).success).toBe(true);
  expect(nkappRuntimeCompositionSchema.safeParse({ ...composition, later: 1 }).success).toBe(false);
});

test('a cloud memory roll-out enables nothing that it does not name', () => {
  expect(cloudMemoryRolloutSchema.parse({ enabled: true })).toEqual({
    enabled: true,
    cloudRecallSharePercent: 0,
    cloudReflectionEnabled: false,
  });
});
