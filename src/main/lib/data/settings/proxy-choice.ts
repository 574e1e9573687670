import * as z from 'zod';
import type { Secrets } from '#platform/shell/api.ts';
import { escapeCredentials } from '#shared/proxy-password.ts';
import { type ProxySetting, proxySettingSchema } from '#shared/proxy-setting.ts';
import { defineSetting } from './define-setting.ts';
import { encodeParameter, safeDecodeParameters } from './secret-parameters.ts';
import { getSetting, setSetting } from './settings.ts';

const proxySetting = defineSetting({
  key: 'proxy',
  schema: proxySettingSchema
    .pick({ mode: true })
    .extend({ parameters: z.record(z.string(), z.unknown()).default({}) }),
  default: { parameters: {} },
  scope: 'device',
});

/** Returns the user's proxy setting. The address is omitted if it can no longer be decrypted. */
export function readProxySetting(secrets: Pick<Secrets, 'decrypt'>): ProxySetting {
  const { mode, parameters } = getSetting(proxySetting);
  const { url } = safeDecodeParameters(JSON.stringify(parameters), secrets);
  return { mode, url: url && escapeCredentials(url) };
}

/** Stores the proxy setting. The address is encrypted, because it may contain a password. */
export function writeProxySetting(
  { mode, url }: ProxySetting,
  secrets: Pick<Secrets, 'encrypt'>,
): void {
  setSetting(proxySetting, { mode, parameters: url ? { url: encodeParameter(url, secrets) } : {} });
}
