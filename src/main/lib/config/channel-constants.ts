import { type BuildValues, buildValues } from '#shared/build-values.ts';
import { getBundleDisplayName } from '#shared/profile/product.ts';
import {
  CN_PRODUCT,
  getConfiguredAppId,
  resolveAppIdPlatform,
} from '#shared/profile/product-identity.ts';

/** The app keys that identify the product to the security-factor component. Linux has no such component. */
const securityFactorAppKeys: Readonly<Record<string, string>> = {
  win32: '10000001',
  darwin: '10000002',
  openharmony: '10000003',
};

/** Derives the ids and loopback ports that let builds of different channels and products run side by side. */
export function resolveChannelConstants(
  { channel, product, appIdBase }: Pick<BuildValues, 'channel' | 'product' | 'appIdBase'>,
  platform: string,
) {
  const IS_CANARY = channel === 'canary';
  const PORT_OFFSET = product === CN_PRODUCT ? 20 : 0;
  const APP_ID_BASE =
    getConfiguredAppId(resolveAppIdPlatform(platform), appIdBase) || 'com.nuvik.work.cn';
  return {
    IS_CANARY,
    APP_ID_BASE,
    APP_ID: channel === 'stable' ? APP_ID_BASE : `${APP_ID_BASE}.${channel}`,
    MCP_ADAPTOR_PORT: (IS_CANARY ? 54_346 : 54_345) + PORT_OFFSET,
    VADAVOR_MCP_ADAPTOR_PORT: (IS_CANARY ? 54_348 : 54_347) + PORT_OFFSET,
    SECURITY_FACTOR_APPKEY: securityFactorAppKeys[platform] ?? '',
  };
}

/** Returns the product name that the operating system shows for a channel. */
export function getChannelDisplayName(channel = buildValues.channel): string {
  return getBundleDisplayName() + { dev: 'Dev', canary: 'Canary', stable: '' }[channel];
}
