import { afterAll, expect, it } from 'vitest';
import { TeamsGatewayStandIn } from '#main/lib/im-channels/msteams/test/teams-gateway-stand-in.ts';
import { meetPerson } from '../meet-person.ts';

// Somebody who works with the agent from Microsoft Teams. A gateway on this machine takes the product's place.

const gateway = await TeamsGatewayStandIn.start();
const person = meetPerson();
const { device } = person;
Object.assign(device.variables, { NUVIKWORK_TEAMS_GATEWAY: gateway.origin });
afterAll(() => gateway.close());

interface CardContent {
  actions?: object[];
  /** Present on the offer of a file. */
  acceptContext?: object;
}

const say = (text: string) => gateway.deliver('activity', { text });
const listTexts = () => gateway.messages.map(({ text }) => text);
const findCard = (part: keyof CardContent) =>
  gateway.messages
    .flatMap(({ attachments }) => attachments.map(({ content }) => content as CardContent))
    .find((content) => content[part]);

it('connects a bot, and answers whoever has a pairing code', async () => {
  const { page } = person;
  const gate = { namespace: 'feature', key: 'msteams.visible', value: true };
  await device.control('configuration', gate);
  await person.openSettings('Chat apps');
  await person.button('Set up Microsoft Teams').click();
  await page.getByLabel('Microsoft App ID').fill('11111111-2222-3333-4444-555555555555');
  await page.getByLabel('App Tenant ID').fill('11111111-2222-3333-4444-666666666666');
  await page.getByLabel('Value of the client secret').fill('very-secret');
  await person.button('Connect').click();
  await expect.poll(() => gateway.connections).toBe(1);

  say('hello');
  await expect.poll(listTexts).toEqual([expect.stringContaining('pairing code')]);
  const { code } = await device.rpc.channelPairing.generateCode.mutate({ channelId: 'msteams' });
  say(code);
  await expect.poll(listTexts).toHaveLength(2);
  await device.control('answers', [{ text: ['Good morning, ', 'Ann.'], pause: 1500 }]);
  say('hello');
  await expect.poll(() => listTexts()[3]).toBe('Good morning,');
  await expect.poll(() => listTexts()[3]).toBe('Good morning, Ann.');
});

it('sends a file once the person has allowed it and accepted the file', async () => {
  const report = { file_path: 'report.txt', content: 'All is well\n' };
  const input = { files: [{ file_path: 'report.txt' }] };
  await device.control('answers', [
    { toolCalls: [{ name: 'Write', input: report }] },
    { toolCalls: [{ name: 'mcp__nk-builtin__nuvikwork_file_present_files', input }] },
    { text: 'Here it is.' },
  ]);
  say('Write the report');
  await expect.poll(() => findCard('actions')).toBeDefined();
  const [allow] = findCard('actions')!.actions!;
  gateway.deliver('invoke', { name: 'adaptiveCard/action', value: { action: allow } });

  await expect.poll(() => findCard('acceptContext')).toBeDefined();
  const { acceptContext: context } = findCard('acceptContext')!;
  const uploadUrl = 'https://office-my.sharepoint.com/upload';
  const uploadInfo = { uploadUrl, contentUrl: uploadUrl, uniqueId: '1', fileType: 'txt' };
  const value = { action: 'accept', context, uploadInfo };
  gateway.deliver('invoke', { name: 'fileConsent/invoke', value });
  await expect.poll(() => gateway.files).toEqual(['report.txt']);
  await expect.poll(listTexts).toContain('Here it is.');
});
