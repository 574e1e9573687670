import { writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import type { gmail_v1 as Gmail } from '@googleapis/gmail';
import { expect, test } from 'vitest';
import { startTestWorker } from '../test/worker-client.ts';
import { compactHtml } from './compact-html.ts';
import { decodeHeaderText, encodeAddresses, splitAddresses } from './header-text.ts';
import { readBodies } from './message.ts';
import { buildMimeMessage } from './mime-message.ts';

const base = '/gmail/v1/users/me';
const encode = (text: string | Uint8Array) => Buffer.from(text).toString('base64url');
const decode = (text: string) => Buffer.from(text, 'base64url').toString();

const inbox = [
  {
    id: 'msg-report',
    from: '"王, 芳" <wang@example.com>',
    to: 'ann@example.com',
    subject: '季度报告',
    body_text: '请查收附件。',
    message_id: '<report@example.com>',
  },
];

test('builds a plain mail exactly, without a line for absent recipients', () => {
  const mail = { to: 'bob@example.com', subject: 'Lunch', body: 'At noon?' };
  expect(decode(buildMimeMessage(mail))).toBe(
    [
      'To: bob@example.com',
      'Subject: Lunch',
      'MIME-Version: 1.0',
      'Content-Type: text/plain; charset=UTF-8',
      '',
      'At noon?',
    ].join('\r\n'),
  );
});

test.each([{ to: 'a@b.c\r\nBcc: x@y.z' }, { cc: 'a@b.c\nX: y' }, { subject: 'a\rb' }])(
  'refuses a header of several lines: %o',
  (mail) => {
    expect(() => buildMimeMessage({ to: 'a@b.c', ...mail })).toThrow('single line');
  },
);

test('encodes text that is not ASCII in words that every program can read', () => {
  const subject = '关于第一季度销售业绩和明年预算安排的会议通知 😀'.repeat(3);
  const mail = decode(buildMimeMessage({ to: '"王, 芳" <w@x.y>, bob@x.y', subject, body: '好' }));
  expect(mail).toMatch(/^[\x20-\x7e\r\n]*$/);
  const [to, ...rest] = mail.split('\r\n');
  expect(decodeHeaderText(to ?? '')).toBe('To: 王, 芳 <w@x.y>, bob@x.y');
  expect(rest.every((line) => line.length <= 78 + 'Subject: '.length)).toBe(true);
  const [header = ''] = mail.slice(mail.indexOf('Subject: ')).split('\r\nMIME');
  expect(decodeHeaderText(header)).toBe(`Subject: ${subject}`);
});

test('takes no longer for the recipients of a mail that somebody has crafted', () => {
  const quotes = `"${String.raw`\"`.repeat(200_000)}`;
  expect(splitAddresses(`bob@x.y, ${quotes}`)).toEqual(['bob@x.y', quotes]);
  const blanks = `王${' '.repeat(200_000)}x`;
  expect(encodeAddresses(blanks)).toBe(blanks);
});

test('reads bodies in the character set that they are in', () => {
  const part = (data: Uint8Array) => ({
    payload: {
      mimeType: 'text/plain',
      headers: [{ name: 'content-type', value: 'text/plain; charset="GB2312"' }],
      body: { data: encode(data) },
    },
  });
  const gbk = Uint8Array.of(0xc4, 0xe3, 0xba, 0xc3);
  expect(readBodies(part(gbk)).plain).toBe('你好');
  expect(readBodies(part(Buffer.from('\u001B$BF|K\\\u001B(B'))).plain).toBe('日本');
  expect(readBodies(part(Buffer.from('你好'))).plain).toBe('你好');
});

test('reads the whole text of a mail in several parts, and no attached mail', () => {
  const text = (mimeType: string, content: string) => ({
    mimeType,
    body: { data: encode(content) },
  });
  const container = (mimeType: string, ...parts: Gmail.Schema$MessagePart[]) => ({
    mimeType,
    parts,
  });
  const read = (...parts: Gmail.Schema$MessagePart[]) =>
    readBodies({ payload: container('multipart/mixed', ...parts) });
  const [plain, html] = [text('text/plain', 'One'), text('text/html', '<p>Two</p>')];
  const picture = { mimeType: 'image/png', filename: 'a.png', body: { attachmentId: 'a' } };
  const both = container('multipart/alternative', plain, html);
  expect(read(plain, picture, plain)).toEqual({ plain: 'One\nOne', html: '' });
  expect(read(both, picture)).toEqual({ plain: 'One', html: '<p>Two</p>' });
  // A mailing list adds its footer as plain text.
  expect(read(html, plain)).toEqual({ plain: '', html: '<p>Two</p><pre>One</pre>' });
  const blank = container('multipart/alternative', text('text/plain', '\r\n'), html);
  expect(read(blank)).toEqual({ plain: '', html: '<p>Two</p>' });
  expect(read(html, container('message/rfc822', plain))).toEqual({ plain: '', html: '<p>Two</p>' });
});

test('tells a draft from an answer that was sent, however the agent reads it', async () => {
  const { call } = await startTestWorker({ seed: { messages: inbox } });
  const draft = { to: 'wang@example.com', body: 'Received.', replyToMessageId: 'msg-report' };
  await call('gmail_create_draft', draft);
  const { messages: found } = await call('gmail_search');
  const { id, threadId } = found.find((message: { isDraft?: true }) => message.isDraft) ?? {};
  const { threads } = await call('gmail_read_threads', { thread_ids: [threadId] });
  const readings = {
    search: found,
    threads: threads[0].messages,
    thread: (await call('gmail_read_thread', { threadId })).messages,
    batch: (await call('gmail_read_messages', { messageIds: ['msg-report', id] })).messages,
  };
  for (const [reading, messages] of Object.entries(readings)) {
    const drafts = messages.filter((message: { isDraft?: true }) => message.isDraft);
    expect.soft([messages.length, drafts], reading).toMatchObject([2, [{ id }]]);
  }
});

test('finds the other mails if one disappears meanwhile, as a draft does with each change', async () => {
  const { google, call } = await startTestWorker({ seed: { messages: inbox } });
  const { messageId } = await call('gmail_create_draft', { to: 'bob@example.com', body: 'Hi' });
  google.answer(`GET ${base}/messages/${messageId}`, () => ({ status: 404 }));
  expect(await call('gmail_search')).toMatchObject({ count: 1, messages: [{ id: 'msg-report' }] });
  google.answer(`GET ${base}/messages/${messageId}`, () => ({ status: 403 }));
  await expect(call('gmail_search')).rejects.toThrow('Gmail get message error 403');
});

test('says which mails nobody has answered: not with a draft, not the thanks before them, and no newsletter', async () => {
  const [ann, tom] = ['ann@example.com', 'tom@example.com'];
  const mail = (id: string, thread: string, from: string, label_ids = ['INBOX']) => ({
    id,
    thread_id: thread,
    from,
    to: from === ann ? tom : ann,
    subject: thread,
    body_text: id,
    label_ids,
  });
  const messages = [
    mail('question', 'asked', tom),
    mail('begun', 'asked', ann, ['DRAFT']),
    mail('first', 'answered', tom),
    mail('answer', 'answered', ann, ['SENT']),
    mail('earlier', 'asked again', tom),
    mail('reply', 'asked again', ann, ['SENT']),
    mail('again', 'asked again', tom),
    mail('news', 'newsletter', tom),
  ];
  const { google, call } = await startTestWorker({ seed: { messages } });
  const headers = [{ name: 'List-Unsubscribe', value: '<https://example.com>' }];
  google.answer(`GET ${base}/threads/newsletter`, () => ({
    body: { messages: [{ id: 'news', labelIds: ['INBOX'], payload: { headers } }] },
  }));
  const { messages: found } = await call('gmail_search');
  const unanswered = found.filter((message: { isUnanswered?: true }) => message.isUnanswered);
  expect(unanswered.map(({ id }: { id: string }) => id).toSorted()).toEqual(['again', 'question']);
});

test('finds a mail, drafts an answer in its thread, changes the draft and sends it', async () => {
  const { google, call, control } = await startTestWorker({ seed: { messages: inbox } });
  const { messages } = await call('gmail_search', { query: 'from:wang' });
  expect(messages).toMatchObject([
    { id: 'msg-report', from: '"王, 芳" <wang@example.com>', subject: '季度报告', isUnread: true },
  ]);
  const to = '"王, 芳" <wang@example.com>';
  const draft = { to, body: '谢谢，已收到。', replyToMessageId: 'msg-report' };
  const { draftId } = await call('gmail_create_draft', draft);
  const { drafts } = await call('gmail_list_drafts');
  expect(drafts).toMatchObject([{ id: draftId, to, subject: 'Re: 季度报告' }]);
  const change = { draftId, to, cc: 'bob@example.com', subject: 'Re: 季度报告', body: '已读。' };
  await call('gmail_update_draft', change);
  const described = await control('DESCRIBE_CALL', {
    tool: 'gmail_send_draft',
    arguments: { draftId },
  });
  expect(described).toMatchObject({
    recipients: ['"王, 芳" <wang@example.com>', 'bob@example.com'],
    titles: ['Re: 季度报告'],
    content: '已读。',
  });
  const sent = await call('gmail_send_draft', { draftId });
  expect(sent.threadId).toBe(messages[0].threadId);
  const updated = google.received(`PUT ${base}/drafts/${draftId}`)[0]?.body.message as {
    raw: string;
  };
  expect(decode(updated.raw)).toContain('In-Reply-To: <report@example.com>');
  expect(decode(updated.raw)).toMatch(/^From: .*ann@example\.com/);
});

test('sends and forwards attachments, and saves them', async () => {
  const { google, call, control, downloadsDir } = await startTestWorker({
    seed: { messages: inbox },
  });
  const file = path.join(downloadsDir, '预算 2027.csv');
  writeFileSync(file, '项目,金额');
  const mail = { to: 'bob@example.com', subject: '预算', body: '见附件', attachments: [file] };
  const sent = await call('gmail_send_email', mail);
  const forward = { messageIds: [sent.messageId], to: 'carl@example.com', body: '请看' };
  expect(await control('DESCRIBE_CALL', { tool: 'gmail_forward', arguments: forward })).toEqual({
    recipients: ['carl@example.com'],
    titles: ['预算'],
    content: '请看\n\n见附件',
    attachments: ['预算 2027.csv'],
  });
  const { messages } = await call('gmail_forward', forward);
  const [{ messageId }] = messages;
  const read = await call('gmail_read_message', { messageId });
  expect(read).toMatchObject({
    subject: 'Fwd: 预算',
    body: { plain: expect.stringMatching(/^请看[^]*Subject: 预算[^]*见附件$/) },
    attachments: [{ filename: '预算 2027.csv', mimeType: 'text/csv' }],
  });
  const [{ attachmentId }] = read.attachments;
  const target = { message_id: messageId, attachment_id: attachmentId };
  const saved = await call('gmail_download_attachment', target);
  expect(saved).toMatchObject({ filename: '预算 2027.csv', copied_to_downloads: true, size: 13 });
  expect(await readFile(saved.file_path, 'utf8')).toBe('项目,金额');
  const all = await call('gmail_download_attachment', { message_id: messageId });
  expect(all.attachments).toMatchObject([{ filename: '预算 2027.csv', size: 13 }]);

  // The message can no longer be read, but its attachment can.
  google.answer(`GET ${base}/messages/${messageId}`, () => ({ status: 404 }));
  expect(await call('gmail_download_attachment', target)).toMatchObject({
    filename: 'attachment',
    mime_type: 'application/octet-stream',
  });
});

test('shows and forwards the whole of a mail whose plain form is only a notice', async () => {
  const { google, call, control } = await startTestWorker();
  const part = (mimeType: string, text: string) => ({ mimeType, body: { data: encode(text) } });
  const logo = {
    mimeType: 'image/png',
    filename: 'logo.png',
    partId: '2',
    headers: [{ name: 'Content-Id', value: '<logo@shop>' }],
    body: { data: encode('picture') },
  };
  const answer = (id: string, plain: string, html: string): Gmail.Schema$Message => {
    const parts = [part('text/plain', plain), part('text/html', html)];
    const both = { mimeType: 'multipart/alternative', parts };
    const message = { id, payload: { mimeType: 'multipart/related', parts: [both, logo] } };
    google.answer(`GET ${base}/messages/${id}`, () => ({ body: message }));
    return message;
  };
  const notice = 'Your e-mail program cannot show this message.';
  const booking =
    '<p>Check-in: <b>4 May, 15:00</b>, confirmation 7741</p><img src="cid:logo@shop">';
  const text = 'Check-in: 4 May, 15:00,\r\nconfirmation 7741';
  const messages = [answer('notice', notice, booking), answer('ordinary', text, booking)];
  google.answer(`GET ${base}/threads/t`, () => ({ body: { messages } }));

  expect((await call('gmail_read_message', { messageId: 'notice' })).body).toEqual({
    plain: notice,
    html: '<p>Check-in: <b>4 May, 15:00</b>, confirmation 7741</p>',
  });
  const { body } = await call('gmail_read_message', { messageId: 'ordinary' });
  expect(body).toEqual({ plain: text, html: '' });
  const [batch, thread, threads] = [
    await call('gmail_read_messages', { messageIds: ['notice', 'ordinary'] }),
    await call('gmail_read_thread', { threadId: 't' }),
    (await call('gmail_read_threads', { thread_ids: ['t'] })).threads[0],
  ];
  for (const { messages: shown } of [batch, thread, threads]) {
    expect(JSON.stringify(shown[0])).toContain('confirmation 7741');
    expect(JSON.stringify(shown[1]).match(/7741/g)).toHaveLength(1);
  }

  google.answer(`POST ${base}/messages/send`, () => ({ body: { id: 'sent' } }));
  const forward = { messageIds: ['notice'], to: 'bob@example.com', body: 'See <below>' };
  const question = { tool: 'gmail_forward', arguments: forward };
  expect((await control('DESCRIBE_CALL', question)).content).toContain('confirmation 7741');
  await call('gmail_forward', forward);
  const mail = decode(String(google.received(`POST ${base}/messages/send`)[0]?.body.raw));
  expect(mail).toMatch(/text\/plain[^]*confirmation 7741[^]*text\/html/);
  expect(mail).toContain('\r\nContent-ID: <logo@shop>\r\n');
  const [, html = ''] = /text\/html[^]*?\r\n\r\n([^]*?)\r\n--/.exec(mail) ?? [];
  expect(Buffer.from(html, 'base64').toString()).toMatch(/See &.*;below[^]*<b>4 May, 15:00<\/b>/);
});

test('sends to many people without a line that servers refuse', async () => {
  const { google, call } = await startTestWorker();
  const people = Array.from({ length: 80 }, (_, index) => `colleague-${index}@example.com`);
  const to = people.join(', ');
  const { messageId } = await call('gmail_send_email', { to, subject: 'News', body: 'Hello' });
  const [sent] = google.received(`POST ${base}/messages/send`);
  const lines = decode(String(sent?.body.raw)).split('\r\n');
  expect(Math.max(...lines.map(({ length }) => length))).toBeLessThan(998);
  const read = await call('gmail_read_message', { messageId });
  expect(read.to).toBe(to);
});

test('uploads a large message as a file', async () => {
  const { google, call, downloadsDir } = await startTestWorker();
  const file = path.join(downloadsDir, 'large.bin');
  const content = Buffer.alloc(6_000_000, 'x');
  writeFileSync(file, content);
  google.answer(`POST /upload${base}/messages/send`, () => ({ body: { id: 'm', threadId: 't' } }));
  const mail = { to: 'bob@example.com', subject: 'Large', body: 'See below', attachments: [file] };
  expect(await call('gmail_send_email', mail)).toMatchObject({ status: 'sent', messageId: 'm' });
  const [upload] = google.received(`POST /upload${base}/messages/send`);
  expect(upload?.query.get('uploadType')).toBe('multipart');
  expect(upload?.content.includes('Content-Type: message/rfc822')).toBe(true);
  expect(upload?.content.length).toBeGreaterThan(content.length * 1.3);

  writeFileSync(file, Buffer.alloc(19_000_000));
  await expect(call('gmail_send_email', mail)).rejects.toThrow('larger than 18 MB');
  await expect(call('gmail_send_email', { ...mail, attachments: ['x.txt'] })).rejects.toThrow(
    'must be an absolute path',
  );
});

test('reads many messages and threads, and reports those that fail on their own', async () => {
  const { google, call } = await startTestWorker();
  const message = (id: string, mimeType = 'text/plain'): Gmail.Schema$Message => ({
    id,
    internalDate: '0',
    payload: { mimeType, body: { data: encode('x'.repeat(5000)) } },
  });
  const ids = Array.from({ length: 25 }, (_, index) => `m${index}`);
  for (const id of ids) google.answer(`GET ${base}/messages/${id}`, () => ({ body: message(id) }));
  google.answer(`GET ${base}/messages/m3`, () => ({ status: 404 }));
  const { count, messages } = await call('gmail_read_messages', { messageIds: ids });
  expect(count).toBe(20);
  expect(messages[3]).toEqual({ id: 'm3', error: 'HTTP 404' });
  expect(messages[4]).toMatchObject({ id: 'm4', date: '1970-01-01T00:00:00.000Z' });

  google.answer(`GET ${base}/threads/t1`, () => ({
    body: { messages: [message('a'), message('b', 'text/html')] },
  }));
  google.answer(`GET ${base}/threads/t2`, () => ({ status: 500 }));
  const { threads } = await call('gmail_read_threads', { thread_ids: ['t1', 't2'] });
  expect(threads[0].messages.map(({ body }: { body: string }) => body.length)).toEqual([2000, 0]);
  expect(threads[0].messages[1].htmlText).toHaveLength(2000);
  expect(threads[1].messages).toEqual([{ error: 'HTTP 500' }]);
  const thread = await call('gmail_read_thread', { threadId: 't1' });
  expect(thread.messages[1].body).toHaveLength(5000);
});

test('shows a part of every message of a long thread', async () => {
  const { google, call } = await startTestWorker();
  const payload = { mimeType: 'text/plain', body: { data: encode('x'.repeat(30_000)) } };
  const messages = Array.from({ length: 60 }, (_, index) => ({ id: `m${index}`, payload }));
  google.answer(`GET ${base}/threads/long`, () => ({ body: { messages } }));
  const thread = await call('gmail_read_thread', { threadId: 'long' });
  expect(thread.messages.at(-1)).toMatchObject({
    id: 'm59',
    body: expect.stringMatching(/^x{1000}\n\[Cut at character 1000 of 30000\]$/),
  });
});

test('leaves out what only a browser needs', () => {
  const html = `<!DOCTYPE html><HTML lang="zh"><head><style>p {}</style></head><body style="x">
    <!-- > --><p class="a">您好 <span>王</span>，<a target=x href="https://x.y/?a=b">合同</a></p><br/></body>`;
  expect(compactHtml(html)).toBe(
    '<!DOCTYPE html><HTML><body> <p>您好 王，<a href="https://x.y/?a=b">合同</a></p><br/></body>',
  );
  expect(compactHtml('<p>a</p><!-- b')).toBe('<p>a</p>');
});

test('reads attachments that the message itself contains', async () => {
  const { google, call } = await startTestWorker();
  const part = {
    partId: '1',
    filename: 'a.txt',
    mimeType: 'text/plain',
    body: { data: encode('好') },
  };
  google.answer(`GET ${base}/messages/m`, () => ({
    body: { id: 'm', payload: { parts: [part] } },
  }));
  const { attachments } = await call('gmail_list_attachments', { messageId: 'm' });
  const target = { message_id: 'm', attachment_id: attachments[0].attachmentId };
  const saved = await call('gmail_download_attachment', target);
  expect(saved.filename).toBe('a.txt');
  expect(await readFile(saved.file_path, 'utf8')).toBe('好');
});

test('returns a long text in pieces', async () => {
  const { google, call } = await startTestWorker();
  const text = `${'a'.repeat(20_000)}end`;
  google.answer(`GET ${base}/messages/long`, () => ({
    body: { id: 'long', payload: { mimeType: 'text/plain', body: { data: encode(text) } } },
  }));
  const first = await call('gmail_read_message', { messageId: 'long' });
  expect(first.body.plain).toMatch(/a\n\[Cut at character 20000 of 20003\]$/);
  const rest = await call('gmail_read_message', { messageId: 'long', offset: 20_000 });
  expect(rest.body.plain).toBe('end');
});

test('changes labels, and asks Google for nothing if there is nothing to change', async () => {
  const { google, call } = await startTestWorker({ seed: { messages: inbox } });
  const message_ids = ['msg-report'];
  await expect(call('gmail_change_labels', { message_ids, add_label_ids: [] })).rejects.toThrow(
    'At least one of add_label_ids or remove_label_ids must be a non-empty array',
  );
  for (const label of ['TRASH', 'SPAM']) {
    const change = { message_ids, add_label_ids: [label] };
    await expect(call('gmail_change_labels', change)).rejects.toThrow('Use gmail_trash');
  }
  expect(google.requests).toEqual([]);
  await call('gmail_change_labels', { message_ids, remove_label_ids: ['UNREAD'] });
  await call('gmail_mark', { messageIds: message_ids, as: 'starred' });
  await call('gmail_archive', { messageIds: message_ids });
  await call('gmail_trash', { messageIds: message_ids, isSpam: true });
  const changes = google.received(`POST ${base}/messages/batchModify`).map(({ body }) => body);
  expect(changes).toEqual([
    { ids: message_ids, removeLabelIds: ['UNREAD'] },
    { ids: message_ids, addLabelIds: ['STARRED'], removeLabelIds: [] },
    { ids: message_ids, removeLabelIds: ['INBOX'] },
    { ids: message_ids, addLabelIds: ['SPAM'], removeLabelIds: ['INBOX'] },
  ]);
  const read = await call('gmail_read_message', { messageId: 'msg-report' });
  expect(read.labelIds).toEqual(['STARRED', 'SPAM']);
});

test.each([
  ['its answer is lost', undefined],
  ['Google refuses it', { status: 400 }],
])('says how many mails have been forwarded before one of which %s', async (_case, answer) => {
  const { google, call } = await startTestWorker({ seed: { messages: inbox } });
  const answers = [{ body: { id: 'forwarded' } }, answer];
  google.answer(`POST ${base}/messages/send`, () => {
    const next = answers.shift();
    if (!next) throw new Error('Cut the connection');
    return next;
  });
  const input = { messageIds: ['msg-report', 'msg-report'], to: 'carl@example.com' };
  await expect(call('gmail_forward', input)).rejects.toThrow('1 of 2 messages were forwarded');
});

test('waits as long as Google asks, and reports a refusal with its reason', async () => {
  const { google, call, waits } = await startTestWorker();
  const refusals = [
    { status: 429, headers: { 'retry-after': '2' } },
    { status: 403, body: { error: { errors: [{ reason: 'rateLimitExceeded' }] } } },
    { status: 200, body: { labels: [{ id: 'L', name: '客户' }] } },
  ];
  google.answer(`GET ${base}/labels`, () => refusals.shift() ?? { status: 418 });
  expect(await call('gmail_list_labels')).toMatchObject({ labels: [{ id: 'L', name: '客户' }] });
  expect(waits).toEqual([2000, 3000]);

  const body = { error: { message: 'Invalid To header' } };
  google.answer(`POST ${base}/messages/send`, () => ({ status: 400, body }));
  const mail = { to: 'nobody', subject: '', body: '' };
  await expect(call('gmail_send_email', mail)).rejects.toThrow(
    'Gmail API error 400: {"error":{"message":"Invalid To header"}}',
  );
  // A mail may have left although the server failed, so it is not sent twice.
  google.answer(`POST ${base}/messages/send`, () => ({ status: 503 }));
  await expect(call('gmail_send_email', mail)).rejects.toThrow(
    'Gmail API error 503: {}. Check whether a change took effect before you repeat it',
  );
  expect(google.received(`POST ${base}/messages/send`)).toHaveLength(2);
  google.answer(`GET ${base}/labels`, () => ({ status: 429, headers: { 'retry-after': '600' } }));
  await expect(call('gmail_list_labels')).rejects.toThrow('Gmail list labels error 429');
});
