import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { GoogleStandIn } from '#main/lib/app-connectors/google-worker/test/google-stand-in.ts';
import { letAgentCall } from '../agent-calls.ts';
import { meetPerson } from '../meet-person.ts';

// Somebody whose mail and calendar are at Google. A stand-in on this machine takes Google's place.

const report = {
  id: 'msg-report',
  from: 'Wang Fang <wang@example.com>',
  to: 'ann@example.com',
  subject: '季度报告',
  body_text: '请查收附件。',
  message_id: '<report@example.com>',
};

const google = await GoogleStandIn.start({ messages: [report] });
const person = meetPerson();
const { device } = person;
Object.assign(device.variables, { NUVIKWORK_GOOGLE_ORIGIN: google.origin });
afterAll(() => google.close());

const service = 'google';
const gmail = '/gmail/v1/users/me';
const downloads = path.join(device.home, 'Downloads');
mkdirSync(downloads, { recursive: true });
google.answer(`GET ${gmail}/messages/${report.id}/attachments/a1`, () => ({
  body: { size: 6, data: Buffer.from('内容').toString('base64url') },
}));

const call = (tool: string, input: object) => ({
  name: 'mcp__nk-builtin__nuvikwork_mcp_tool_call',
  input: { toolName: `Google__${tool}`, arguments: input },
});

const listWorkers = () =>
  device.processes().filter(({ command }) => command.includes('google-connector-worker'));

it('lets the agent work with mail and calendar, before and after a restart', async () => {
  expect(listWorkers()).toEqual([]);
  const client = { clientId: 'own-client', clientSecret: 'own-secret' };
  await device.rpc.accountConnectors.saveClient.mutate({ service, client });
  await device.rpc.accountConnectors.connect.mutate({ service });

  const found = await letAgentCall(
    person,
    'Found it',
    call('gmail_search', { query: 'from:wang' }),
  );
  expect(found).toContain('季度报告');
  const attachment = { message_id: report.id, attachment_id: 'a1' };
  await letAgentCall(person, 'Saved it', call('gmail_download_attachment', attachment));
  const [file = ''] = readdirSync(downloads);
  expect(readFileSync(path.join(downloads, file), 'utf8')).toBe('内容');

  const draft = { to: report.from, body: '谢谢，已收到。', replyToMessageId: report.id };
  await letAgentCall(person, 'Drafted it', call('gmail_create_draft', draft));
  expect(google.received(`POST ${gmail}/drafts`)).toHaveLength(1);

  await device.quit();
  await device.startApplication();
  const meeting = {
    summary: '季度会议',
    start: '2027-01-11T10:00',
    end: '2027-01-11T11:00',
    attendees: ['wang@example.com'],
  };
  await device.control('answers', [
    { toolCalls: [call('calendar_create_event', meeting)] },
    { text: 'Booked it' },
  ]);
  await person.startTask('Book it');
  const card = person.page.getByRole('alertdialog');
  await card.getByText('wang@example.com').first().waitFor();
  await card.getByText('季度会议').first().waitFor();
  await person.button('Approve').click();
  await person.sees('Booked it');
  expect(google.received('POST /calendar/v3/calendars/primary/events')).toHaveLength(1);
});

it('refreshes an expired sign-in once for two calls, and leaves no worker after the sign-out', async () => {
  google.expireTokens();
  const refreshes = google.refreshes;
  const calls = [call('gmail_list_labels', {}), call('calendar_list_calendars', {})];
  await letAgentCall(person, 'Listed them', ...calls);
  expect(google.refreshes).toBe(refreshes + 1);
  expect(listWorkers()).toHaveLength(1);
  await device.rpc.accountConnectors.disconnect.mutate({ service });
  await expect.poll(listWorkers).toEqual([]);
});
