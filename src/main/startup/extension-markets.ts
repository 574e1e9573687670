import {
  closePluginMarket,
  getPluginMarket,
} from '#main/lib/extensions/plugin-market/plugin-market.ts';
import { getPluginService } from '#main/lib/extensions/plugins/plugin-service.ts';
import { formatSkillOperationError } from '#main/lib/extensions/skill-market/format-error.ts';
import { getSkillMarket } from '#main/lib/extensions/skill-market/skill-market.ts';
import { startSkillMarket } from '#main/lib/extensions/skill-market/start.ts';
import { getConnectorMarkets } from '#main/lib/mcp/markets/markets.ts';
import { type AsyncDispose, disposeAll } from '#shared/async/disposable.ts';

/** Lets skills, plugins and connectors come from the public markets, which load when somebody uses them. */
export function startExtensionMarkets(): AsyncDispose {
  const stopSkillMarket = startSkillMarket();
  const disposals = [
    getPluginService().attachMarket(() => getPluginMarket().cards.listOffered()),
    getConnectorMarkets().register('skills', {
      installConnectorBundledSkills: (request) =>
        getSkillMarket().connectorSkills.installConnectorBundledSkills(request),
      uninstallConnectorBundledSkills: (request) =>
        getSkillMarket().connectorSkills.uninstallConnectorBundledSkills(request),
      formatSkillOperationError,
    }),
  ];
  return async () => {
    disposeAll(disposals);
    await Promise.all([stopSkillMarket(), closePluginMarket()]);
  };
}
