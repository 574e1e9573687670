import { randomUUID } from 'node:crypto';
import type {
  DriveItem,
  Event,
  FileAttachment,
  Message,
  UploadSession,
} from '@microsoft/microsoft-graph-types';
import type { Answer, ReceivedRequest } from './microsoft-stand-in.ts';

export interface SeededMessage extends Message {
  files?: { name: string; content: Buffer }[];
}

export interface SeededFile extends DriveItem {
  content?: Buffer;
}

export interface GraphSeed {
  messages?: SeededMessage[];
  events?: Event[];
  files?: SeededFile[];
}

interface Upload {
  size: number;
  content: Buffer;
  finish: (content: Buffer) => Answer;
}

type Handler = (match: string[], request: ReceivedRequest) => Answer;

const graphOrigin = 'https://graph.microsoft.com/v1.0';
const driveId = 'b!drive';

/** Keeps a small mailbox, calendar and drive in memory, and answers for them as Microsoft Graph does. */
export class GraphStandIn {
  readonly messages: SeededMessage[];
  readonly events: Event[];
  readonly files: SeededFile[];
  readonly sent: SeededMessage[] = [];
  readonly #uploads = new Map<string, Upload>();
  readonly #routes: [method: string, path: RegExp, handler: Handler][];

  constructor({ messages = [], events = [], files = [] }: GraphSeed) {
    this.messages = messages;
    this.events = events;
    this.files = files;
    this.#routes = [
      ['POST', /^\/\$batch$/, (_match, request) => this.#answerBatch(request)],
      ...this.#mailRoutes(),
      ['GET', /^\/me\/calendar$/, () => ({ body: { id: 'calendar' } })],
      ['GET', /^\/me\/calendar\/calendarPermissions$/, () => ({ body: { value: [] } })],
      ['GET', /^\/me\/calendarView$/, () => ({ body: { value: this.events } })],
      ['POST', /^\/me\/events$/, (_match, request) => this.#createEvent(request)],
      ...this.#driveRoutes(),
      ['PUT', /^\/transfer\/(.+)$/, ([, id = ''], request) => this.#receivePart(id, request)],
      ['GET', /^\/transfer\/(.+)$/, ([, id = '']) => this.#sendContent(id)],
      ['DELETE', /^\/transfer\/(.+)$/, () => ({ status: 204 })],
    ];
  }

  answer(request: ReceivedRequest): Answer {
    const path = request.path.replace(/^\/v1\.0/, '');
    for (const [method, pattern, handler] of this.#routes) {
      const match = method === request.method && pattern.exec(path);
      if (match) return handler([...match], request);
    }
    return refuse(404, 'itemNotFound', `No route for ${request.method} ${path}`);
  }

  #mailRoutes(): [string, RegExp, Handler][] {
    const withMessage =
      (handler: (message: SeededMessage, request: ReceivedRequest, match: string[]) => Answer) =>
      (match: string[], request: ReceivedRequest): Answer => {
        const message = this.messages.find(({ id }) => id === match[1]);
        return message
          ? handler(message, request, match)
          : refuse(404, 'ErrorItemNotFound', 'The specified object was not found in the store.');
      };
    return [
      ['GET', /^\/me\/messages$/, (_match, request) => this.#listMessages(request)],
      ['POST', /^\/me\/messages$/, (_match, request) => this.#createDraft(readJson(request))],
      [
        'GET',
        /^\/me\/messages\/([^/]+)$/,
        withMessage(({ files: _files, ...message }) => ({ body: message })),
      ],
      [
        'PATCH',
        /^\/me\/messages\/([^/]+)$/,
        withMessage((message, request) => ({ body: Object.assign(message, readJson(request)) })),
      ],
      [
        'DELETE',
        /^\/me\/messages\/([^/]+)$/,
        withMessage((message) => {
          this.messages.splice(this.messages.indexOf(message), 1);
          return { status: 204 };
        }),
      ],
      [
        'POST',
        /^\/me\/messages\/([^/]+)\/createReply$/,
        withMessage(({ subject, from, body }) =>
          this.#createDraft({
            subject: `Re: ${subject}`,
            toRecipients: from ? [from] : [],
            body: {
              contentType: 'html',
              content: `<html><body><p>${body?.content}</p></body></html>`,
            },
          }),
        ),
      ],
      [
        'POST',
        /^\/me\/messages\/([^/]+)\/send$/,
        withMessage((message) => {
          this.messages.splice(this.messages.indexOf(message), 1);
          this.sent.push(message);
          return { status: 202 };
        }),
      ],
      [
        'POST',
        /^\/me\/messages\/([^/]+)\/move$/,
        withMessage((message, request) => {
          const { destinationId } = readJson<{ destinationId: string }>(request);
          message.parentFolderId = destinationId;
          return { status: 201, body: message };
        }),
      ],
      [
        'GET',
        /^\/me\/messages\/([^/]+)\/attachments$/,
        withMessage(({ files = [] }) => ({
          body: {
            value: files.map(({ name, content }) => ({
              '@odata.type': '#microsoft.graph.fileAttachment',
              id: name,
              name,
              size: content.length,
              isInline: false,
            })),
          },
        })),
      ],
      [
        'POST',
        /^\/me\/messages\/([^/]+)\/attachments$/,
        withMessage((message, request) => {
          const { name, contentBytes } = readJson<FileAttachment & { contentBytes: string }>(
            request,
          );
          attach(message, name ?? '', Buffer.from(contentBytes, 'base64'));
          return { status: 201, body: { id: name } };
        }),
      ],
      [
        'POST',
        /^\/me\/messages\/([^/]+)\/attachments\/createUploadSession$/,
        withMessage((message, request) => {
          const { AttachmentItem: item } = readJson<{
            AttachmentItem: { name: string; size: number };
          }>(request);
          return this.#openUpload(item.size, (content) => {
            attach(message, item.name, content);
            return { status: 201 };
          });
        }),
      ],
      [
        'GET',
        /^\/me\/messages\/([^/]+)\/attachments\/([^/]+)\/\$value$/,
        withMessage(({ files = [] }, _request, match) => {
          const file = files.find(({ name }) => name === match[2]);
          return { headers: { 'Content-Type': 'application/octet-stream' }, body: file?.content };
        }),
      ],
    ];
  }

  #driveRoutes(): [string, RegExp, Handler][] {
    const upload = (name: string, content: Buffer, conflict: string | null): Answer => {
      if (conflict === 'fail' && this.files.some((file) => file.name === name)) {
        return refuse(409, 'nameAlreadyExists', 'An item with the same name already exists');
      }
      const id = randomUUID();
      const file = { id, cTag: id, name, size: content.length, file: {}, content };
      this.files.push(file);
      return { status: 201, body: this.#describeFile(file) };
    };
    return [
      [
        'GET',
        /^\/me\/drive\/root$/,
        () => ({
          body: { id: 'root-id', name: 'root', root: {}, folder: {}, parentReference: { driveId } },
        }),
      ],
      [
        'GET',
        /^\/(?:me\/drive|drives\/[^/]+)\/items\/([^/]+)$/,
        ([, id]) => {
          const file = this.files.find((candidate) => candidate.id === id);
          return file
            ? { body: this.#describeFile(file) }
            : refuse(404, 'itemNotFound', 'Not found');
        },
      ],
      [
        'GET',
        /^\/drives\/[^/]+\/items\/root-id:\/([^/]+):$/,
        ([, name]) => {
          const file = this.files.find((candidate) => candidate.name === name);
          return file
            ? { body: this.#describeFile(file) }
            : refuse(404, 'itemNotFound', 'Not found');
        },
      ],
      [
        'PUT',
        /^\/drives\/[^/]+\/items\/root-id:\/([^/]+):\/content$/,
        ([, name = ''], { content, query }) =>
          upload(name, content, query.get('@microsoft.graph.conflictBehavior')),
      ],
      [
        'POST',
        /^\/drives\/[^/]+\/items\/root-id:\/([^/]+):\/createUploadSession$/,
        ([, name = ''], request) => {
          const { item } = readJson<{ item: Record<string, string> }>(request);
          const conflict = item['@microsoft.graph.conflictBehavior'] ?? null;
          return this.#openUpload(undefined, (content) => upload(name, content, conflict));
        },
      ],
    ];
  }

  /** Gives two messages a page, whatever was asked for. */
  #listMessages({ query }: ReceivedRequest): Answer {
    const skip = Number(query.get('$skip') ?? 0);
    const search = query.get('$search')?.replaceAll('"', '') ?? '';
    const found = this.messages.filter(({ subject }) => subject?.includes(search));
    const next = `${graphOrigin}/me/messages?$search=${encodeURIComponent(search)}&$skip=${skip + 2}`;
    return {
      body: {
        value: found.slice(skip, skip + 2).map(({ files: _files, ...message }) => message),
        ...(found.length > skip + 2 && { '@odata.nextLink': next }),
      },
    };
  }

  #createDraft(message: Message): Answer {
    const draft = { ...message, id: randomUUID(), isDraft: true };
    this.messages.push(draft);
    return { status: 201, body: { ...draft } };
  }

  #createEvent(request: ReceivedRequest): Answer {
    const event = { ...readJson<Event>(request), id: randomUUID() };
    this.events.push(event);
    return { status: 201, body: event };
  }

  #answerBatch(request: ReceivedRequest): Answer {
    const { requests } = readJson<{
      requests: { id: string; method: string; url: string; body?: unknown }[];
    }>(request);
    const responses = requests.map(({ id, method, url, body }) => {
      const { pathname, searchParams: query } = new URL(url, graphOrigin);
      const content = Buffer.from(JSON.stringify(body ?? {}));
      const part = { ...request, method, path: decodeURIComponent(pathname), query, content };
      const { status = 200, body: answer } = this.answer(part);
      return { id, status, body: answer };
    });
    // The service keeps no order.
    return { body: { responses: responses.toReversed() } };
  }

  #describeFile({ content: _content, ...file }: SeededFile): object {
    const downloadUrl = `https://contoso.sharepoint.example/transfer/${file.id}`;
    return { ...file, parentReference: { driveId }, '@microsoft.graph.downloadUrl': downloadUrl };
  }

  #sendContent(id: string): Answer {
    const upload = this.#uploads.get(id);
    if (upload) return { body: { nextExpectedRanges: [`${upload.content.length}-`] } };
    const file = this.files.find((candidate) => candidate.id === id);
    return { headers: { 'Content-Type': 'application/octet-stream' }, body: file?.content };
  }

  #openUpload(size: number | undefined, finish: Upload['finish']): Answer {
    const id = randomUUID();
    this.#uploads.set(id, { size: size ?? 0, content: Buffer.alloc(0), finish });
    const session: UploadSession = {
      uploadUrl: `https://contoso.sharepoint.example/transfer/${id}`,
      nextExpectedRanges: ['0-'],
    };
    return { body: session };
  }

  #receivePart(id: string, { headers, content }: ReceivedRequest): Answer {
    const upload = this.#uploads.get(id);
    const range = /^bytes (\d+)-(\d+)\/(\d+)$/.exec(headers['content-range'] ?? '');
    const [start, end, size] = (range ?? []).slice(1).map(Number);
    if (!upload || start !== upload.content.length || end !== start + content.length - 1) {
      return refuse(416, 'invalidRange', 'The uploaded fragment has already been received');
    }
    upload.content = Buffer.concat([upload.content, content]);
    if (upload.content.length < (size ?? 0)) {
      return { status: 202, body: { nextExpectedRanges: [`${upload.content.length}-`] } };
    }
    this.#uploads.delete(id);
    return upload.finish(upload.content);
  }
}

function attach(message: SeededMessage, name: string, content: Buffer): void {
  message.files = [...(message.files ?? []), { name, content }];
  message.hasAttachments = true;
}

function readJson<Value = Message>({ content }: ReceivedRequest): Value {
  return JSON.parse(content.toString() || '{}') as Value;
}

function refuse(status: number, code: string, message: string): Answer {
  return { status, body: { error: { code, message } } };
}
