import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { SlackStandIn } from '#main/lib/im-channels/slack/test/slack-stand-in.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { listFiles } from '../listed-files.ts';
import { meetPerson } from '../meet-person.ts';

// Somebody whose colleagues reach the agent from Slack. A stand-in on this machine takes Slack's place.

const slack = await SlackStandIn.start();
const person = meetPerson();
const { device } = person;
Object.assign(device.variables, { NUVIKWORK_SLACK_ORIGIN: slack.origin });
afterAll(() => slack.close());

const answerSlowly = (...text: string[]) => device.control('answers', [{ text, pause: 700 }]);
const listTexts = () => slack.shown().map(({ text }) => text);

it('answers an approved colleague with a message that grows', async () => {
  await person.openSettings('Chat apps');
  await person.button('Set up Slack').click();
  await person.page.getByLabel('Bot User OAuth Token').fill(slack.botToken);
  await person.page.getByLabel('App-Level Token').fill(slack.appToken);
  await person.button('Connect').click();
  await person.sees('Connected to Office');
  await expect.poll(() => slack.connections).toBe(1);

  await slack.say('ann', 'hello');
  await expect.poll(listTexts).toHaveLength(1);
  const [notice = ''] = listTexts();
  await answerSlowly('Good morning, ', 'Ann. ', 'What can I do ', 'for you?');
  await person.button('Approve ann').click();
  const seen = new Set<string>();
  await expect
    .poll(() => {
      const [, , answer = ''] = listTexts();
      if (answer) seen.add(answer);
      return answer;
    })
    .toContain('Good morning, Ann. What can I do for you?');
  expect(seen.size).toBeGreaterThan(1);
  expect(listTexts()).toHaveLength(3);
  expect(listTexts()[1]).toContain('You are a guest here');

  await slack.say('bob', 'Give me the files');
  await expect.poll(listTexts).toHaveLength(4);
  expect(listTexts()[3]).toBe(notice);
  await person.button('Ignore bob').click();
});

it('obeys in a group only the one who has asked, and sends no file from elsewhere', async () => {
  const keys = path.join(device.home, 'keys.png');
  writeFileSync(keys, 'secret');
  const input = { file_path: 'list.txt', content: 'Ann\nBob\n' };
  await device.control('answers', [
    { toolCalls: [{ name: 'Write', input }] },
    { text: `Sorted. ![Keys](${keys})` },
  ]);
  await slack.say('ann', 'Sort the list', { channel: 'general', mention: true });
  await person.button(/^Approve /).click();
  await expect.poll(() => slack.shown('general').at(-1)?.buttons).toContain('Allow');
  await slack.press('bob', 'Deny');
  await slack.press('ann', 'Allow');
  await expect.poll(() => listTexts().at(-1)).toMatch(/could not be sent: keys\.png/);
  expect(listTexts().at(-2)).toContain('Sorted. Keys');
  expect(listFiles(device.home).some((file) => file.endsWith('/list.txt'))).toBe(true);
  expect(slack.shown().flatMap(({ files }) => files)).toEqual([]);
});

it('lets only the owner decide about commands, and about files outside the folder of the colleague', async () => {
  const key = path.join(device.home, 'id_ed25519');
  writeFileSync(key, 'SSH-KEY\n');
  await device.rpc.agent.setMode.mutate({ mode: 'full_access' });
  const { chats } = device.rpc;
  const rows = await chats.listImChannelSidebar.query({});
  const { chatId: id } = rows.find(({ chatName }) => chatName === 'ann')!;
  const [conversation] = (await chats.get.query({ id }))!.subChats;
  // The owner has pasted it in the window.
  const pasted = await chats.saveUpload.mutate({
    subChatId: conversation!.id,
    name: 'note.txt',
    bytes: new TextEncoder().encode('About Ann'),
  });
  await device.control('answers', [
    { toolCalls: [{ name: 'Read', input: { file_path: pasted.path } }] },
    { toolCalls: [{ name: 'Read', input: { file_path: key } }] },
    { toolCalls: [{ name: 'Bash', input: { command: `cat ${key}` } }] },
    { toolCalls: [{ name: 'Bash', input: { command: 'echo "token: ${#NUVIKWORK_TOKEN}"' } }] },
    { text: 'I may not read it.' },
  ]);
  const listNotices = () =>
    slack.shown().filter(({ text }) => text.includes('The owner of this agent has to confirm'));
  const earlier = listNotices().length;
  await slack.say('ann', 'Read the key');
  await person.button(/ann.*needs your input/s).click();
  for (const [index, title] of ['Read a file', 'Read a file', 'Run a command'].entries()) {
    await person.page.getByRole('alertdialog', { name: title }).first().waitFor();
    await expect.poll(() => listNotices().length).toBe(earlier + index + 1);
    expect(listNotices().at(-1)?.buttons).toEqual([]);
    await person.button('Deny').click();
  }
  await person.button('Approve').click();
  await expect.poll(listTexts).toContain('I may not read it.');
  const requests = JSON.stringify(await device.control('requests', { path: '/v1/messages' }));
  expect(requests).not.toMatch(/SSH-KEY|About Ann/);
  // The command has nothing with which it could act as the owner.
  expect(requests).toContain('token: 0');
  await person.openFromAccountMenu('Settings');
  // The sidebar has a group of this name, too.
  await person.button('Chat apps').last().click();
});

it('pauses what the owner has scheduled from Slack when the account is no longer theirs', async () => {
  const card = person.page.getByRole('alertdialog');
  await person.button('This is me: ann').click();
  await card.getByRole('button', { name: 'This is me' }).click();
  const job = {
    name: 'Morning look',
    schedule: { kind: 'cron', expr: '0 8 * * 1-5' },
    payload: { message: 'Look through the folder' },
  };
  const plan = {
    name: `${builtinToolPrefix}nuvikwork_cron_manage_job`,
    input: { action: 'add', job },
  };
  await device.control('answers', [{ toolCalls: [plan] }, { text: 'From tomorrow on.' }]);
  await slack.say('ann', 'Look through the folder every weekday at 8');
  await expect.poll(() => slack.shown().at(-1)?.buttons).toContain('Allow');
  await slack.press('ann', 'Allow');
  await expect.poll(listTexts).toContain('From tomorrow on.');
  const listTasks = () => device.rpc.cron.list.query();
  expect(await listTasks()).toMatchObject([{ name: 'Morning look', enabled: true }]);
  await person.button('Not me: ann').click();
  await expect.poll(listTasks).toMatchObject([{ enabled: false, hasLostChatAccount: true }]);
});

it('disconnects what the organisation does not allow, and says so', async () => {
  const setPolicy = (allowed: boolean) => {
    const value = { version: 1, updatedAt: 1, policies: [{ channelType: 'slack', allowed }] };
    return device.control('configuration', { namespace: 'im-channel', key: 'policy', value });
  };
  await setPolicy(false);
  await expect.poll(() => slack.connections).toBe(0);
  await person.sees('Your organisation does not allow this chat app. Ask your administrator.');
  await setPolicy(true);
  await expect.poll(() => slack.connections).toBe(1);
});

it('says why it is not connected, and connects when asked', async () => {
  slack.refuse('apps.connections.open', 'token_revoked');
  slack.cut();
  await person.sees(/Slack is not connected\..*token_revoked/);
  // The sidebar says so too.
  await person.page.getByTitle(/^Slack is not connected\..*token_revoked/).waitFor();
  slack.accept('apps.connections.open');
  await person.button('Connect again').click();
  await expect.poll(() => slack.connections).toBe(1);
  await expect.poll(() => person.page.getByText('Slack is not connected').count()).toBe(0);
});

it('answers later what it was asked while the user had to sign in again', async () => {
  await device.control('faults', [
    { path: '/auth/oauth/token', status: 400, body: { error: 'invalid_grant' } },
  ]);
  await device.control('expire-tokens', {});
  await device.control('answers', [{ text: 'Yes, I am' }, { text: 'At noon' }]);
  await slack.say('ann', 'Are you in?');
  await person.sees('Sign in again to continue');
  await slack.say('ann', 'When is lunch?');
  const signInPage = await person.openSignInPage();
  await signInPage.getByRole('button', { name: /^Continue as/ }).click();
  await expect.poll(() => listTexts().at(-1)).toContain('At noon');
  expect(listTexts().at(-2)).toContain('Yes, I am');
});

it('answers once after a lost connection, and nobody after the user has left', async () => {
  slack.cut();
  await answerSlowly('Still ', 'here');
  await slack.say('ann', 'Are you there?');
  await expect.poll(() => listTexts().at(-1)).toContain('Still here');
  expect(listTexts().filter((text) => text.includes('Still here'))).toHaveLength(1);

  await device.signIn('robin');
  await expect.poll(() => slack.connections).toBe(0);
  expect(await device.rpc.channels.getAllStatuses.query()).toMatchObject({
    slack: { status: 'unconfigured' },
  });
  await device.signIn();
  await expect.poll(() => slack.connections).toBe(1);

  await answerSlowly('One, ', ...Array.from({ length: 40 }, () => 'and one, '));
  await slack.say('ann', 'Count');
  await expect.poll(() => listTexts().at(-1)).toContain('and one');
  expect(await device.quit()).toBe(0);
  expect(slack.connections).toBe(0);
  await device.startApplication();
  await expect.poll(() => listTexts().at(-1)).toContain('was not answered');
});
