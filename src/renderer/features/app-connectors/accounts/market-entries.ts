import { t } from '#renderer/platform/locale/t.ts';
import type { ConnectorMarketEntry } from '#renderer/platform/workbench/contributions.ts';
import { type AccountService, useAccountStatus } from './use-account-connector.ts';

const googleKeywords = 'gmail mail email calendar drive docs sheets contacts 谷歌 邮箱 邮件 日历';
const microsoftKeywords =
  'office outlook mail email calendar onedrive sharepoint teams word excel 微软 邮箱 邮件 日历';

export function useGoogleMarketEntry(): ConnectorMarketEntry | undefined {
  return useEntry('google', 'google', googleKeywords);
}

export function useMicrosoftMarketEntry(): ConnectorMarketEntry | undefined {
  return useEntry('microsoft', 'ms365', microsoftKeywords);
}

function useEntry(
  service: AccountService,
  id: 'google' | 'ms365',
  keywords: string,
): ConnectorMarketEntry | undefined {
  const { status } = useAccountStatus(service);
  if (status?.isVisible === false) return undefined;
  return { title: t(`connector.builtin.${id}`), text: t(`connector.builtin.${id}.text`), keywords };
}
