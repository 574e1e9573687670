import { customDomainSuffix } from '#shared/profile/origins.ts';
import { parseUrl } from '#shared/profile/urls.ts';

/** The host name under which an organisation reaches the services. */
export interface CustomDomain {
  raw: string;
  /** The label before the product's suffix. */
  prefix: string;
}

/** Parses a URL or host name that a user typed. Throws an error whose message can be shown to the user. */
export function parseAndValidateCustomDomain(input: string): CustomDomain {
  const raw = normalizeCustomDomainInput(input);
  if (!raw.endsWith(customDomainSuffix)) throw new Error(`域名必须以 ${customDomainSuffix} 结尾`);
  const prefix = raw.slice(0, -customDomainSuffix.length);
  if (!prefix) throw new Error('域名前缀不能为空');
  if (!/^[a-z0-9](?:[a-z0-9-]*[a-z0-9])?$/.test(prefix)) {
    throw new Error(
      `域名前缀 "${prefix}" 格式不合法，仅允许小写字母、数字和连字符，且不能以连字符开头或结尾`,
    );
  }
  return { raw, prefix };
}

export function normalizeCustomDomainInput(input: string): string {
  const text = input.trim().toLowerCase();
  if (!text) return '';
  const url = parseUrl(/^[a-z][a-z0-9+.-]*:\/\//.test(text) ? text : `https://${text}`);
  if (!url) throw new Error('接入地址格式不正确');
  if (url.protocol !== 'https:' && url.protocol !== 'http:') {
    throw new Error('接入域名仅支持 http 或 https 链接');
  }
  return url.hostname;
}

export function deriveDomains(prefix: string) {
  return {
    openapi: `${prefix}-api${customDomainSuffix}`,
    gateway: `${prefix}-gateway${customDomainSuffix}`,
    website: prefix + customDomainSuffix,
  };
}
