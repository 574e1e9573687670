import { afterAll, expect, it } from 'vitest';
import { WecomBotStandIn } from '#main/lib/im-channels/wecom/test/bot-stand-in.ts';
import { delay } from '#shared/async/abort.ts';
import { IlinkStandIn } from '#main/lib/im-channels/weixin/test/ilink-stand-in.ts';
import { listFiles } from '../listed-files.ts';
import { meetPerson } from '../meet-person.ts';

// Somebody who reaches the agent from WeChat and from WeCom. Stand-ins on this machine take their places.

const wechat = await IlinkStandIn.start();
const wecom = await WecomBotStandIn.start();
const person = meetPerson();
const { device } = person;
Object.assign(device.variables, {
  NUVIKWORK_WEIXIN_ORIGIN: wechat.origin,
  NUVIKWORK_WECOM_MCP_CONFIG_URL: `${wecom.origin}/no-tools`,
});
afterAll(async () => {
  await wechat.close();
  await wecom.close();
});

const answerSlowly = (...text: string[]) => device.control('answers', [{ text, pause: 700 }]);

it('answers a voice message on WeChat after a login with the phone', async () => {
  const code = { qrcode: 'code-1', qrcode_img_content: 'https://weixin.example/q/1' };
  wechat.answers.set('get_bot_qrcode', code);
  wechat.answers.set('get_qrcode_status', { status: 'need_verifycode' });
  await person.openSettings('Chat apps');
  await person.button('Set up WeChat').click();
  await person.page.getByRole('textbox').fill('42');
  wechat.answers.set('get_qrcode_status', { status: 'confirmed', bot_token: wechat.token });
  await person.page.keyboard.press('Enter');
  await expect.poll(() => wechat.waitingPolls).toBe(1);

  await answerSlowly('Tomorrow ', 'at nine.');
  wechat.send([{ type: 3, voice_item: { text: 'When is the meeting?' } }]);
  await expect.poll(() => wechat.shown()).toEqual(['Tomorrow at nine.']);
  // The indicator is renewed every few seconds, and ends with the answer.
  const typing = () => wechat.calls.filter(({ name }) => name === 'sendtyping');
  const readStatuses = () => typing().map(({ body }) => body.status);
  await expect.poll(() => readStatuses().join('')).toMatch(/^1+2$/);
});

it('answers on WeCom in a message that grows', async () => {
  await person.page.keyboard.press('Escape');
  await person.button('Set up WeCom').click();
  await person.button('Enter by hand').click();
  const { botId, secret, wsUrl } = wecom.config as Record<string, string>;
  await person.page.getByLabel('Bot ID').fill(botId!);
  await person.page.getByLabel('Secret').fill(secret!);
  await person.page.getByLabel('Connection address').fill(wsUrl!);
  await person.button('Connect').click();
  await expect.poll(() => wecom.connections).toBe(1);

  await answerSlowly('Good morning, ', 'Zhang San. ', 'What can I do ', 'for you?');
  wecom.say('hello');
  const seen = new Set<string>();
  await expect
    .poll(() => {
      wecom.shown.forEach((text) => seen.add(text));
      return wecom.shown;
    })
    .toEqual([
      expect.stringContaining('You are a guest here'),
      'Good morning, Zhang San. What can I do for you?',
    ]);
  expect(seen.size).toBeGreaterThan(3);
  await expect.poll(() => wecom.openStreams).toEqual([]);
});

it('makes a file for a member on WeCom only if the one who asked allows it', async () => {
  const input = { file_path: 'allowed.txt', content: 'Allowed' };
  const isMade = () => listFiles(device.home).some((file) => file.endsWith('/allowed.txt'));
  await device.control('answers', [
    { text: ['I create it.'], toolCalls: [{ name: 'Write', input }] },
    { text: ['It is ', 'there.'], pause: 700 },
    { text: ['What may I do?'] },
  ]);
  const group = { chattype: 'group', chatid: 'team' };
  const shows = (text: string) => expect.poll(() => wecom.shown.join('\n')).toContain(text);
  wecom.say('@Agent Create the file', group);
  await shows(input.file_path);
  wecom.say('@Agent yes', { ...group, from: { userid: 'lisi' } });
  await shows('- lisi: "yes"');
  expect(isMade()).toBe(false);

  // An answer counts only after a time in which people can have read the question.
  await delay(2000);
  wecom.say('@Agent yes', group);
  await shows('It is there.');
  expect(isMade()).toBe(true);
  await shows('What may I do?');
  await expect.poll(() => wecom.openStreams).toEqual([]);
});
