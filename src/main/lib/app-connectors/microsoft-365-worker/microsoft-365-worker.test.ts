import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Event, Message } from '@microsoft/microsoft-graph-types';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { microsoft365SubConnectors } from '#shared/app-connectors/microsoft-365-tools.ts';
import { isInternalWorkerTool, workerTools } from '#shared/app-connectors/worker-protocol.ts';
import { type ConnectedWorker, connectWorker, signIn } from './test/connect-worker.ts';
import type { SeededMessage } from './test/graph-stand-in.ts';
import { MicrosoftStandIn, standInAccount } from './test/microsoft-stand-in.ts';

const budget = Buffer.from('姓名,金额\n李伟,100\n');

const messages: SeededMessage[] = [1, 2, 3].map((number) => ({
  id: `message-${number}`,
  subject: `季度预算 ${number}`,
  from: { emailAddress: { name: '王芳', address: 'fang@contoso.example' } },
  toRecipients: [{ emailAddress: { address: standInAccount } }],
  receivedDateTime: `2026-12-0${number}T08:00:00Z`,
  isRead: false,
  hasAttachments: number === 1,
  bodyPreview: '请查收',
  body: { contentType: 'text', content: '请查收附件。' },
  files: number === 1 ? [{ name: '预算.csv', content: budget }] : [],
}));

let directory: string;
let standIn: MicrosoftStandIn;
let worker: ConnectedWorker;

beforeEach(async () => {
  directory = await mkdtemp(path.join(tmpdir(), 'microsoft-365-'));
  standIn = await MicrosoftStandIn.start({ messages: structuredClone(messages) });
  worker = await connectWorker(standIn, { downloadsDir: directory });
});

afterEach(async () => {
  await worker.close();
  standIn.close();
  await rm(directory, { recursive: true });
});

async function callOk(name: string, input?: object): Promise<string> {
  const { text, isError } = await worker.call(name, input);
  if (isError) throw new Error(text);
  return text;
}

function readId(text: string): string {
  return /^id: (.+)$/m.exec(text)?.[1] ?? '';
}

it('offers exactly the published tools', async () => {
  const { tools } = await worker.client.listTools();
  const names = tools.map(({ name }) => name).filter((name) => !isInternalWorkerTool(name));
  const published = Object.values(microsoft365SubConnectors).flatMap((group) => Object.keys(group));
  expect(names.toSorted()).toEqual(published.toSorted());
});

describe('the sign-in', () => {
  it('is kept over a restart and ends with the sign-out', async () => {
    expect(await signIn(standIn, worker)).toEqual({ success: true, account: standInAccount });
    const consume = { consume: true };
    const token = await worker.callInternal(workerTools.EXPORT_AUTH_SNAPSHOT, consume);
    expect(token).toMatchObject({ accountHint: standInAccount, dirty: true });
    expect(await worker.callInternal(workerTools.EXPORT_AUTH_SNAPSHOT, consume)).toMatchObject({
      dirty: false,
    });
    await worker.close();

    worker = await connectWorker(standIn, { token });
    expect(await worker.callInternal(workerTools.GET_AUTH_STATE)).toEqual({
      signedIn: true,
      account: standInAccount,
    });
    expect(await callOk('ms_mail_search')).toContain('季度预算 1');

    await worker.callInternal(workerTools.LOGOUT);
    expect(await worker.callInternal(workerTools.EXPORT_AUTH_SNAPSHOT)).toMatchObject({
      msalTokenCache: '',
      selectedAccount: null,
      dirty: true,
    });
    expect((await worker.call('ms_mail_search')).text).toContain('not signed in');
  });

  it('renews an expired token once for two calls', async () => {
    standIn.tokenLifetimeSeconds = 60;
    await signIn(standIn, worker);
    standIn.tokenLifetimeSeconds = 3600;
    standIn.expireTokens();
    await Promise.all([
      callOk('ms_mail_search'),
      callOk('ms_mail_read', { message_id: 'message-1' }),
    ]);
    expect(standIn.refreshes).toBe(1);
  });

  it('renews a token once that the service refuses early', async () => {
    await signIn(standIn, worker);
    standIn.expireTokens();
    await Promise.all([
      callOk('ms_mail_search'),
      callOk('ms_mail_read', { message_id: 'message-1' }),
    ]);
    expect(standIn.refreshes).toBe(1);
  });

  it('asks the user to sign in again after the grant was revoked', async () => {
    await signIn(standIn, worker);
    standIn.isGrantRevoked = true;
    standIn.expireTokens();
    const result = await worker.call('ms_mail_search');
    expect(result).toMatchObject({ isError: true, text: expect.stringContaining('sign in again') });
    expect(
      await worker.callInternal(workerTools.GET_AUTH_STATE, { forceRefresh: true }),
    ).toMatchObject({ signedIn: false });
  });

  it('says that a proxy and not Microsoft has refused it', async () => {
    standIn.intercept = ({ path: target }) =>
      target.endsWith('/token')
        ? { status: 403, headers: { Server: 'Gatekeeper' }, body: '<h1>Blocked</h1>' }
        : undefined;
    const { error } = await signIn(standIn, worker);
    expect(error).toMatch(/A proxy or firewall answered \(it calls itself "Gatekeeper"\)/);
  });

  it.each([
    ['another state', { code: 'code', state: 'other' }, 'does not belong'],
    ['a refusal', { error: 'access_denied', errorDescription: 'The user declined' }, 'declined'],
    ['an unknown code', { code: 'unknown' }, 'code verifier does not match'],
  ])('fails with %s', async (_case, callback, message) => {
    const redirectUri = 'http://localhost:4711/callback';
    const { state } = await worker.callInternal(workerTools.START_PKCE, { redirectUri });
    const result = await worker.callInternal(workerTools.COMPLETE_PKCE, { state, ...callback });
    expect(result).toEqual({ success: false, error: expect.stringContaining(message) });
  });
});

describe('mail', () => {
  beforeEach(() => signIn(standIn, worker));

  it('finds messages page by page', async () => {
    const first = await callOk('ms_mail_search', { text: '预算' });
    expect(first).toContain('季度预算 2');
    expect(first).not.toContain('季度预算 3');
    const [, page] = /page "(.+?)"/.exec(first) ?? [];
    const second = await callOk('ms_mail_search', { text: '预算', page });
    expect(second).toContain('季度预算 3');
    expect(second).not.toContain('There is more');
    // The name of a page belongs to one tool.
    expect((await worker.call('ms_calendar_list_events', { page })).text).toContain('Start again');
  });

  it('saves attachments under their names without replacing files', async () => {
    await writeFile(path.join(directory, '预算.csv'), 'mine');
    const text = await callOk('ms_mail_save_attachments', { message_id: 'message-1' });
    const file = path.join(directory, '预算 (1).csv');
    expect(text).toBe(`Saved ${file}`);
    expect(await readFile(file)).toEqual(budget);
    expect(await readdir(directory)).toHaveLength(2);
  });

  it('drafts a reply with a Chinese subject and a large attachment, describes and sends it', async () => {
    const file = path.join(directory, '报告.bin');
    const content = Buffer.alloc(9_000_000, 'report');
    await writeFile(file, content);
    let interruptions = 1;
    standIn.intercept = ({ method, headers }) => {
      const isSecondPart = method === 'PUT' && !headers['content-range']?.startsWith('bytes 0-');
      if (isSecondPart && interruptions-- > 0) throw new Error('Cut the connection');
      return undefined;
    };
    const draft = await callOk('ms_mail_draft_reply', {
      message_id: 'message-1',
      subject: '回复：预算已批准',
      body: '你好，\n已批准 <全部>。',
      attachments: [file],
    });
    expect(standIn.graph.sent).toEqual([]);
    const conversation = { conversation_id: 'conversation-1' };
    expect(await callOk('ms_mail_read_conversation', conversation)).toContain('This is a draft.');

    const call = { tool: 'ms_mail_send_draft', arguments: { draft_id: readId(draft) } };
    expect(await worker.callInternal(workerTools.DESCRIBE_CALL, call)).toMatchObject({
      recipients: ['王芳 <fang@contoso.example>'],
      titles: ['回复：预算已批准'],
      attachments: ['报告.bin'],
    });
    await callOk(call.tool, call.arguments);
    const [sent] = standIn.graph.sent;
    expect(sent?.subject).toBe('回复：预算已批准');
    expect(sent?.body?.content).toBe(
      '<html><body><div>你好，<br>已批准 &#60;全部&#62;。</div><br><p>请查收附件。</p></body></html>',
    );
    expect(sent?.files?.[0]?.content.equals(content)).toBe(true);
  });

  it('leaves no draft behind if an attachment fails', async () => {
    const file = path.join(directory, 'report.txt');
    await writeFile(file, 'report');
    standIn.intercept = ({ path: target }) =>
      target.endsWith('/attachments')
        ? { status: 413, body: { error: { code: 'ErrorMessageSizeExceeded', message: 'Too big' } } }
        : undefined;
    const input = { to: ['a@b.example'], subject: 'Report', body: '', attachments: [file] };
    expect(await worker.call('ms_mail_send', input)).toEqual({
      isError: true,
      text: 'Microsoft 365 answered 413 (ErrorMessageSizeExceeded): Too big',
    });
    expect(standIn.graph.messages).toHaveLength(3);
    expect(standIn.graph.sent).toEqual([]);
  });

  it('moves many messages and names those that failed', async () => {
    const ids = ['message-1', 'gone', 'message-3'];
    const text = await callOk('ms_mail_move', { message_ids: ids, folder: 'archive' });
    expect(text).toMatch(/^E-mails moved: 2\nFailed: 1 of 3\ngone: /);
    const folders = standIn.graph.messages.map(({ parentFolderId }) => parentFolderId);
    expect(folders).toEqual(['archive', undefined, 'archive']);
  });
});

describe('Microsoft Graph', () => {
  beforeEach(() => signIn(standIn, worker));

  it('gets the time that it asks for, and a clear error if that is too long', async () => {
    const delays = ['2', '600'];
    standIn.intercept = ({ path: target }) => {
      const delay = target.endsWith('/messages') ? delays.shift() : undefined;
      return delay ? { status: 429, headers: { 'Retry-After': delay }, body: {} } : undefined;
    };
    const { text, isError } = await worker.call('ms_mail_search');
    expect(worker.waits).toEqual([2000]);
    expect(isError).toBe(true);
    expect(text).toContain('try again in 600 seconds');
  });

  it('is named if it cannot be reached, also when the token has to be renewed', async () => {
    standIn.close();
    const { text } = await worker.call('ms_mail_search');
    expect(text).toBe('graph.microsoft.com cannot be reached (ECONNREFUSED)');
    const state = await worker.callInternal(workerTools.GET_AUTH_STATE, { forceRefresh: true });
    expect(state).toEqual({
      signedIn: true,
      account: standInAccount,
      error: 'login.microsoftonline.com cannot be reached (ECONNREFUSED)',
    });
  });

  it.each([
    ['its answer is lost', undefined],
    ['the server has failed', { status: 504 }],
  ])('says that a change may have taken effect if %s', async (_case, answer) => {
    standIn.intercept = ({ method, path: target }) => {
      if (method !== 'POST' || !target.endsWith('/me/events')) return undefined;
      if (!answer) throw new Error('Cut the connection');
      return answer;
    };
    const meeting = { subject: '例会', start: '2027-01-04T10:00', end: '2027-01-04T11:00' };
    const { text } = await worker.call('ms_calendar_create_event', meeting);
    expect(text).toContain('took effect before you repeat it');
    expect(standIn.requests.filter(({ method }) => method === 'POST')).toHaveLength(2);
  });

  it('names the group that it has opened if the message cannot be sent', async () => {
    standIn.intercept = ({ path: target }) => {
      if (/\/(?:me|chats)$/.test(target)) return { body: { id: 'group-1' } };
      return target.endsWith('/messages') ? { status: 403 } : undefined;
    };
    const to = ['fang@contoso.example', 'bob@contoso.example'];
    const { text } = await worker.call('ms_teams_send_chat_message', { to, text: '你好' });
    expect(text).toContain('group-1');
  });

  it('never sees an id as a part of the path', async () => {
    const { text } = await worker.call('ms_mail_read', { message_id: '..' });
    expect(text).toContain('is not the id');
    await worker.call('ms_mail_read', { message_id: '../../users/boss/messages/1?x=1' });
    expect(standIn.requests.at(-1)?.query.size).toBe(1);
  });
});

it('books a meeting with people and repeats it', async () => {
  await signIn(standIn, worker);
  const meeting = {
    subject: '预算会议',
    start: '2026-12-28T09:30',
    end: '2026-12-28T10:00',
    attendees: ['fang@contoso.example'],
    repeat: { every: 'week', count: 3 },
  };
  const call = { tool: 'ms_calendar_create_event', arguments: meeting };
  expect(await worker.callInternal(workerTools.DESCRIBE_CALL, call)).toMatchObject({
    recipients: meeting.attendees,
    content: '2026-12-28 09:30 – 2026-12-28 10:00\nRepeats: weekly, interval 1 on monday, 3 times',
  });
  const text = await callOk(call.tool, meeting);
  expect(text).toContain('the invitations were sent');
  const timeZone = Intl.DateTimeFormat().resolvedOptions().timeZone;
  expect(standIn.graph.events[0]).toMatchObject({
    subject: '预算会议',
    start: { dateTime: '2026-12-28T09:30:00', timeZone },
    recurrence: {
      pattern: { type: 'weekly', interval: 1, daysOfWeek: ['monday'] },
      range: { type: 'numbered', numberOfOccurrences: 3, startDate: '2026-12-28' },
    },
  } satisfies Event);
  expect(await callOk('ms_calendar_list_events')).toContain('预算会议');

  // Where the colleagues are, it is Monday already.
  await callOk(call.tool, {
    ...meeting,
    start: '2026-12-28T00:30+14:00',
    end: '2026-12-28T01:00+14:00',
  });
  expect(standIn.graph.events[1]?.recurrence).toMatchObject({
    pattern: { daysOfWeek: ['sunday'] },
    range: { startDate: '2026-12-27' },
  });
});

it('finds the time that is free for everybody whose calendar can be read', async () => {
  await signIn(standIn, worker);
  const span = (start: string, end: string) => ({
    start: { dateTime: new Date(start).toISOString().slice(0, -1), timeZone: 'UTC' },
    end: { dateTime: new Date(end).toISOString().slice(0, -1), timeZone: 'UTC' },
  });
  const free: Event = { ...span('2040-01-02T11:00', '2040-01-02T12:00'), showAs: 'free' };
  standIn.graph.events.push(...Array.from({ length: 500 }, () => free), {
    ...span('2040-01-02T09:00', '2040-01-02T11:00'),
    showAs: 'busy',
  });
  const busy = { status: 'busy', ...span('2040-01-02T12:00', '2040-01-02T17:30') };
  const value = [
    { scheduleId: 'fang@contoso.example', scheduleItems: [busy] },
    { scheduleId: 'bob@elsewhere.example', error: { message: 'Not found' } },
  ];
  standIn.intercept = ({ path: target }) =>
    target.endsWith('/getSchedule') ? { body: { value } } : undefined;
  const attendees = value.map(({ scheduleId }) => scheduleId);
  const query = { start: '2040-01-02', end: '2040-01-02', attendees };
  expect(await callOk('ms_calendar_find_time', query)).toBe(
    [
      '2040-01-02T11:00 to 2040-01-02T12:00',
      '2040-01-02T17:30 to 2040-01-02T18:00',
      'Not considered, because their calendars cannot be read: bob@elsewhere.example',
    ].join('\n'),
  );
});

describe('files', () => {
  beforeEach(() => signIn(standIn, worker));

  it.each([
    ['small', 1000],
    ['large', 10_000_000],
  ])('uploads and downloads a %s file', async (_size, length) => {
    const file = path.join(directory, '合同 #1.bin');
    const content = Buffer.alloc(length, '合同');
    await writeFile(file, content);
    const uploaded = await callOk('ms_files_upload', { file_path: file });
    const downloaded = await callOk('ms_files_download', { item: readId(uploaded) });
    const copy = path.join(directory, '合同 #1 (1).bin');
    expect(downloaded).toContain(copy);
    expect((await readFile(copy)).equals(content)).toBe(true);
  });

  it.each([
    ['offer.docx', 1000, 'rename'],
    ['offer.docx', 1000, 'replace'],
    ['film.mp4', 10_500_000, 'rename'],
  ])(
    'uploads %s of %d bytes once although the last answer is lost (%s)',
    async (name, size, mode) => {
      const file = path.join(directory, name);
      await writeFile(file, Buffer.alloc(size));
      const names = () => standIn.graph.files.map((item) => item.name);
      let isLost = false;
      standIn.intercept = (request) => {
        const isLast = (request.headers['content-range'] ?? '-999/').includes(`-${size - 1}/`);
        // The address of a finished upload is gone.
        if (isLost && request.path.startsWith('/transfer/')) return { status: 404 };
        if (isLost || request.method !== 'PUT' || !isLast) return undefined;
        isLost = true;
        standIn.graph.answer(request);
        // SharePoint adds its own properties to Office documents.
        standIn.graph.files[0]!.size = size + 100;
        return { status: 504 };
      };
      const input = { file_path: file, if_exists: mode };
      expect(await callOk('ms_files_upload', input)).toContain(`uploaded as ${name}.`);
      expect(names()).toEqual([name]);

      // A second upload is a new file, unless it replaces the first.
      standIn.intercept = () => undefined;
      if (mode !== 'rename') return;
      await callOk('ms_files_upload', input);
      expect(names()).toEqual([name, name.replace('.', ' 1.')]);
      const refused = await worker.call('ms_files_upload', { ...input, if_exists: 'fail' });
      expect(refused).toMatchObject({
        isError: true,
        text: expect.stringContaining('409') as string,
      });
      expect(names()).toHaveLength(2);
      standIn.intercept = ({ method }) => (method === 'PUT' ? { status: 409 } : undefined);
      expect(await worker.call('ms_files_upload', input)).toMatchObject({ isError: true });
    },
  );

  it.each([
    ['预算', Buffer.from([0xd4, 0xa4, 0xcb, 0xe3])],
    ['Grüße aus München', Buffer.from('Grüße aus München', 'latin1')],
  ])('reads "%s" in an older encoding', async (text, content) => {
    const size = content.length;
    standIn.graph.files.push({ id: 'old', name: 'old.txt', size, file: {}, content });
    expect(await callOk('ms_files_read', { item: 'old' })).toBe(text);
  });
});

it('searches all areas at once and says which one failed', async () => {
  await signIn(standIn, worker);
  const hit = { hitId: 'message-1', resource: messages[0] as Message, summary: '<c0>预算</c0>' };
  standIn.intercept = ({ path: target }) =>
    target.endsWith('/$batch')
      ? {
          body: {
            responses: [
              { id: '1', status: 403, body: { error: { code: 'Forbidden', message: 'No' } } },
              { id: '0', status: 200, body: { value: [{ hitsContainers: [{ hits: [hit] }] }] } },
            ],
          },
        }
      : undefined;
  const text = await callOk('ms_search_everything', { text: '预算', areas: ['mail', 'files'] });
  expect(text).toMatch(
    /^## E-mails\n季度预算 1[^]*id: message-1\n预算\n\n## Files\nNot searched: /,
  );
});
