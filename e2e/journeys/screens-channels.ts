/* oxlint-disable vitest/expect-expect -- `expectScreen` holds the assertions */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, describe, it } from 'vitest';
import { SlackStandIn } from '#main/lib/im-channels/slack/test/slack-stand-in.ts';
import { meetPerson } from '../meet-person.ts';
import { expectScreenOf, wide } from '../screen-check.ts';

// Visits the screens of the chat apps. Servers on this machine take the places of Slack and WeCom.

const slack = await SlackStandIn.start();
const wecom = createServer((request, response) => {
  const scan = { scode: 'scan', auth_url: 'https://work.weixin.qq.com/ai/qc/scan?scode=scan' };
  const data = request.url?.startsWith('/generate') ? scan : { status: 'waiting' };
  response.setHeader('content-type', 'application/json').end(JSON.stringify({ data }));
});
await once(wecom.listen(0, '127.0.0.1'), 'listening');
const wecomAddress = `http://127.0.0.1:${(wecom.address() as AddressInfo).port}`;
afterAll(async () => {
  wecom.close().closeAllConnections();
  await slack.close();
});

const person = meetPerson();
const { device } = person;
Object.assign(device.variables, {
  NUVIKWORK_SLACK_ORIGIN: slack.origin,
  NUVIKWORK_WECOM_BOT_GENERATE_URL: `${wecomAddress}/generate`,
  NUVIKWORK_WECOM_BOT_QUERY_URL: `${wecomAddress}/query`,
});
const expectScreen = expectScreenOf(person);

async function openChannels(): Promise<void> {
  await person.openSettings('Chat apps');
  await person.page.getByRole('list', { name: 'Your chat apps' }).waitFor();
}

describe('every screen of the chat apps is accessible', () => {
  beforeAll(async () => {
    await person.page.setViewportSize(wide);
  });

  it('the set-up', async () => {
    const { page } = person;
    await openChannels();
    await expectScreen('channels-none');
    await person.button('Set up Feishu').click();
    await person.button('Enter by hand').click();
    await person.button('Connect').click();
    await expectScreen('channel-feishu');
    await person.button('Cancel').click();
    await person.button('Set up WeCom').click();
    await page.getByRole('img', { name: /^Code to scan/ }).waitFor();
    await expectScreen('channel-wecom-code');
    await person.button('Enter by hand').click();
    await expectScreen('channel-wecom');
    await person.button('Cancel').click();

    const gate = { namespace: 'feature', key: 'msteams.visible', value: true };
    await device.control('configuration', gate);
    await person.button('Set up Microsoft Teams').click();
    await person.button('Connect').click();
    await expectScreen('channel-teams');
    await person.button('Cancel').click();

    await person.button('Set up Slack').click();
    await page.getByLabel('Bot User OAuth Token').fill('xapp-1');
    await person.button('Connect').click();
    await expectScreen('channel-slack');
    await page.getByLabel('Bot User OAuth Token').fill(slack.botToken);
    await page.getByLabel('App-Level Token').fill(slack.appToken);
    await person.button('Connect').click();
    await person.sees('Connected to Office');
  });

  it('requests and conversations', async () => {
    const { page } = person;
    await slack.say('ann', 'Can you find the offer from Tea & Co?');
    await person.button('Approve ann').waitFor();
    await expectScreen('channel-requests');
    await device.control('answers', [{ text: 'Here it is: 15 a head, until Friday.' }]);
    await person.button('Approve ann').click();
    await person.button('Remove ann').waitFor();
    await person.button('More options for Slack').click();
    await page.getByRole('menuitem', { name: 'Invite somebody' }).click();
    await person.button('Copy the code').waitFor();
    await expectScreen('channel-invitation');
    await person.button('Close').click();
    await expectScreen('channels');
    await person.button(/^ann/).click();
    await person.sees('Here it is');
    await expectScreen('channel-conversation');
  });
});
