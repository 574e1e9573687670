import * as z from 'zod';
import type { Secrets } from '#platform/shell/api.ts';
import { type ProxySetting, proxySettingSchema } from '#shared/proxy-setting.ts';
import { encodeParameter, safeDecodeParameters } from './secret-parameters.ts';
import { getSetting, setSetting } from './settings.ts';

const storedSchema = proxySettingSchema
  .pick({ mode: true })
  .extend({ parameters: z.record(z.string(), z.unknown()).default({}) });

/** Which proxy the user has chosen. An address that cannot be read any more is missing. */
export function readProxySetting(secrets: Pick<Secrets, 'decrypt'>): ProxySetting {
  const { mode, parameters } = storedSchema.parse(getSetting('proxy') ?? {});
  const { url } = safeDecodeParameters(JSON.stringify(parameters), secrets);
  return { mode, url };
}

/** The address may hold a password. */
export function writeProxySetting(
  { mode, url }: ProxySetting,
  secrets: Pick<Secrets, 'encrypt'>,
): void {
  setSetting('proxy', { mode, parameters: url ? { url: encodeParameter(url, secrets) } : {} });
}
