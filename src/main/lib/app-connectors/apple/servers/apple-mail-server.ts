import * as z from 'zod';
import { joinScripts, jxa, type JxaScript } from '../jxa/script.ts';
import { AppleMcpServer, type AppleServerDeps, defineAppleTool } from './apple-mcp-server.ts';
import { ResultCache } from './result-cache.ts';
import { limitInput, pageInput, requiredText } from './tool-inputs.ts';

const slowTimeoutMs = 60_000;

interface Mailbox {
  mailboxName?: string | undefined;
  accountName?: string | undefined;
}

const mailbox = {
  mailboxName: requiredText.optional().describe('The inbox by default'),
  accountName: requiredText.optional(),
};
const addresses = z.array(z.email());
const describeMessage = jxa`const describe = (message) => ({
  subject: read(() => message.subject()),
  sender: read(() => message.sender()),
  receivedAt: read(() => message.dateReceived()),
  isRead: read(() => message.readStatus()),
});`;

export class AppleMailMcpServer extends AppleMcpServer {
  readonly messagesCache = new ResultCache();

  protected readonly tools = {
    list_mailboxes: defineAppleTool({
      description: 'List the mail accounts with their mailboxes',
      input: z.strictObject({}),
      isReadOnly: true,
      run: () =>
        this.run(
          jxa`return Application("Mail").accounts().map((account) => ({
  accountName: account.name(),
  email: read(() => account.emailAddresses()[0]),
  mailboxes: account.mailboxes().map((box) => ({ name: box.name(), unreadCount: box.unreadCount() })),
}));`,
          slowTimeoutMs,
        ),
    }),
    list_recent_messages: defineAppleTool({
      description: 'List the newest messages of a mailbox',
      input: z.strictObject({ ...mailbox, ...pageInput }),
      isReadOnly: true,
      run: ({ limit, offset, ...box }) => {
        const key = JSON.stringify([box.accountName, box.mailboxName, limit, offset]);
        return this.messagesCache.get(key, () =>
          this.run(
            jxa`${selectMailbox(box)}
${describeMessage}
const end = Math.min(box.messages.length, ${offset + limit});
const found = [];
for (let index = ${offset}; index < end; index++) found.push(describe(box.messages[index]));
return found;`,
            slowTimeoutMs,
          ),
        );
      },
    }),
    search_messages: defineAppleTool({
      description: 'Find messages of a mailbox by a part of their subject or sender',
      input: z.strictObject({ query: requiredText, ...mailbox, ...limitInput }),
      isReadOnly: true,
      run: ({ query, limit, ...box }) =>
        this.run(
          jxa`${selectMailbox(box)}
${describeMessage}
const matches = { _or: [{ subject: { _contains: ${query} } }, { sender: { _contains: ${query} } }] };
return box.messages.whose(matches)().slice(0, ${limit}).map(describe);`,
          slowTimeoutMs,
        ),
    }),
    read_message: defineAppleTool({
      description: 'Read the newest message with that subject from that sender',
      input: z.strictObject({
        subject: requiredText,
        sender: requiredText.optional().describe("A part of the sender's name or address"),
        ...mailbox,
      }),
      isReadOnly: true,
      run: ({ subject, sender, ...box }) =>
        this.run(
          jxa`${selectMailbox(box)}
${describeMessage}
const filters = [{ subject: ${subject} }, ${sender ? jxa`{ sender: { _contains: ${sender} } }` : undefined}];
const message = box.messages.whose(filters.length > 1 ? { _and: filters } : filters[0])()[0];
if (!message) throw new Error(${`Message not found: ${subject}`});
return {
  ...describe(message),
  to: read(() => message.toRecipients().map((recipient) => recipient.address())),
  cc: read(() => message.ccRecipients().map((recipient) => recipient.address())),
  attachments: read(() => message.mailAttachments().map((attachment) => attachment.name())),
  text: message.content(),
};`,
          slowTimeoutMs,
        ),
    }),
    create_draft: defineAppleTool({
      description: 'Create a draft message. It is not sent.',
      input: z.strictObject({
        to: addresses.min(1),
        cc: addresses.default([]),
        bcc: addresses.default([]),
        subject: requiredText,
        body: z.string(),
      }),
      run: ({ to, cc, bcc, subject, body }) => {
        const script = jxa`const app = Application("Mail");
const draft = app.OutgoingMessage({ subject: ${subject}, content: ${body}, visible: true });
app.outgoingMessages.push(draft);
${addRecipients('toRecipients', 'ToRecipient', to)}
${addRecipients('ccRecipients', 'CcRecipient', cc)}
${addRecipients('bccRecipients', 'BccRecipient', bcc)}
draft.save();
return { success: true, subject: ${subject} };`;
        return this.messagesCache.change(
          () => true,
          () => this.run(script),
        );
      },
    }),
  };

  constructor(deps: AppleServerDeps) {
    const description = 'Apple Mail integration for managing emails on macOS';
    super({ appName: 'Mail', name: 'builtin_apple_mail', description }, deps);
  }
}

function selectMailbox({ mailboxName, accountName }: Mailbox): JxaScript {
  const isInbox = mailboxName === undefined || mailboxName.toLowerCase() === 'inbox';
  if (isInbox && accountName === undefined) {
    return jxa`const app = Application("Mail");
const box = app.inbox;`;
  }
  const name = mailboxName ?? 'INBOX';
  return jxa`const app = Application("Mail");
const accounts = ${accountName === undefined ? jxa`app.accounts()` : jxa`app.accounts.whose({ name: ${accountName} })()`};
${accountName === undefined ? undefined : jxa`if (accounts.length === 0) throw new Error(${`Account not found: ${accountName}`});`}
const box = accounts.map((account) => account.mailboxes.whose({ name: ${name} })()[0]).find(Boolean);
if (!box) throw new Error(${`Mailbox not found: ${name}`});`;
}

function addRecipients(list: string, type: string, recipients: readonly string[]): JxaScript {
  return joinScripts(
    recipients.map((address) => jxa`draft[${list}].push(app[${type}]({ address: ${address} }));`),
  );
}
