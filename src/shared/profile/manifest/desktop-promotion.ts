import { deepFreeze } from '../merge.ts';
import type { DesktopPromotionConfig } from '../schema/promotion.ts';

const STARTUP_SCREEN_ID = 'desktop-promotion-intro-v2';

export const CN_TEST_DESKTOP_PROMOTION = deepFreeze<DesktopPromotionConfig>({
  enabled: true,
  campaignId: 'hd_99a0d990-86b7-40f1-9f43-bf448e647aac',
  startupScreenId: STARTUP_SCREEN_ID,
  organizationOverrides: [],
});

export const CN_PRODUCTION_DESKTOP_PROMOTION = deepFreeze<DesktopPromotionConfig>({
  enabled: true,
  campaignId: 'hd_0386b04c-d4ae-453e-93e2-8d12d83e69cb',
  startupScreenId: STARTUP_SCREEN_ID,
});
