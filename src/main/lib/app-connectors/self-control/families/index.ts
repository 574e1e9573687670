import { getPluginService } from '#main/lib/extensions/plugins/plugin-service.ts';
import { capturePublicConnectorMarketContext } from '#main/lib/extensions/skill-hub/market-context.ts';
import {
  getSelectedIndustry,
  getSkillMarket,
} from '#main/lib/extensions/skill-market/skill-market.ts';
import { getSkillService } from '#main/lib/extensions/skill-management/skill-service.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getScheduledTasks } from '#main/lib/scheduled-tasks/scheduled-tasks.ts';
import { getMcpTaskManager } from '#main/lib/task-tools/start.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { CapabilityContext, CapabilityProvider } from '../capability.ts';
import { registerConnectorCapabilities } from './connectors/register.ts';
import { PluginCapabilities } from './extensions/plugin-capabilities.ts';
import { SkillCapabilities } from './extensions/skill-capabilities.ts';
import { ScheduledTaskCapabilities } from './tasks/scheduled-task-capabilities.ts';
import { TaskCapabilities } from './tasks/task-capabilities.ts';

const log = createCategoryLogger('SelfControl');

/** The capabilities that are settings of connectors, plugins and skills. */
export const capabilityProviders: readonly CapabilityProvider[] = [
  { register: (context) => registerConnectorCapabilities(context, log) },
  new PluginCapabilities({ plugins: getPluginService, log }),
  new SkillCapabilities({
    skills: getSkillService,
    market: () => getSkillMarket().market,
    captureContext: capturePublicConnectorMarketContext,
    getSelectedIndustry,
    modes: () => AppProfile.runtimeModes,
    log,
  }),
];

export function registerScheduledTaskCapabilities(context: CapabilityContext): void {
  new ScheduledTaskCapabilities({
    service: () => getScheduledTasks().cronService,
    scheduler: () => getScheduledTasks().cronScheduler,
    log,
  }).register(context);
}

export function registerTaskCapabilities(context: CapabilityContext): void {
  new TaskCapabilities({ manager: getMcpTaskManager }).register(context);
}
