import { afterAll, expect, it } from 'vitest';
import { SlackStandIn } from '#main/lib/im-channels/slack/test/slack-stand-in.ts';
import { meetPerson } from '../meet-person.ts';

// Somebody who continues a task of the desktop from Slack. A stand-in on this machine takes Slack's place.

const slack = await SlackStandIn.start();
const person = meetPerson();
const { device } = person;
Object.assign(device.variables, { NUVIKWORK_SLACK_ORIGIN: slack.origin });
afterAll(() => slack.close());

const lastAnswer = () => slack.shown().at(-1)?.text ?? '';

it('pairs with a code that the agent got, and continues a task from Slack', async () => {
  const { botToken, appToken } = slack;
  await device.rpc.channels.saveSlackConfig.mutate({ enabled: true, botToken, appToken });
  await expect.poll(() => slack.connections).toBe(1);
  const input = {
    key: 'nuvikwork.channels.slack.pairing',
    action: 'execute',
    params: { action: 'generateCode' },
  };
  await device.control('answers', [
    { toolCalls: [{ name: 'mcp__nk-builtin__nk__action', input }] },
    { text: 'Send this code to the bot' },
  ]);
  await person.startTask('Let me write to you from Slack');
  await person.button('Approve').click();
  await person.sees('Send this code to the bot');
  const requests = await device.control('requests', { path: '/v1/messages' });
  // The requests also contain longer ids, whose middle can look like a code.
  const pattern = /(?<![\w-])[2-9A-Z]{4}-[2-9A-Z]{4}-[2-9A-Z]{4}(?![\w-])/;
  const [code] = pattern.exec(JSON.stringify(requests)) ?? [];

  await slack.say('ann', code!);
  await expect.poll(lastAnswer).toContain('Paired');
  await slack.say('ann', '/bind 1');
  await expect.poll(lastAnswer).toContain('Only the owner of this agent');
  const { listPairings, setOwnAccount } = device.rpc.channelPairing;
  const [{ channelId, bindingKey } = { channelId: '', bindingKey: '' }] = await listPairings.query(
    {},
  );
  await setOwnAccount.mutate({ channelId, bindingKey, isOwn: true });
  await slack.say('ann', '/bind 1');
  await expect.poll(lastAnswer).toContain('Connected');
  await device.control('answers', [{ text: 'I know what we spoke about' }]);
  await slack.say('ann', 'Do you remember?');
  await expect.poll(lastAnswer).toContain('I know what we spoke about');
  await person.sees('Do you remember?');
});

it('shows in the open chat what is written after a new beginning', async () => {
  await slack.say('ann', '/unbind');
  await expect.poll(lastAnswer).toContain('no longer connected');
  await device.control('answers', [{ text: 'In our own chat again' }, { text: 'Something new' }]);
  await slack.say('ann', 'The old topic');
  await expect.poll(lastAnswer).toContain('In our own chat again');
  const [chat] = await device.rpc.chats.listImChannelSidebar.query({});
  const sidebar = person.page.getByRole('navigation', { name: 'Sidebar' });
  await sidebar.getByText(chat!.chatName!, { exact: true }).click();
  await person.sees('The old topic');

  await slack.say('ann', '/new');
  await expect.poll(lastAnswer).toContain('Starting a new conversation');
  await slack.say('ann', 'A fresh start');
  await expect.poll(lastAnswer).toContain('Something new');
  await person.sees('A fresh start');
  expect(await person.reads()).not.toContain('The old topic');
});

it('refuses to go on once the organisation has closed the chat app', async () => {
  const value = {
    version: 1,
    updatedAt: 1,
    policies: [{ channelType: 'slack', allowed: false }],
  };
  await device.control('configuration', { namespace: 'im-channel', key: 'policy', value });
  await expect.poll(() => slack.connections).toBe(0);
  await person.composer.fill('And now?');
  await person.composer.press('Enter');
  await person.sees('this conversation cannot go on');
});
