import { randomUUID } from 'node:crypto';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { ChannelRegistrations } from '../framework/configuration/registrations.ts';
import type { ChannelConfig } from '../framework/plugins/channel-plugin.ts';
import { IlinkClient } from './ilink/ilink-client.ts';
import { WeixinQrLogin } from './qr-login.ts';
import { IlinkStandIn } from './test/ilink-stand-in.ts';

/** Hosts other than the stand-in confirm every login. */
const fetchFromAnywhere: typeof fetch = async (url, init) => {
  const { hostname } = url as URL;
  if (hostname === '127.0.0.1') return fetch(url, init);
  return Response.json({ status: 'confirmed', bot_token: `from ${hostname}` });
};

describe('the login of a WeChat account', () => {
  let wechat: IlinkStandIn;
  let config: ChannelConfig | undefined;
  let login: WeixinQrLogin;
  let code: string;

  beforeEach(async () => {
    wechat = await IlinkStandIn.start();
    config = { enabled: false, botToken: ' old ', baseUrl: 'https://old.example' };
    login = new WeixinQrLogin({
      client: new IlinkClient({ fetch: fetchFromAnywhere, appVersion: '1.2.3', log: silentLogger }),
      configs: { getConfig: () => config, saveConfig: async (_id, saved) => void (config = saved) },
      registrations: new ChannelRegistrations({
        configs: { getRevision: () => 1 },
        now: Date.now,
      }),
      apiBaseUrl: wechat.origin,
    });
    code = randomUUID();
    const answer = { qrcode: code, qrcode_img_content: 'https://weixin.example/q/1' };
    wechat.answers.set('get_bot_qrcode', answer);
  });
  afterEach(() => wechat.close());

  const poll = (status: Record<string, unknown>) => {
    wechat.answers.set('get_qrcode_status', status);
    return login.poll(code, '42');
  };

  it('stores the account once the user has confirmed it', () =>
    runWithTestIdentity(async () => {
      const { qrcode, qrImage } = await login.start();
      expect([qrcode, qrImage]).toEqual([code, expect.stringMatching(/^data:image\/png;base64/)]);
      expect(wechat.calls[0]!.body).toEqual({ local_token_list: ['old'] });
      expect(await poll({ status: 'need_verifycode' })).toBe('needVerifycode');
      expect(config).toMatchObject({ botToken: ' old ' });
      expect(await poll({ status: 'confirmed', bot_token: 'new' })).toBe('confirmed');
      expect(config).toEqual({ enabled: true, botToken: 'new' });
      await expect(poll({ status: 'confirmed', bot_token: 'newer' })).rejects.toThrow(
        'IDENTITY_QR_REGISTRATION_STALE',
      );
    }));

  it('goes on where the account lives', () =>
    runWithTestIdentity(async () => {
      await login.start();
      expect(await poll({ status: 'scaned_but_redirect', redirect_host: 'two.example' })).toBe(
        'scanned',
      );
      expect(await login.poll(code)).toBe('confirmed');
      expect(config).toMatchObject({ botToken: 'from two.example' });
    }));

  it('is refused to another user', async () => {
    await runWithTestIdentity(() => login.start());
    const other = runWithTestIdentity(() => poll({ status: 'confirmed', bot_token: 'x' }), 'other');
    await expect(other).rejects.toThrow('IDENTITY_QR_REGISTRATION_STALE');
  });
});
