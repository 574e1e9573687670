import type { gmail_v1 as Gmail } from '@googleapis/gmail';
import type { CallDescription } from '#shared/app-connectors/worker-protocol.ts';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import { fetchCalendarName, fetchEvent, listCalendarReaders } from '../calendar/read-events.ts';
import { addDays, isDay } from '../calendar/zoned-time.ts';
import { parseDriveFileId } from '../drive/drive-id.ts';
import { describeAudience } from '../drive/audience.ts';
import { type NativeKind, resolveFileId } from '../drive/file-types.ts';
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
  gmail_create_draft: async (google, { replyToMessageId }) => {
    if (typeof replyToMessageId !== 'string') return {};
    const { subject, from } = readHeaders(await fetchMessage(google, replyToMessageId));
    return { titles: [subject], answered: from };
  },
  gmail_forward: lookUpForwardedMessages,
  gmail_trash: async (google, input) => ({
    titles: (await fetchMessages(google, input)).map((message) => {
      const { subject, from } = readHeaders(message);
      return `${subject} (${from})`;
    }),
    content: input.isSpam === true ? '→ Spam' : undefined,
  }),
  calendar_create_event: lookUpCalendar,
  calendar_update_event: async (google, input) => {
    const [event, calendar] = await Promise.all([
      lookUpEvent(google, input),
      lookUpCalendar(google, input),
    ]);
    return { ...event, ...calendar };
  },
  calendar_respond_event: lookUpEvent,
  calendar_delete_event: lookUpEvent,
  drive_upload_file: lookUpFolder,
  drive_create_folder: (google, { parent }) => lookUpFolder(google, { folder: parent }),
  drive_rename_file: (google, { file }) => lookUpAudience(google, parseDriveFileId(file)),
  drive_copy_file: lookUpMove,
  drive_move_file: lookUpMove,
  drive_trash_file: lookUpFile,
  drive_add_comment: lookUpFile,
  drive_share_file: lookUpFile,
  drive_remove_access: lookUpFile,
  docs_insert_text: lookUpEdit('document'),
  docs_replace_text: lookUpEdit('document'),
  sheets_create: async (_google, { values }) => describeCells(values),
  sheets_write: lookUpEdit('spreadsheet'),
  sheets_append: lookUpEdit('spreadsheet'),
  sheets_add_sheet: lookUpEdit('spreadsheet'),
  sheets_duplicate_sheet: lookUpEdit('spreadsheet'),
  slides_add_slide: lookUpEdit('presentation'),
  slides_replace_text: lookUpEdit('presentation'),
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
    readers: found.readers,
    answered: found.answered,
    place: found.place,
    calendar: found.calendar,
  };
}

function readArguments(input: Arguments): CallDescription {
  const texts = (...names: string[]): string[] =>
    names.flatMap((name) => input[name]).filter((value) => typeof value === 'string');
  // Google ends an all-day event on the day after its last one.
  const ends = texts('end').map((end) => (isDay(end) ? addDays(end, -1) : end));
  const times = Array.from(new Set([...texts('start'), ...ends]));
  const facts = [
    times.join(' – ').replaceAll('T', ' '),
    ...texts('timeZone', 'recurrence', 'location', 'response', 'role'),
    ...texts('removeAttendees').map((person) => `− ${person}`),
  ];
  return {
    recipients: [
      ...texts('to', 'cc', 'bcc').flatMap(splitAddresses),
      ...texts('attendees', 'addAttendees', 'share_with', 'remove_from'),
    ],
    titles: texts('subject', 'summary', 'title', 'name'),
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
  if (folder === undefined || folder === 'root') return { readers: [] };
  const { titles = [], ...audience } = await lookUpAudience(google, parseDriveFileId(folder));
  return { ...audience, titles: titles.map((name) => `→ ${name}`) };
}

async function lookUpAudience(google: GoogleApi, id: string): Promise<CallDescription> {
  const { name, people } = await describeAudience(google, id);
  return { readers: people, place: id, titles: [name] };
}

/** Describes a change of a document by what is written there. */
function lookUpEdit(kind: NativeKind): Lookup {
  return async (google, input) => {
    const audience = await lookUpAudience(google, resolveFileId(input, kind, 'describe_call'));
    const { text, find, replace_with: replacement, values } = input;
    const change = typeof find === 'string' ? [find, replacement].join(' → ') : undefined;
    const cells = describeCells(values);
    return {
      ...audience,
      readers: [...(audience.readers ?? []), ...cells.readers],
      content: [text, change, cells.content].filter(Boolean).join('\n'),
    };
  };
}

/** Some formulas make Google load an address, whose owner learns what the cells hold. */
function describeCells(values: unknown): { readers: string[]; content: string } {
  const rows = Array.isArray(values) ? values.map((row) => [row].flat().map(String)) : [];
  const loading = /^[=+-].*\b(?:image|import\w+)\s*\(/is;
  return {
    readers: rows.flat().filter((cell) => loading.test(cell)),
    content: rows.map((row) => row.join('\t')).join('\n'),
  };
}

async function lookUpCalendar(
  google: GoogleApi,
  { calendarId = 'primary' }: Arguments,
): Promise<CallDescription> {
  const id = String(calendarId);
  const [readers, calendar] = await Promise.all([
    listCalendarReaders(google, id),
    id === 'primary' ? undefined : fetchCalendarName(google, id),
  ]);
  return { readers, place: `calendar ${id}`, calendar };
}

async function lookUpMove(google: GoogleApi, input: Arguments): Promise<CallDescription> {
  const id = parseDriveFileId(input.file);
  const { name, parents } = await fetchFile(google, id, 'drive.get_file_metadata');
  // By default, a copy lies beside the original.
  const target = await lookUpFolder(google, { folder: input.folder ?? parents?.[0] });
  return { ...target, titles: [name ?? id, ...(target.titles ?? [])] };
}

async function fetchMessages(google: GoogleApi, input: Arguments): Promise<Gmail.Schema$Message[]> {
  const ids = Array.isArray(input.messageIds) ? input.messageIds.map(String) : [];
  return mapWithConcurrency(ids, concurrentReads, async (id) => fetchMessage(google, id));
}
