import { screen, waitFor, within } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { Emitter } from '#shared/async/emitter.ts';
import { defaultFeatureFlags } from '#shared/feature-flags.ts';
import { IM_ENTRY_PLATFORMS } from '#shared/im-channels/hidden-platforms.ts';
import type { PairingEntry, PairingRequestEntry } from '#shared/im-channels/pairing.ts';
import ChannelsPage from './channels-page.tsx';

const request: PairingRequestEntry = {
  channelId: 'slack',
  conversationId: 'D1',
  conversationType: 'direct',
  conversationName: 'Ann',
  senderName: 'Ann',
  senderId: 'U1',
  messageContent: 'Hello?',
  timestamp: 0,
  bindingKey: 'direct:U1',
  bindingKeyKind: 'staffId',
  requestId: 'r1',
  requestRevision: 2,
  requestTimestamp: 0,
};

const person: PairingEntry = {
  id: 'p1',
  channelId: 'slack',
  bindingKey: 'direct:U1',
  conversationType: 'direct',
  subjectName: 'Ann',
  createdAt: new Date(0),
  isPaired: true,
  isOwnAccount: false,
};

/** Opens the page with Slack in the given state, and records what it changes. */
async function openPage(
  slack: { status: 'unconfigured' | 'connected' | 'failed'; error?: string },
  procedures: TestProcedures = {},
) {
  const calls: [string, unknown][] = [];
  const record = (name: string) => (input: unknown) => void calls.push([name, input]);
  const page = await renderScreen(<ChannelsPage />, {
    'channels.getAllStatuses': () => ({ slack: { ...slack, isEnabled: true } }),
    'channels.getAvailability': () => ({ reasons: {}, withoutServers: [] }),
    'channels.refreshAvailability': () => {},
    'channels.getHiddenChannels': () => IM_ENTRY_PLATFORMS.filter((id) => id !== 'slack'),
    'channels.statusChanges': function* () {},
    'channels.restart'(input) {
      record('restart')(input);
      return 'connecting';
    },
    'channels.delete': record('delete'),
    'settings.getFeatureFlags': () => defaultFeatureFlags,
    'chats.hasPendingPairings': () => false,
    'channelPairing.listPairings': () => [],
    'app.trackChannelEvent': record('track'),
    ...procedures,
  });
  await screen.findByRole('list', { name: 'Your chat apps' });
  return { ...page, calls, record };
}

it('lists a chat app whose servers are unknown only if it has been set up', async () => {
  const reasons = { tamblo: 'No servers.', lark: 'No servers.' };
  await openPage(
    { status: 'connected' },
    {
      'channels.getHiddenChannels': () => [],
      'channels.getAllStatuses': () => ({ lark: { status: 'stopped', isEnabled: true } }),
      'channels.getAvailability': () => ({ reasons, withoutServers: Object.keys(reasons) }),
    },
  );
  screen.getByText('Lark');
  screen.getByText('Slack');
  expect(screen.queryByText('Tamblo')).toBeNull();
});

it('says why a chat app is not connected, and connects it again', async () => {
  const { user, calls } = await openPage({ status: 'failed', error: 'The token was revoked.' });
  screen.getByText('Slack is not connected. The token was revoked.');
  await user.click(screen.getByRole('button', { name: 'Connect again' }));
  await screen.findByText('Slack is connecting again.');
  expect(calls).toEqual([['restart', { channelId: 'slack' }]]);
});

it('approves the request that the user has seen', async () => {
  const waiting = [request];
  const decisions: unknown[] = [];
  const { user, calls } = await openPage(
    { status: 'connected' },
    {
      'chats.hasPendingPairings': () => true,
      'channelPairing.listPendingRequests': () => waiting,
      'channelPairing.approve'(input) {
        decisions.push(input);
        waiting.pop();
      },
    },
  );
  await user.click(await screen.findByRole('button', { name: 'Approve Ann' }));
  await waitFor(() => expect(screen.queryByText('Ann in Slack')).toBeNull());
  const { channelId, bindingKey, requestId, requestRevision } = request;
  expect(decisions).toEqual([{ channelId, bindingKey, requestId, requestRevision }]);
  await waitFor(() => expect(calls).toHaveLength(1));
  expect(calls[0]![1]).toMatchObject({ channel_id: 'slack', source: 'settings' });
});

it('leads the keyboard from a decided request to the next one, and then on', async () => {
  const waiting = ['Ann', 'Bob'].map((name) => ({
    ...request,
    requestId: name,
    conversationName: name,
  }));
  const { user } = await openPage(
    { status: 'connected' },
    {
      'chats.hasPendingPairings': () => waiting.length > 0,
      'channelPairing.listPendingRequests': () => waiting,
      'channelPairing.approve': () => void waiting.shift(),
    },
  );
  (await screen.findByRole('button', { name: 'Approve Ann' })).focus();
  await user.keyboard('{Enter}');
  await waitFor(() => expect(document.activeElement?.textContent).toContain('Bob in Slack'));
  await user.tab();
  await user.tab();
  await user.keyboard('{Enter}');
  await waitFor(() => expect(document.activeElement?.textContent).toBe('Your chat apps'));
});

it('lists somebody who pairs with a code while the page is open', async () => {
  const changed = new Emitter<object>();
  vi.stubGlobal('desktopApi', { onPendingPairingUpdated: changed.on });
  onTestFinished(() => void vi.unstubAllGlobals());
  const paired = [{ ...person, subjectName: 'Ann' }];
  await openPage({ status: 'connected' }, { 'channelPairing.listPairings': () => paired });
  await screen.findByText('Ann');
  paired.push({ ...paired[0]!, id: 'p2', subjectName: 'Bob' });
  changed.emit({});
  await waitFor(() => expect(screen.queryByText('Bob')).not.toBeNull());
});

it('marks an account as the user’s own only after a question', async () => {
  const people: PairingEntry[] = [
    { ...person, isPaired: false, latestWords: 'Hello\u200b\nthere' },
    { ...person, id: 'p2', conversationType: 'group', subjectName: 'Sales' },
  ];
  const { user, calls, record } = await openPage(
    { status: 'connected' },
    {
      'channelPairing.listPairings': () => people,
      'channelPairing.setOwnAccount'(input) {
        record('own')(input);
        people[0] = { ...people[0]!, isOwnAccount: !people[0]!.isOwnAccount };
      },
    },
  );
  await screen.findByText(/treats you as a guest/);
  await user.click(await screen.findByRole('button', { name: 'This is me: Ann' }));
  const question = await screen.findByRole('alertdialog');
  within(question).getByText(/last wrote: “Hello\\u{200b} there”/);
  expect(calls).toEqual([]);
  await user.click(within(question).getByRole('button', { name: 'This is me' }));
  await screen.findByText('You, in Slack');
  expect(screen.queryByText(/treats you as a guest/)).toBeNull();
  await user.click(screen.getByRole('button', { name: 'Not me: Ann' }));
  await screen.findByText('Person in Slack');
  const account = { channelId: 'slack', bindingKey: 'direct:U1' };
  expect(calls).toEqual([
    ['own', { ...account, isOwn: true }],
    ['own', { ...account, isOwn: false }],
  ]);
  // Nobody has approved Ann, and a group is nobody.
  expect(screen.queryByRole('button', { name: 'Remove Ann' })).toBeNull();
  expect(screen.queryByRole('button', { name: 'This is me: Sales' })).toBeNull();
});

it('keeps somebody whom the platform could not remove', async () => {
  const { user, calls } = await openPage(
    { status: 'connected' },
    {
      'channelPairing.listPairings': () => [
        { ...person, conversationType: 'group', subjectName: 'Sales' },
      ],
      'channelPairing.unpair': () => ({ success: false, error: 'Slack refused' }),
    },
  );
  await user.click(await screen.findByRole('button', { name: 'Remove Sales' }));
  const question = await screen.findByRole('alertdialog');
  await user.click(within(question).getByRole('button', { name: 'Remove' }));
  await screen.findByText('Slack refused');
  await waitFor(() => expect(calls).toHaveLength(1));
  expect(calls[0]![1]).toMatchObject({ result: 'failure', error: 'Slack refused' });
});

it('points to the Slack token that is wrong, before and after asking Slack', async () => {
  const saved: unknown[] = [];
  const { user } = await openPage(
    { status: 'unconfigured' },
    {
      'channels.getSlackConfig': () => null,
      'channels.getSlackAppManifest': () => ({ manifest: 'name: Agent', createAppUrl: '' }),
      'channels.saveSlackConfig'(input) {
        saved.push(input);
        return saved.length === 1
          ? { success: false, error: 'Slack does not know this token.', field: 'appToken' }
          : { success: true, teamName: 'Acme', botName: 'Agent' };
      },
    },
  );
  await user.click(screen.getByRole('button', { name: 'Set up Slack' }));
  const botToken = await screen.findByLabelText('Bot User OAuth Token');
  const connect = screen.getByRole('button', { name: 'Connect' });
  await user.type(botToken, 'xapp-1');
  await user.click(connect);
  expect(screen.getAllByRole('alert')).toHaveLength(2);
  expect(saved).toEqual([]);

  await user.clear(botToken);
  await user.type(botToken, ' xoxb-1 ');
  await user.type(screen.getByLabelText('App-Level Token'), 'xapp-1');
  await user.click(connect);
  await screen.findByText('Slack does not know this token.');
  await user.click(connect);
  await screen.findByText('Connected to Acme. Write to “Agent” there.');
  const tokens = { botToken: 'xoxb-1', appToken: 'xapp-1' };
  expect(saved[0]).toEqual({ enabled: true, accessPolicy: 'pairing', ...tokens });
  expect(screen.queryByRole('dialog')).toBeNull();
});

it('keeps another dialog open when the answer to a cancelled one arrives', async () => {
  let finish = (): void => {};
  const { user } = await openPage(
    { status: 'unconfigured' },
    {
      'channels.getHiddenChannels': () =>
        IM_ENTRY_PLATFORMS.filter((id) => id !== 'slack' && id !== 'wecom-bot'),
      'channels.getSlackConfig': () => null,
      'channels.getSlackAppManifest': () => ({ manifest: 'name: Agent', createAppUrl: '' }),
      'channels.saveSlackConfig': () =>
        new Promise((resolve) => {
          finish = () => resolve({ success: true, teamName: 'Acme', botName: 'Agent' });
        }),
      'channels.getWecomBotConfig': () => null,
      'channels.startWecomBotQr': () => new Promise(() => {}) as never,
    },
  );
  await user.click(screen.getByRole('button', { name: 'Set up Slack' }));
  await user.type(await screen.findByLabelText('Bot User OAuth Token'), 'xoxb-1');
  await user.type(screen.getByLabelText('App-Level Token'), 'xapp-1');
  await user.click(screen.getByRole('button', { name: 'Connect' }));
  await user.click(screen.getByRole('button', { name: 'Cancel' }));
  await user.click(screen.getByRole('button', { name: /^Set up WeCom/ }));
  await user.click(await screen.findByRole('button', { name: 'Enter by hand' }));
  finish();
  await screen.findByText(/^Connected to Acme/);
  expect(screen.queryByRole('dialog', { name: 'WeCom' })).not.toBeNull();
});

it('leads on with Feishu once the bot is connected, and otherwise says why it is not', async () => {
  const states = [{ status: 'failed', error: 'The App Secret is wrong.' }, { status: 'connected' }];
  let feishu = { status: 'unconfigured' };
  const { user } = await openPage(
    { status: 'unconfigured' },
    {
      'channels.getHiddenChannels': () => IM_ENTRY_PLATFORMS.filter((id) => id !== 'feishu'),
      'channels.getAllStatuses': () => ({ feishu }) as never,
      'channels.getFeishuConfig': () => null,
      'channels.startFeishuRegistration': () => new Promise(() => {}) as never,
      'channels.saveFeishuConfig'() {
        feishu = states.shift()!;
        return { success: true };
      },
    },
  );
  await user.click(screen.getByRole('button', { name: 'Set up Feishu' }));
  await user.click(await screen.findByRole('button', { name: 'Enter by hand' }));
  await user.type(screen.getByLabelText('App ID'), 'cli_1');
  await user.type(screen.getByLabelText('App Secret'), 'wrong');
  const connect = screen.getByRole('button', { name: 'Connect' });
  await user.click(connect);
  const problem = await screen.findByRole('alert');
  expect(problem.textContent).toBe('The App Secret is wrong.');
  await user.click(connect);
  await screen.findByText(/^Feishu is connected/);
  await user.click(screen.getAllByRole('button', { name: 'Close' })[0]!);
  const more = await screen.findByRole('button', { name: 'More options for Feishu' });
  await waitFor(() => expect(document.activeElement).toBe(more));
});

it('has forgotten the settings of a removed chat app when it is set up again', async () => {
  let isSetUp = true;
  const { user } = await openPage(
    { status: 'unconfigured' },
    {
      'channels.getHiddenChannels': () => IM_ENTRY_PLATFORMS.filter((id) => id !== 'feishu'),
      'channels.getAllStatuses': () => ({
        feishu: { status: isSetUp ? 'connected' : 'unconfigured' },
      }),
      'channels.getFeishuConfig': () => (isSetUp ? { appId: 'cli_1' } : null),
      'channels.startFeishuRegistration': () => new Promise(() => {}) as never,
      'channels.delete': () => void (isSetUp = false),
    },
  );
  const choose = async (name: string): Promise<void> => {
    await user.click(await screen.findByRole('button', { name: 'More options for Feishu' }));
    await user.click(await screen.findByRole('menuitem', { name }));
  };
  await choose('Settings');
  await user.click(await screen.findByRole('button', { name: 'Cancel' }));
  await choose('Remove');
  const question = await screen.findByRole('alertdialog');
  await user.click(within(question).getByRole('button', { name: 'Remove' }));
  await user.click(await screen.findByRole('button', { name: 'Set up Feishu' }));
  await user.click(await screen.findByRole('button', { name: 'Enter by hand' }));
  expect(screen.getByLabelText<HTMLInputElement>('App ID').value).toBe('');
});

it('keeps the stored password of Teams, and asks before another gateway is used', async () => {
  const saved: unknown[] = [];
  const id = '1b2c3d4e-0000-4000-8000-000000000001';
  const { user } = await openPage(
    { status: 'unconfigured' },
    {
      'channels.getHiddenChannels': () => IM_ENTRY_PLATFORMS.filter((each) => each !== 'msteams'),
      'channels.getMSTeamsConfig': () => ({
        enabled: true,
        appId: id,
        credentialTenantId: id,
        hasPassword: true,
        autoApproveGroupAdmission: false,
      }),
      'channels.getMSTeamsSetUp': () => ({}),
      'channels.saveMSTeamsConfig'(input) {
        saved.push(input);
        return input.acceptedGateway
          ? { success: true }
          : { success: false, error: '', gatewayToAccept: 'teams.acme.example' };
      },
    },
  );
  await user.click(screen.getByRole('button', { name: 'Set up Microsoft Teams' }));
  await user.click(await screen.findByRole('button', { name: 'Save' }));
  await user.click(await screen.findByRole('button', { name: 'Use this gateway' }));
  await screen.findByText('Microsoft Teams is set up.');
  expect(saved).toHaveLength(2);
  expect(saved[1]).toMatchObject({
    keepExistingPassword: true,
    acceptedGateway: 'teams.acme.example',
  });
  expect(saved[1]).not.toHaveProperty('appPassword');
});

it('passes on the digits that WeChat asks for', async () => {
  const polls: unknown[] = [];
  const { user } = await openPage(
    { status: 'unconfigured' },
    {
      'channels.getHiddenChannels': () => IM_ENTRY_PLATFORMS.filter((id) => id !== 'weixin'),
      'channels.startWeixinQrLogin': () => ({ qrcode: 'q', qrImage: 'data:,' }),
      'channels.pollWeixinQrLogin'({ verifyCode }) {
        polls.push(verifyCode);
        return { status: verifyCode === '42' ? 'confirmed' : 'needVerifycode' };
      },
    },
  );
  await user.click(screen.getByRole('button', { name: 'Set up WeChat' }));
  await user.type(await screen.findByLabelText('Digits on your phone'), '41{Enter}');
  await waitFor(() => expect(polls).toEqual([undefined, '41']));
  const field = await screen.findByLabelText<HTMLInputElement>('Digits on your phone');
  await waitFor(() => expect(field.value).toBe(''));
  await user.type(await screen.findByLabelText('Digits on your phone'), '42{Enter}');
  await screen.findByText('WeChat is connected.');
});
