import * as z from 'zod';
import type { WeixinLoginStatus } from '#shared/im-channels/weixin-login.ts';
import { channelProcedure } from './channel-procedure.ts';

const procedure = channelProcedure('weixin');

async function openLogin() {
  const [{ getImChannels }, { createLoginClient, weixinLogin, WeixinQrLogin }] = await Promise.all([
    import('#main/lib/im-channels/im-channels.ts'),
    import('#main/lib/im-channels/weixin/qr-login.ts'),
  ]);
  const { channelManager: configs, registrations } = getImChannels();
  return new WeixinQrLogin({
    client: createLoginClient(),
    configs,
    registrations,
    apiBaseUrl: weixinLogin.WEIXIN_DEFAULT_BASE_URL,
  });
}

/** Procedures for the WeChat account. Its settings come from the login. */
export const weixinProcedures = {
  getWeixinConfig: procedure.query(async () => {
    const { getImChannels } = await import('#main/lib/im-channels/im-channels.ts');
    const config = getImChannels().channelManager.getConfig('weixin');
    if (!config) return null;
    const { enabled, botToken } = config;
    return {
      enabled: enabled === true,
      hasToken: Boolean(botToken),
      accessPolicy: 'open' as const,
    };
  }),
  /** Returns the code and its image. */
  startWeixinQrLogin: procedure.mutation(async () => (await openLogin()).start()),
  /** Waits up to 35 seconds for news of the login. */
  pollWeixinQrLogin: procedure
    .input(z.object({ qrcode: z.string(), verifyCode: z.string().optional() }))
    .mutation(async ({ input }): Promise<{ status: WeixinLoginStatus }> => ({
      status: await (await openLogin()).poll(input.qrcode, input.verifyCode),
    })),
};
