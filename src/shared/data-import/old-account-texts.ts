import type { Texts } from '#shared/locale/texts.ts';

/** Says why the sign-in with an old account has failed. */
export const mainTexts = {
  'oldAccount.refused.current': {
    en: 'You work with this account already. Sign in with the other one.',
    zh: '您正在使用此账号，请登录另一个账号。',
  },
  'oldAccount.refused.organization': {
    en: 'Work that belongs to an organisation stays there. Sign in with a personal account.',
    zh: '属于组织的工作内容会保留在组织内，请登录个人账号。',
  },
  'oldAccount.refused.empty': {
    en: 'This account has no tasks on this computer.',
    zh: '此账号在这台电脑上没有任务。',
  },
  'oldAccount.failed.proxy_unreachable': {
    en: 'Cannot connect to proxy server{endpoint} ({code}). Please check your proxy settings.',
    zh: '无法连接代理服务器{endpoint}（{code}）。请检查代理设置。',
  },
  'oldAccount.failed.proxy_tunnel_failed': {
    en: 'Proxy server is reachable but cannot connect to the target. Please check your proxy configuration or network.',
    zh: '代理服务器可以连接，但无法访问目标地址。请检查代理配置或网络。',
  },
  'oldAccount.failed.connection_refused': {
    en: 'Cannot connect to server{endpoint} ({code}). Please check your network connection.',
    zh: '无法连接服务器{endpoint}（{code}）。请检查网络连接。',
  },
  'oldAccount.failed.dns_failed': {
    en: 'DNS resolution failed ({code}). Please check your network or DNS settings.',
    zh: 'DNS 解析失败（{code}）。请检查网络或 DNS 设置。',
  },
  'oldAccount.failed.timeout': {
    en: 'Network connection timed out. Please check your network.',
    zh: '网络连接超时。请检查网络。',
  },
  'oldAccount.failed.unknown': { en: 'Network error: {message}', zh: '网络错误：{message}' },
  'oldAccount.endpoint': { en: ' at {endpoint}', zh: ' {endpoint}' },
} satisfies Texts;
