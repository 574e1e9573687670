import { registerCapabilityFamily } from '#main/lib/capabilities/capability-families.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { getPluginService } from '../plugins/plugin-service.ts';
import { capturePublicConnectorMarketContext } from '../skill-hub/market-context.ts';
import { getSkillService } from '../skill-management/skill-service.ts';
import { getSelectedIndustry, getSkillMarket } from '../skill-market/skill-market.ts';
import { PluginCapabilities } from './plugin-capabilities.ts';
import { SkillCapabilities } from './skill-capabilities.ts';

/** Lets agents see and manage the user's plugins and skills, until disposed. */
export function startExtensionCapabilities(): Dispose {
  const log = createCategoryLogger('SelfControl');
  const disposals = [
    registerCapabilityFamily(
      async () => new PluginCapabilities({ plugins: getPluginService, log }),
    ),
    registerCapabilityFamily(
      async () =>
        new SkillCapabilities({
          skills: getSkillService,
          market: () => getSkillMarket().market,
          captureContext: capturePublicConnectorMarketContext,
          getSelectedIndustry,
          modes: () => AppProfile.runtimeModes,
          log,
        }),
    ),
  ];
  return () => disposeAll(disposals);
}
