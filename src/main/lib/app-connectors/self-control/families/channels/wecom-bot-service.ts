import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { WecomBotCreation } from './wecom-bot-creation.ts';

const defaultGenerateUrl = 'https://work.weixin.qq.com/ai/qc/generate';
const defaultQueryUrl = 'https://work.weixin.qq.com/ai/qc/query_result';
/** WeCom's codes of operating systems. */
const platCodes: Readonly<Record<string, string>> = { darwin: '1', win32: '2', linux: '3' };

/** Connects the creation of WeCom bots to WeCom's own service, unless the environment names another. */
export function createWecomBotCreation(): WecomBotCreation {
  const endpoints = getServiceEndpoints();
  return new WecomBotCreation({
    endpoints: () => ({
      generate: endpoints.readVariable('NUVIKWORK_WECOM_BOT_GENERATE_URL') ?? defaultGenerateUrl,
      query: endpoints.readVariable('NUVIKWORK_WECOM_BOT_QUERY_URL') ?? defaultQueryUrl,
    }),
    getPlatCode: () => platCodes[process.platform] ?? '0',
    fetch: getNetworkRuntime().getFetch(),
    log: createCategoryLogger('WecomBotCreation'),
  });
}
