import { isLoopbackHost } from '#shared/loopback-host.ts';

export interface WeixinEndpoints {
  /** Where accounts log in. The login says where they are served. */
  apiBaseUrl: string;
  cdnBaseUrl: string;
}

const WEIXIN_DEFAULT_BASE_URL = 'https://ilinkai.weixin.qq.com';
const publicEndpoints: WeixinEndpoints = {
  apiBaseUrl: WEIXIN_DEFAULT_BASE_URL,
  cdnBaseUrl: 'https://novac2c.cdn.weixin.qq.com/c2c',
};

/** Returns WeChat's addresses. For tests, a variable names a server on this machine in their place. */
export function getWeixinEndpoints(env: NodeJS.ProcessEnv = process.env): WeixinEndpoints {
  const origin = env.NUVIKWORK_WEIXIN_ORIGIN;
  if (!origin) return publicEndpoints;
  if (!isLoopbackHost(new URL(origin).hostname)) {
    throw new Error('NUVIKWORK_WEIXIN_ORIGIN must name this machine');
  }
  return { apiBaseUrl: origin, cdnBaseUrl: `${origin}/c2c` };
}
