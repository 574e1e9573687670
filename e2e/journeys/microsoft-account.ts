import { readFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { MicrosoftStandIn } from '#main/lib/app-connectors/microsoft-365-worker/test/microsoft-stand-in.ts';
import { letAgentCall } from '../agent-calls.ts';
import { meetPerson } from '../meet-person.ts';

// Somebody whose mail and calendar are at Microsoft. A stand-in on this machine takes Microsoft's place.

const report = {
  id: 'message-report',
  subject: '季度报告',
  from: { emailAddress: { name: '王芳', address: 'fang@contoso.example' } },
  receivedDateTime: '2026-12-01T08:00:00Z',
  hasAttachments: true,
  body: { contentType: 'text' as const, content: '请查收附件。' },
  files: [{ name: '报告.txt', content: Buffer.from('内容') }],
};

const microsoft = await MicrosoftStandIn.start({ messages: [report] });
const person = meetPerson();
const { device } = person;
Object.assign(device.variables, { NUVIKWORK_MICROSOFT_ORIGIN: microsoft.origin });
afterAll(() => microsoft.close());

const service = 'microsoft';
const downloads = path.join(device.home, 'Downloads');

const call = (tool: string, input: object) => ({
  name: 'mcp__nk-builtin__nuvikwork_mcp_tool_call',
  input: { toolName: `Microsoft365__${tool}`, arguments: input },
});

const listWorkers = () =>
  device.processes().filter(({ command }) => command.includes('microsoft-365-connector-worker'));

it('lets the agent work with mail and calendar, before and after a restart', async () => {
  expect(listWorkers()).toEqual([]);
  await device.rpc.accountConnectors.saveClient.mutate({ service, client: { clientId: 'own-id' } });
  await device.rpc.accountConnectors.connect.mutate({ service });

  const found = await letAgentCall(person, 'Found it', call('ms_mail_search', {}));
  expect(found).toContain('季度报告');
  const { id } = report;
  await letAgentCall(person, 'Saved it', call('ms_mail_save_attachments', { message_id: id }));
  expect(readFileSync(path.join(downloads, '报告.txt'), 'utf8')).toBe('内容');

  const reply = { message_id: id, subject: '回复：季度报告', body: '谢谢，已收到。' };
  await letAgentCall(person, 'Drafted it', call('ms_mail_draft_reply', reply));
  expect(microsoft.graph.messages.map(({ subject }) => subject)).toContain(reply.subject);

  await device.quit();
  await device.startApplication();
  const meeting = {
    subject: '季度会议',
    start: '2027-01-11T10:00',
    end: '2027-01-11T11:00',
    attendees: ['fang@contoso.example'],
  };
  await device.control('answers', [
    { toolCalls: [call('ms_calendar_create_event', meeting)] },
    { text: 'Booked it' },
  ]);
  await person.startTask('Book it');
  const card = person.page.getByRole('alertdialog');
  await card.getByText('fang@contoso.example').first().waitFor();
  await card.getByText('季度会议').first().waitFor();
  await person.button('Approve').click();
  await person.sees('Booked it');
  expect(microsoft.graph.events).toHaveLength(1);
});

it('refreshes an expired sign-in once for two calls, and leaves no worker after the sign-out', async () => {
  microsoft.expireTokens();
  const { refreshes } = microsoft;
  const calls = [call('ms_mail_search', {}), call('ms_calendar_list_events', {})];
  await letAgentCall(person, 'Listed them', ...calls);
  expect(microsoft.refreshes).toBe(refreshes + 1);
  expect(listWorkers()).toHaveLength(1);
  await device.rpc.accountConnectors.disconnect.mutate({ service });
  await expect.poll(listWorkers).toEqual([]);
});
