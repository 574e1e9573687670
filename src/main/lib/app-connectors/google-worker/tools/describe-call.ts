import type { gmail_v1 as Gmail } from '@googleapis/gmail';
import type { CallDescription } from '#shared/app-connectors/worker-protocol.ts';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import { fetchEvent } from '../calendar/read-events.ts';
import { parseDriveFileId } from '../drive/drive-id.ts';
import { describeFolderAudience } from '../drive/folder-audience.ts';
import { fetchFile } from '../drive/read-files.ts';
import type { GoogleApi } from '../google-api.ts';
import { splitAddresses } from '../mail/header-text.ts';
import { listAttachments, readHeader, readHeaders, readPlainText } from '../mail/message.ts';
import { fetchMessage } from '../mail/read-mail.ts';

type Arguments = Readonly<Record<string, unknown>>;
type Lookup = (google: GoogleApi, input: Arguments) => Promise<CallDescription>;

const concurrentReads = 5;

/** What the arguments name only by an id. */
const lookups: Readonly<Record<string, Lookup>> = {
  gmail_send_draft: lookUpDraft,
  gmail_delete_draft: lookUpDraft,
  gmail_reply: async (google, { replyToMessageId }) => {
    const original = await fetchMessage(google, String(replyToMessageId));
    return { titles: [readHeaders(original).subject] };
  },
  gmail_forward: lookUpForwardedMessages,
  gmail_trash: async (google, input) => ({
    titles: (await fetchMessages(google, input)).map((message) => {
      const { subject, from } = readHeaders(message);
      return `${subject} (${from})`;
    }),
  }),
  calendar_update_event: lookUpEvent,
  calendar_respond_event: lookUpEvent,
  calendar_delete_event: lookUpEvent,
  drive_upload_file: lookUpFolder,
  drive_copy_file: lookUpMove,
  drive_move_file: lookUpMove,
  drive_trash_file: lookUpFile,
  drive_add_comment: lookUpFile,
  drive_share_file: lookUpFile,
  drive_remove_access: lookUpFile,
};

/** Returns what the user must know to allow the call: whom it reaches, and what it sends, shares or deletes. */
export async function describeCall(
  google: GoogleApi,
  tool: string,
  input: Arguments,
): Promise<CallDescription> {
  const given = readArguments(input);
  const found = Object.hasOwn(lookups, tool) ? await lookups[tool]!(google, input) : {};
  const recipients = [...(given.recipients ?? []), ...(found.recipients ?? [])];
  return {
    recipients: Array.from(new Set(recipients)),
    titles: [...(found.titles ?? []), ...(given.titles ?? [])],
    content: [given.content, found.content].filter(Boolean).join('\n\n'),
    attachments: found.attachments,
  };
}

function readArguments(input: Arguments): CallDescription {
  const texts = (...names: string[]): string[] =>
    names.flatMap((name) => input[name]).filter((value) => typeof value === 'string');
  const times = texts('start', 'end').map((time) => time.replace('T', ' '));
  const facts = [
    times.join(' – '),
    ...texts('timeZone', 'recurrence', 'location', 'response', 'role'),
    ...texts('removeAttendees').map((person) => `− ${person}`),
  ];
  return {
    recipients: [
      ...texts('to', 'cc', 'bcc').flatMap(splitAddresses),
      ...texts('attendees', 'addAttendees', 'share_with', 'remove_from'),
    ],
    titles: texts('subject', 'summary', 'title'),
    content: [...facts, ...texts('body', 'comment', 'message', 'description')]
      .filter(Boolean)
      .join('\n'),
  };
}

async function lookUpDraft(google: GoogleApi, { draftId }: Arguments): Promise<CallDescription> {
  const url = `${google.endpoints.gmail}/drafts/${encodeURIComponent(String(draftId))}?format=full`;
  const { message = {} } = await google.json<Gmail.Schema$Draft>(url, 'Gmail get draft error');
  return {
    recipients: ['To', 'Cc', 'Bcc'].flatMap((name) => splitAddresses(readHeader(message, name))),
    titles: [readHeaders(message).subject],
    content: await readPlainText(message),
    attachments: listAttachments(message).map(({ filename }) => filename),
  };
}

async function lookUpForwardedMessages(
  google: GoogleApi,
  input: Arguments,
): Promise<CallDescription> {
  const messages = await fetchMessages(google, input);
  return {
    titles: messages.map((message) => readHeaders(message).subject),
    content: (await Promise.all(messages.map(readPlainText))).join('\n\n'),
    attachments: messages.flatMap(listAttachments).map(({ filename }) => filename),
  };
}

async function lookUpEvent(google: GoogleApi, input: Arguments): Promise<CallDescription> {
  const { eventId, calendarId } = input;
  const calendar = typeof calendarId === 'string' ? calendarId : undefined;
  const event = await fetchEvent(google, String(eventId), calendar);
  const start = event.start?.dateTime ?? event.start?.date ?? '';
  return {
    recipients: (event.attendees ?? []).flatMap(({ email, self }) => (email && !self ? email : [])),
    titles: [`${event.summary ?? ''} (${start})`],
    // The call concerns the whole series.
    content: event.recurrence?.join('\n'),
  };
}

async function lookUpFile(google: GoogleApi, { file }: Arguments): Promise<CallDescription> {
  const id = parseDriveFileId(file);
  const { name } = await fetchFile(google, id, 'drive.get_file_metadata');
  return { titles: [name ?? id] };
}

/** What is put into a folder gets the folder's audience. */
async function lookUpFolder(google: GoogleApi, { folder }: Arguments): Promise<CallDescription> {
  if (typeof folder !== 'string') return {};
  const { folder: name, people } = await describeFolderAudience(google, folder);
  return { recipients: people, titles: name ? [`→ ${name}`] : [] };
}

async function lookUpMove(google: GoogleApi, input: Arguments): Promise<CallDescription> {
  const [file, target] = await Promise.all([
    lookUpFile(google, input),
    lookUpFolder(google, input),
  ]);
  return { ...target, titles: [...(file.titles ?? []), ...(target.titles ?? [])] };
}

async function fetchMessages(google: GoogleApi, input: Arguments): Promise<Gmail.Schema$Message[]> {
  const ids = Array.isArray(input.messageIds) ? input.messageIds.map(String) : [];
  return mapWithConcurrency(ids, concurrentReads, async (id) => fetchMessage(google, id));
}
