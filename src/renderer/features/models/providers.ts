import { t } from '#renderer/platform/locale/t.ts';
import type { ModelApiFormat } from '#shared/model-api/model-api-format.ts';
import type { LocalModelServer } from '#shared/models/custom-models.ts';

interface Provider {
  name: string;
  address: string;
  format: ModelApiFormat;
  /** The page on which the provider issues API keys. */
  keyPage?: string;
}

/** A provider with two sites has two entries, because a key is valid only on the site that issued it. */
const wellKnown: readonly Provider[] = [
  {
    name: 'Anthropic',
    address: 'https://api.anthropic.com/v1',
    format: 'anthropic',
    keyPage: 'https://console.anthropic.com/settings/keys',
  },
  {
    name: 'DeepSeek',
    address: 'https://api.deepseek.com/v1',
    format: 'openai',
    keyPage: 'https://platform.deepseek.com/api_keys',
  },
  {
    name: 'GLM (bigmodel.cn)',
    address: 'https://open.bigmodel.cn/api/paas/v4',
    format: 'openai',
    keyPage: 'https://open.bigmodel.cn/usercenter/apikeys',
  },
  {
    name: 'GLM (z.ai)',
    address: 'https://api.z.ai/api/paas/v4',
    format: 'openai',
    keyPage: 'https://z.ai/manage-apikey/apikey-list',
  },
  {
    name: 'Google Gemini',
    address: 'https://generativelanguage.googleapis.com/v1beta/openai',
    format: 'openai',
    keyPage: 'https://aistudio.google.com/apikey',
  },
  {
    name: 'Kimi (moonshot.ai)',
    address: 'https://api.moonshot.ai/v1',
    format: 'openai',
    keyPage: 'https://platform.moonshot.ai/console/api-keys',
  },
  {
    name: 'Kimi (moonshot.cn)',
    address: 'https://api.moonshot.cn/v1',
    format: 'openai',
    keyPage: 'https://platform.moonshot.cn/console/api-keys',
  },
  {
    name: 'Mistral',
    address: 'https://api.mistral.ai/v1',
    format: 'openai',
    keyPage: 'https://console.mistral.ai/api-keys',
  },
  {
    name: 'OpenAI',
    address: 'https://api.openai.com/v1',
    format: 'openai_responses',
    keyPage: 'https://platform.openai.com/api-keys',
  },
  {
    name: 'OpenRouter',
    address: 'https://openrouter.ai/api/v1',
    format: 'openai',
    keyPage: 'https://openrouter.ai/settings/keys',
  },
  {
    name: 'Qwen (alibabacloud.com)',
    address: 'https://dashscope-intl.aliyuncs.com/compatible-mode/v1',
    format: 'openai',
    keyPage: 'https://modelstudio.console.alibabacloud.com/',
  },
  {
    name: 'Qwen (aliyun.com)',
    address: 'https://dashscope.aliyuncs.com/compatible-mode/v1',
    format: 'openai',
    keyPage: 'https://bailian.console.aliyun.com/',
  },
];

/** Stands in place of an address for a server whose address the user enters. */
export const otherServer = 'other';

/** Returns what the user can choose from: the servers on this computer, the well-known providers, and any other. */
export function listProviders(local: readonly LocalModelServer[]): Provider[] {
  const onThisComputer = local.map(({ address }) => ({
    name: t('customModels.form.provider.local', { port: new URL(address).port }),
    address,
    format: 'openai' as const,
  }));
  const name = t('customModels.form.provider.other');
  return [...onThisComputer, ...wellKnown, { name, address: otherServer, format: 'openai' }];
}
