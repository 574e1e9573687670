import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { SESSIONS_PATH } from '#shared/cloud-sessions/protocol.ts';
import { DEVICE_SOCKET_PATH } from '#shared/device-sync/gateway-frames.ts';
import { STANDARD_INDUSTRY_CODE } from '#shared/industry-editions/records.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import type { PhoneAccess, PhonePairing } from '#shared/phone/access.ts';
import { ScriptedRunner } from '#services/local-backend/sessions/test-runner.ts';
import { openMappedSocket, startTestBackend } from '#services/local-backend/test-backend.ts';
import { eventually } from '#test/eventually.ts';
import { expectAccessible } from './accessibility.ts';
import { Person } from './person.ts';
import { connectPhone, openPhone, Tunnel } from './phone.ts';

const pictures = process.env.SCREENSHOTS;

async function showPhone(page: Page, name: string): Promise<void> {
  if (pictures) await page.screenshot({ path: `${pictures}/phone-${name}.png` });
  await expectAccessible(page, name);
}

/** Starts the services for a user who is signed in, and returns a function that calls them. */
async function startServices() {
  const backend = await startTestBackend({ taskRunner: new ScriptedRunner() });
  onTestFinished(() => backend.close());
  const own = backend.signIn().accessToken;
  const call = async <Answer>(
    method: string,
    path: string,
    body?: object,
    accessToken = own,
  ): Promise<Answer> => {
    const response = await backend.fetch(serviceOrigins.api + path, {
      method,
      headers: { authorization: `Bearer ${accessToken}`, 'idempotency-key': path },
      body: body && JSON.stringify(body),
    });
    expect(response.status).toBe(200);
    return (await response.json()) as Answer;
  };
  const connectComputer = async (name: string, connectable: boolean) => {
    const address = serviceOrigins.api + DEVICE_SOCKET_PATH;
    const socket = await openMappedSocket(backend.addressMap, address, own);
    const description = { id: name, name, platform: 'linux', version: '1', connectable };
    socket.send(JSON.stringify({ type: 'register', device: description }));
    return socket;
  };
  return { backend, call, connectComputer };
}

test('a phone runs a task in the background', async () => {
  const { backend, call, connectComputer } = await startServices();
  const prompt = [{ type: 'text', text: 'Compare the offers for the summer party' }];
  await call('POST', SESSIONS_PATH, { prompt });
  const tunnel = await new Tunnel().open();
  const access = { isOpen: true, address: tunnel.address };
  const { localAddress } = await call<PhoneAccess>('PATCH', '/phone/v1/access', access);
  tunnel.target = localAddress!;

  const { id, link } = await call<PhonePairing>('POST', '/phone/v1/pairings');
  const page = await openPhone('dark');
  const show = (name: string) => showPhone(page, name);
  await page.goto(tunnel.address);
  await page.getByText(/^This phone is not connected/).waitFor();
  // The link opens in the same tab.
  await page.goto(link);
  const request = await page.getByText('Allow this phone on your computer').innerText();
  const { digits = '' } = await call<PhonePairing>('GET', `/phone/v1/pairings/${id}`);
  expect(request).toContain(`show ${digits}.`);
  await show('waiting');
  await call('POST', `/phone/v1/pairings/${id}/decision`, { isAllowed: true });

  await connectComputer('Desk', true);
  await connectComputer('Laptop', false);
  await page.getByRole('link', { name: 'New task' }).tap();
  await page.getByRole('textbox', { name: 'Message' }).fill('Book a room');
  // The phone unloads a page that is in the background.
  await page.reload();
  await page.getByRole('combobox', { name: 'Computer' }).selectOption('Laptop');
  await show('computers');
  await page.getByRole('button', { name: 'Send' }).tap();
  await page
    .getByRole('status')
    .getByText(/^Remote access is off/)
    .waitFor();
  expect(await page.getByRole('textbox', { name: 'Message' }).inputValue()).toBe('Book a room');
  await page.getByRole('link', { name: 'All tasks' }).tap();

  await page.getByRole('link', { name: /^Compare the offers/ }).waitFor();
  await show('tasks');
  await page.getByRole('link', { name: /^Compare the offers/ }).tap();
  const write = async (text: string) => {
    await page.getByRole('textbox', { name: 'Message' }).fill(text);
    await page.getByRole('button', { name: 'Send' }).tap();
  };
  await write('run host I have found three offers.');
  await page.getByText('The agent asks for your approval').waitFor();
  await show('approval');
  await page.getByRole('button', { name: 'Approve', exact: true }).tap();
  await page.getByText('Ihavefoundthreeoffers.').waitFor();
  await write('host');
  await page.getByRole('button', { name: 'Deny', exact: true }).tap();
  await page.getByText(/^Denied: .*a\.org/).waitFor();
  await write('**Good**');
  await page.locator('strong', { hasText: /^Good$/ }).waitFor();
  await write('ask');
  await page.getByRole('checkbox', { name: 'Red' }).tap();
  await show('question');
  await page.getByRole('button', { name: 'Answer' }).tap();
  await page.getByRole('textbox', { name: /^Why/ }).fill('It is warm');
  await page.getByRole('button', { name: 'Answer' }).tap();
  await eventually(() => page.getByRole('button', { name: 'Stop' }).isVisible()).toBe(false);
  await write('wait');
  await page.getByRole('button', { name: 'Stop' }).tap();
  await eventually(() => page.getByRole('button', { name: 'Stop' }).isVisible()).toBe(false);
  await show('conversation');

  // The port stays open for somebody else.
  const others = backend.signIn(backend.accounts.identities[1]).accessToken;
  await call('PATCH', '/phone/v1/access', { isOpen: true }, others);
  await call('PATCH', '/phone/v1/access', { isOpen: false });
  await page.getByText(/^This phone is not connected/).waitFor();
  await call('PATCH', '/phone/v1/access', { isOpen: true });
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await page.locator('strong', { hasText: /^Good$/ }).waitFor();

  // A computer may return only after 38 seconds, and reports its tasks a little later.
  const refusals = [...Array.from({ length: 38 }, () => 503), 404];
  await page.route('**/api/messages', (route) => {
    const status = refusals.shift();
    return status ? route.fulfill({ status, json: { code: 'DEVICE_OFFLINE' } }) : route.continue();
  });
  await page.clock.install();
  await write('**Late**');
  const answers = page.locator('strong', { hasText: /^Late$/ });
  await eventually(async () => {
    await page.clock.runFor(1000);
    return answers.count();
  }).toBe(1);
});

test('a phone that unloads its page before the answer arrives sends its message once', async () => {
  const { backend, call, connectComputer } = await startServices();
  const tunnel = await new Tunnel().open();
  const access = { isOpen: true, address: tunnel.address };
  tunnel.target = (await call<PhoneAccess>('PATCH', '/phone/v1/access', access)).localAddress!;
  const { id, link } = await call<PhonePairing>('POST', '/phone/v1/pairings');
  const page = await openPhone();
  await page.goto(link);
  await page.getByText('Allow this phone on your computer').waitFor();
  await call('POST', `/phone/v1/pairings/${id}/decision`, { isAllowed: true });
  const message = page.getByRole('textbox', { name: 'Message' });
  const send = page.getByRole('button', { name: 'Send' });

  const asked: unknown[] = [];
  const desk = await connectComputer('Desk', true);
  desk.on('message', (data: Buffer) => {
    const { method, params } = JSON.parse(data.toString()) as { method?: string; params: object };
    if (method === 'createSession') asked.push({ ...params, context: undefined });
  });
  await page.getByRole('link', { name: 'New task' }).tap();
  await message.fill('Invite the guests');
  await send.tap();
  await eventually(() => asked.length).toBe(1);
  await page.reload();
  expect(await message.inputValue()).toBe('Invite the guests');
  await send.tap();
  await eventually(() => asked.length).toBe(2);
  expect(asked[1]).toEqual(asked[0]);

  const prompt = [{ type: 'text', text: 'Compare the offers' }];
  await call('POST', SESSIONS_PATH, { prompt });
  await page.getByRole('link', { name: 'All tasks' }).tap();
  await page.reload();
  await page.getByRole('link', { name: /^Compare the offers/ }).tap();
  const countPrompts = () => backend.sessions.list('local')[0]!.turn.prompts.size;
  // The answer never arrives.
  await page.route('**/api/messages', (route) => void route.fetch(), { times: 1 });
  await message.fill('Order the best');
  await send.tap();
  await eventually(countPrompts).toBe(2);
  await page.reload();
  await page.getByText('Orderthebest').waitFor();
  expect(await message.inputValue()).toBe('');
  await message.fill('Order the best');
  await send.tap();
  await eventually(countPrompts).toBe(3);
});

const person = new Person();
const { device } = person;

test('a phone follows and continues the tasks of a computer, whatever happens to the connection', async () => {
  onTestFinished(() => device.dispose());
  await device.startServices();
  await device.startApplication();
  await device.signIn();
  const tunnel = await new Tunnel().open();
  const page = await connectPhone(person, tunnel);
  const show = (name: string) => showPhone(page, name);

  const words = Array.from({ length: 200 }, (_, index) => `word${index}`).join(' ');
  const command = {
    name: 'Bash',
    input: { command: 'touch approved', description: 'Make a file' },
  };
  await device.control('answers', [
    { toolCalls: [command] },
    { text: words, pause: 50 },
    { toolCalls: [{ name: 'Write', input: { file_path: 'report.txt', content: 'Done' } }] },
    { text: 'Goodbye' },
    {
      toolCalls: [
        { name: 'Bash', input: { command: 'touch denied', description: 'Move the old files' } },
      ],
    },
    { text: 'As you wish' },
    {
      toolCalls: [
        {
          name: 'mcp__nk-builtin__nk__action',
          input: { key: 'nuvikwork.settings.about', action: 'open' },
        },
      ],
    },
    { text: 'There you are' },
    { text: 'Dear neighbours' },
    { text: ['Half', ' an answer'], end: 'hang' },
  ]);
  await person.startTask('Make a file');
  await page.getByRole('link', { name: /^Make a file/ }).tap();
  await page.getByText('Make a file').last().waitFor();
  await page.getByRole('button', { name: 'Approve', exact: true }).tap();
  for (let cut = 1; cut <= 10; cut++) {
    await page.getByText(`word${cut * 12}`).waitFor();
    if (cut % 2 === 0) await device.control('cut-connections', {});
    else tunnel.cut();
  }
  const write = async (text: string) => {
    await page.getByRole('textbox', { name: 'Message' }).fill(text);
    tunnel.cut();
    await page.getByRole('button', { name: 'Send' }).tap();
  };
  await page.getByText('word199').waitFor();
  await write('Thank you');
  await page.getByRole('button', { name: 'Approve', exact: true }).tap();
  await page.getByText('Goodbye').waitFor();
  await person.sees('Goodbye');
  const conversation = await page.getByRole('region', { name: 'Conversation' }).innerText();
  expect(conversation.match(/word\d+/g)).toEqual(words.split(' '));
  expect(conversation.match(/Thank you/g)).toHaveLength(1);
  expect((await person.reads()).match(/Thank you/g)).toHaveLength(1);
  await write('Tidy up');
  await page.getByRole('button', { name: 'Deny', exact: true }).tap();
  await page.getByText(/^Denied: .*Move the old files/).waitFor();
  await page.getByText('As you wish').waitFor();
  await write('Show me the version');
  await page.getByText(/^Open “Settings/).waitFor();
  await show('open-page');
  await page.getByRole('button', { name: 'Approve', exact: true }).tap();
  await page.getByText('There you are').waitFor();
  await person.sees('Data folder');
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'File: report.txt' }).tap();
  expect(readFileSync(await (await download).path(), 'utf8')).toBe('Done');
  await page.getByText('Feedback', { exact: true }).tap();
  await page.getByText(/^This is only saved on your computer/).waitFor();
  await page.getByRole('textbox', { name: /^What went well/ }).fill('It was quick.');
  await page.getByRole('button', { name: 'Save' }).tap();
  await page.getByText(/^Your feedback is saved on your computer/).waitFor();
  await show('feedback');
  await person.button('Unread notifications: 1').click();
  await person.page.getByRole('heading', { name: /^A phone is connected/ }).waitFor();
  await expectAccessible(person.page, 'notifications');

  await page.getByRole('link', { name: 'All tasks' }).tap();
  await show('list');
  await page.getByRole('link', { name: 'New task' }).tap();
  const message = page.getByRole('textbox', { name: 'Message' });
  await message.fill('Invite the neighbours');
  await show('new-task');
  const { target } = tunnel;
  tunnel.target = 'http://127.0.0.1:1';
  tunnel.cut();
  await page.getByRole('button', { name: 'Send' }).dblclick();
  await page.getByText(/^Your computer is not connected/).waitFor();
  await show('new-task-offline');
  expect(await message.inputValue()).toBe('Invite the neighbours');
  tunnel.target = target;
  await page.getByText('Dear neighbours').waitFor();
  await page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'hidden' });
  await show('started-task');
  expect(await message.inputValue()).toBe('');
  await page.getByRole('textbox', { name: /^What went well/ }).fill('It was slow.');
  // The result arrives while another task is open.
  await page.evaluate(() => {
    document.querySelector<HTMLElement>('#feedback button')!.click();
    location.hash = '';
  });
  await page.getByRole('link', { name: /^Make a file/ }).waitFor();
  expect(await page.getByRole('listitem').count()).toBe(2);
  await page.getByRole('link', { name: /^Make a file/ }).tap();
  await eventually(() => page.getByRole('button', { name: 'Save' }).isEnabled()).toBe(true);
  expect(await page.getByPlaceholder(/^What went well/).inputValue()).toBe('');

  await write('And now?');
  await page.getByText('Half an').waitFor();
  // The answer to the new task was read on the phone.
  expect(await person.page.getByText('new result', { exact: true }).count()).toBe(0);
  device.application.kill('SIGKILL');
  await device.startApplication();
  await page.getByText(/^Interrupted/).waitFor();
  expect(await page.getByText('And now?').count()).toBe(1);

  const choose = (industryCode: string) =>
    device.rpc.industryEditions.select.mutate({ industryCode });
  await choose('ecommerce');
  await page.reload();
  await page.getByText(/belongs to another line of work/).waitFor();
  await choose(STANDARD_INDUSTRY_CODE);
  await page.getByText(/^Interrupted/).waitFor();

  await person.openSettings('Phone');
  await expectAccessible(person.page, 'phone-settings');
  const setPolicy = (policy: object) => {
    const value = { agent: { policy } };
    return device.control('configuration', { namespace: 'client-config', key: 'profile', value });
  };
  await setPolicy({ remoteControlDisabled: true });
  await person.sees('Your organisation does not allow remote access.');
  await page.getByText('Reconnecting…').waitFor();
  await setPolicy({});
  await page.getByText('Reconnecting…').waitFor({ state: 'detached' });
  await person.button(/^Remove/).click();
  await person.button('Remove').click();
  await page.getByText(/^This phone is not connected/).waitFor();
});
