import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { capturePublicConnectorMarketContext } from '#main/lib/extensions/skill-hub/market-context.ts';
import { getCloudConfiguration } from '../connection/cloud-configuration.ts';
import { getCloudContext } from '../connection/cloud-context.ts';
import { CloudTaskConnectorService } from './cloud-task-connector-service.ts';

let connectors: CloudTaskConnectorService | undefined;

export function getCloudConnectors(): CloudTaskConnectorService {
  connectors ??= new CloudTaskConnectorService({
    context: getCloudContext(),
    configuration: getCloudConfiguration,
    user: () => getAuthManagerV2().getUser(),
    captureResourceIndustry: () => {
      const { code, isCurrent } = capturePublicConnectorMarketContext();
      return { appMode: code, isCurrent };
    },
    language: () => (getLanguage().startsWith('zh') ? 'zh' : 'en'),
  });
  return connectors;
}
