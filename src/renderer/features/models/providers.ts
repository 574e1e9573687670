import { t } from '#renderer/platform/locale/t.ts';
import type { ModelApiFormat } from '#shared/model-api/model-api-format.ts';
import type { LocalModelServer } from '#shared/models/custom-models.ts';

interface Provider {
  name: string;
  address: string;
  format: ModelApiFormat;
}

/** A provider with two sites has two entries, because a key is valid only on the site that issued it. */
const wellKnown: readonly Provider[] = [
  { name: 'Anthropic', address: 'https://api.anthropic.com/v1', format: 'anthropic' },
  { name: 'DeepSeek', address: 'https://api.deepseek.com/v1', format: 'openai' },
  { name: 'GLM (bigmodel.cn)', address: 'https://open.bigmodel.cn/api/paas/v4', format: 'openai' },
  { name: 'GLM (z.ai)', address: 'https://api.z.ai/api/paas/v4', format: 'openai' },
  {
    name: 'Google Gemini',
    address: 'https://generativelanguage.googleapis.com/v1beta/openai',
    format: 'openai',
  },
  { name: 'Kimi (moonshot.ai)', address: 'https://api.moonshot.ai/v1', format: 'openai' },
  { name: 'Kimi (moonshot.cn)', address: 'https://api.moonshot.cn/v1', format: 'openai' },
  { name: 'Mistral', address: 'https://api.mistral.ai/v1', format: 'openai' },
  { name: 'OpenAI', address: 'https://api.openai.com/v1', format: 'openai_responses' },
  { name: 'OpenRouter', address: 'https://openrouter.ai/api/v1', format: 'openai' },
  {
    name: 'Qwen (alibabacloud.com)',
    address: 'https://dashscope-intl.aliyuncs.com/compatible-mode/v1',
    format: 'openai',
  },
  {
    name: 'Qwen (aliyun.com)',
    address: 'https://dashscope.aliyuncs.com/compatible-mode/v1',
    format: 'openai',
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
