import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { IlinkStandIn } from '../test/ilink-stand-in.ts';
import { CdnMedia, encryptAesEcb } from './cdn-media.ts';
import { IlinkClient } from './ilink-client.ts';

describe('the client of the WeChat service', () => {
  let wechat: IlinkStandIn;
  let client: IlinkClient;

  beforeEach(async () => {
    wechat = await IlinkStandIn.start();
    client = new IlinkClient({ fetch, appVersion: '1.2.3', log: silentLogger });
  });
  afterEach(() => wechat.close());

  const account = () => ({ baseUrl: `${wechat.origin}/prefix`, token: wechat.token });

  it('sends the trimmed token, and no header for a blank one', async () => {
    await client.notifyLifecycle('start', { ...account(), token: ' bot-token ' });
    await client.notifyLifecycle('stop', { ...account(), token: '  ' });
    expect(wechat.calls.map(({ headers }) => headers.authorization)).toEqual([
      'Bearer bot-token',
      undefined,
    ]);
    expect(wechat.calls[0]!.headers).toMatchObject({
      authorizationtype: 'ilink_bot_token',
      'content-type': 'application/json',
    });
  });

  it('keeps the position when a poll ends without news', async () => {
    const request = { ...account(), get_updates_buf: '0' };
    expect(await client.getUpdates({ ...request, timeoutMs: 20 })).toEqual({
      ret: 0,
      msgs: [],
      get_updates_buf: '0',
    });
    const stop = new AbortController();
    const polling = client.getUpdates({ ...account(), abortSignal: stop.signal });
    stop.abort(new Error('the channel stops'));
    expect(await polling).toEqual({ ret: 0, msgs: [] });
  });

  it('reports a refused notice with its code', async () => {
    wechat.answers.set('notifystart', { ret: -7, errmsg: 'busy' });
    wechat.answers.set('notifystop', { ret: -7 });
    await expect(client.notifyLifecycle('start', account())).rejects.toThrow(
      'notifyStart ret=-7 errmsg=busy',
    );
    await expect(client.notifyLifecycle('stop', account())).rejects.toThrow(/ret=-7 errmsg=$/);
  });

  it('asks for the status of a login below the prefix of the address', async () => {
    const urls: string[] = [];
    const answers = [new Response('{"status":"scaned"}'), new Response('', { status: 502 })];
    const recording = new IlinkClient({
      fetch: async (url) => {
        urls.push((url as URL).href);
        return answers.shift()!;
      },
      appVersion: '1.2.3',
      log: silentLogger,
    });
    const base = 'https://wechat.example/gateway';
    expect(await recording.pollQRStatus(base, 'a&b=c', '12')).toMatchObject({ status: 'scaned' });
    await expect(recording.pollQRStatus(base, 'code')).rejects.toThrow(
      /^Failed to poll QR status: 502/,
    );
    expect(urls).toEqual([
      `${base}/ilink/bot/get_qrcode_status?qrcode=a%26b%3Dc&verify_code=12`,
      `${base}/ilink/bot/get_qrcode_status?qrcode=code`,
    ]);
  });

  describe('with its file server', () => {
    const cdn = () =>
      new CdnMedia({ fetch, log: silentLogger, cdnBaseUrl: `${wechat.origin}/c2c` });
    const key = Buffer.from('00112233445566778899aabbccddeeff', 'hex');

    it.each([
      ['raw bytes', key],
      ['hexadecimal digits', Buffer.from(key.toString('hex').toUpperCase())],
    ])('decrypts with a key of %s', async (_form, encodedKey) => {
      const content = Buffer.from('a picture');
      wechat.files.set('ref&1', encryptAesEcb(content, key));
      const aesKey = encodedKey.toString('base64');
      const { cdnBaseUrl } = cdn();
      const bytes = await cdn().downloadAndDecryptBuffer('ref&1', aesKey, cdnBaseUrl, 'image');
      expect(bytes).toEqual(content);
    });

    it.each([
      [24, Buffer.alloc(24)],
      [32, Buffer.alloc(32, 'x')],
    ])('refuses a key of %i other bytes', (length, bad) => {
      expect(() => cdn().parseAesKey(bad.toString('base64'))).toThrow(`got ${length} bytes`);
    });

    it('says what the server answered', async () => {
      const url = `${wechat.origin}/c2c/download?encrypted_query_param=gone`;
      await expect(cdn().fetchCdnBytes(url, 'image')).rejects.toThrow(
        'image: CDN download 404 Not Found body=no such file',
      );
    });

    it.each(['http://127.0.0.1:1/x', 'https://weixin.qq.com.evil.example/x', 'file:///etc/passwd'])(
      'never loads %s',
      async (url) => {
        const unused = () => expect.unreachable();
        const guarded = new CdnMedia({
          fetch: unused,
          log: silentLogger,
          cdnBaseUrl: 'https://cdn.weixin.qq.com/c2c',
        });
        await expect(guarded.fetchCdnBytes(url, 'image')).rejects.toThrow('Refused');
      },
    );
  });
});
