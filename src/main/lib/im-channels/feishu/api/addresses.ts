import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';

/** Both brands are the same platform with separate accounts and addresses. The brand is also the channel's id. */
export type FeishuBrand = 'feishu' | 'lark';

export interface FeishuAddresses {
  openApi: string;
  /** Hands out the addresses of long connections. */
  openPlatform: string;
  cardKit: string;
  /** Creates applications for users who scan a code. */
  accounts: string;
}

const origins = {
  feishu: { open: 'https://open.feishu.cn', accounts: 'https://accounts.feishu.cn' },
  lark: { open: 'https://open.larksuite.com', accounts: 'https://accounts.larksuite.com' },
};
const originVariables = { feishu: 'NUVIKWORK_FEISHU_ORIGIN', lark: 'NUVIKWORK_LARK_ORIGIN' };

/** Returns the brand's addresses. A variable can move them all to another server, for tests. */
export function getFeishuAddresses(brand: FeishuBrand): FeishuAddresses {
  const origin = getServiceEndpoints().readVariable(originVariables[brand]);
  return origin ? feishuAddressesAt(origin) : feishuAddressesAt(origins[brand].open, brand);
}

export function feishuAddressesAt(open: string, brand?: FeishuBrand): FeishuAddresses {
  return {
    openApi: `${open}/open-apis`,
    openPlatform: open,
    cardKit: `${open}/open-apis/cardkit/v1`,
    accounts: brand ? origins[brand].accounts : open,
  };
}
