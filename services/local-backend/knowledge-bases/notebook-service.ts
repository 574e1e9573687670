import path from 'node:path';
import * as z from 'zod';
import {
  type Notebook,
  notebookServicePath,
  type NotebookSource,
  retrievalRequestSchema,
  type UploadConfig,
} from '#shared/knowledge-bases/records.ts';
import { type Call, json, type Route } from '../core/call.ts';
import { readJson, refusal } from '../file-store/file-catalogue.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';
import type { Identity } from '../sign-in/identities.ts';
import { isReadable } from './readable-files.ts';
import { addMember, describeMembers, refuse, removeMember } from './members.ts';
import { NotebookStore, type StoredNotebook, type StoredSource } from './notebook-store.ts';
import { SourceFiles } from './source-files.ts';
import { SourceReader } from './source-reader.ts';

const megabyte = 1024 * 1024;
const titleSchema = z.object({ title: z.string().trim().min(1).max(200) });
const cardSchema = titleSchema.extend({ text: z.string().trim().min(1).max(100_000) });
const linkSchema = z.object({ url: z.url({ protocol: /^https?$/ }) });
const idsSchema = z.object({ ids: z.array(z.string()).max(1000) });

const textType = (extensions: string[], mimeTypes: string[]) => ({
  extensions,
  mimeTypes,
  uploadMethods: ['multipart' as const],
  sourceType: 'file',
});
const officeType = 'application/vnd.openxmlformats-officedocument';
const uploadConfig: UploadConfig = {
  uploadMethods: [
    { method: 'multipart', available: true, maxSizeBytes: 60 * megabyte },
    { method: 'presign', available: false, maxSizeBytes: 0 },
  ],
  fileTypes: [
    textType(['.pdf'], ['application/pdf']),
    textType(['.docx'], [`${officeType}.wordprocessingml.document`]),
    textType(['.xlsx'], [`${officeType}.spreadsheetml.sheet`]),
    textType(['.pptx'], [`${officeType}.presentationml.presentation`]),
    textType(['.md', '.markdown'], ['text/markdown']),
    textType(['.txt', '.csv'], ['text/plain', 'text/csv']),
    textType(['.html', '.htm'], ['text/html']),
  ],
};

interface State {
  store: NotebookStore;
  files: SourceFiles;
  reader: SourceReader;
}

interface NotebookCall extends State {
  call: Call;
  identity: Identity;
  notebook: StoredNotebook;
}

/** Keeps notebooks with the text of their sources, and finds the passages that answer a question. */
export class NotebookService {
  readonly #accounts: Accounts;
  readonly #files: SourceFiles;
  readonly #folder: string;
  #state: State | undefined;

  constructor({ accounts, folder }: { accounts: Accounts; folder: string }) {
    this.#accounts = accounts;
    this.#folder = path.join(folder, 'notebooks');
    this.#files = new SourceFiles(this.#folder);
  }

  get routes(): Route[] {
    const writers = ['owner', 'editor'];
    const owner = ['owner'];
    const accounts = this.#accounts;
    return [
      this.#files.route,
      this.#route('GET', '/upload-config', () => uploadConfig),
      this.#route('GET', '/notebooks', ({ identity }, call) =>
        listPage(this.#open().store.listNotebooks(identity.id, 'owned').map(toNotebook), call),
      ),
      this.#route('GET', '/shared-notebooks', ({ identity }, call) => {
        const notebooks = this.#open().store.listNotebooks(identity.id, 'shared').map(toNotebook);
        return listPage(
          notebooks.map((notebook) => ({ notebook })),
          call,
        );
      }),
      // Nobody publishes notebooks here.
      this.#route('GET', '/featured-notebooks', () => ({ notebooks: [], totalSize: 0 })),
      this.#route('POST', '/notebooks', ({ identity }, call) => {
        const { store } = this.#open();
        const { title } = readJson(call, titleSchema);
        const id = store.createNotebook(title, {
          id: identity.id,
          orgId: identity.organization?.id,
        });
        return toNotebook(store.findNotebook(id, identity.id)!);
      }),
      this.#onNotebook('GET', '', ({ notebook }) => toNotebook(notebook)),
      this.#onNotebook('PATCH', '', rename, owner),
      this.#onNotebook('DELETE', '', deleteNotebook, owner),
      this.#onNotebook('GET', '/sources', listSources),
      this.#onNotebook('POST', '/sources', addFile, writers),
      this.#onNotebook('POST', '/links', addLink, writers),
      this.#onNotebook('POST', '/delete-sources', deleteSources, writers),
      this.#onNotebook('GET', '/sources/:sourceId', (request) => toSource(requireSource(request))),
      this.#onNotebook('POST', '/sources/:sourceId/retry', retry, writers),
      this.#onNotebook('GET', '/sources/:sourceId/content', (request) => ({
        sections: request.store.readSections(requireSource(request).id),
      })),
      this.#onNotebook('GET', '/sources/:sourceId/download', (request) => {
        const { id, mimeType } = requireSource(request);
        const type = mimeType ?? 'application/octet-stream';
        return { url: request.files.createLink(id, type, request.call) };
      }),
      this.#onNotebook('GET', '/cards', listCards),
      this.#onNotebook('POST', '/cards', addCard, writers),
      this.#onNotebook('PATCH', '/cards/:sourceId', changeCard, writers),
      this.#onNotebook('GET', '/members', ({ store, notebook }) =>
        describeMembers(store.listMembers(notebook.id), accounts.identities),
      ),
      this.#onNotebook(
        'POST',
        '/members',
        ({ store, notebook, call }) => addMember({ store, notebook, call }, accounts.identities),
        owner,
      ),
      this.#onNotebook(
        'DELETE',
        '/members/:userId',
        ({ store, notebook, call }) => removeMember({ store, notebook, call }, accounts.identities),
        owner,
      ),
      this.#onNotebook('POST', '/retrieve', ({ store, notebook, call }) => {
        const { query, topK, maxResults } = readJson(call, retrievalRequestSchema);
        const limit = Math.min(topK, maxResults);
        return { passages: store.findPassages(notebook.id, query, limit) };
      }),
    ];
  }

  #route(
    method: Route['method'],
    routePath: string,
    handle: (access: Access, call: Call) => unknown,
  ): Route {
    return this.#accounts.route(
      method,
      `${notebookServicePath}${routePath}`,
      async (access, call) => json(await handle(access, call)),
    );
  }

  /** Answers 404 to anybody who is not a member, so that ids cannot be probed. */
  #onNotebook(
    method: Route['method'],
    routePath: string,
    handle: (request: NotebookCall) => unknown,
    roles = ['owner', 'editor', 'viewer'],
  ): Route {
    return this.#route(method, `/notebooks/:id${routePath}`, ({ identity }, call) => {
      const state = this.#open();
      const notebook = state.store.findNotebook(call.params.id ?? '', identity.id);
      if (!notebook) throw refusal(404, 'NOTEBOOK_NOT_FOUND');
      if (!roles.includes(notebook.role)) throw refuse(403, 'insufficient notebook permission');
      return handle({ ...state, call, identity, notebook });
    });
  }

  /** Opens the database at the first use. Most accounts have no notebooks. */
  #open(): State {
    if (!this.#state) {
      const store = new NotebookStore(this.#folder);
      const files = this.#files;
      this.#state = { store, files, reader: new SourceReader({ store, files }) };
    }
    return this.#state;
  }
}

function listPage<Item>(items: readonly Item[], { url: { searchParams } }: Call) {
  const { page, pageSize } = readPaging(searchParams);
  return {
    notebooks: items.slice((page - 1) * pageSize, page * pageSize),
    totalSize: items.length,
  };
}

function readPaging(query: URLSearchParams) {
  const page = Math.max(1, Math.floor(Number(query.get('page'))) || 1);
  const pageSize = Math.min(100, Math.max(1, Math.floor(Number(query.get('pageSize'))) || 100));
  return { page, pageSize };
}

function toNotebook({ orgId, ...notebook }: StoredNotebook): Notebook {
  return { ...notebook, ...(orgId !== null && { orgId }) };
}

function toSource(source: StoredSource, children = 0): NotebookSource {
  const { id, type, name, size, mimeType, createdAt } = source;
  return {
    id,
    title: name,
    name,
    sourceType: type,
    parentSourceId: source.parentId ?? undefined,
    path: source.path ?? undefined,
    isDir: type === 'folder',
    hasChildren: children > 0,
    childrenCount: children,
    status: source.status,
    errorMessage: source.failure ?? undefined,
    originUrl: source.url ?? undefined,
    createdAt,
    updatedAt: createdAt,
    metadata: { size, ...(mimeType !== null && { mimeType }) },
  };
}

function rename({ store, notebook, identity, call }: NotebookCall) {
  store.renameNotebook(notebook.id, readJson(call, titleSchema).title);
  return toNotebook(store.findNotebook(notebook.id, identity.id)!);
}

async function deleteNotebook({ store, files, notebook }: NotebookCall) {
  const sources = store.listSources(notebook.id);
  store.deleteNotebook(notebook.id);
  await files.delete(sources.map(({ id }) => id));
  return {};
}

function requireSource({ store, notebook, call }: NotebookCall): StoredSource {
  const source = store.findSource(notebook.id, call.params.sourceId ?? '');
  if (!source) throw refusal(404, 'SOURCE_NOT_FOUND');
  return source;
}

function listSources({ store, notebook, call }: NotebookCall) {
  const sources = store.listSources(notebook.id).filter(({ type }) => type !== 'card');
  const { page, pageSize } = readPaging(call.url.searchParams);
  const countChildren = (id: string) => sources.filter(({ parentId }) => parentId === id).length;
  return {
    sources: sources
      .slice((page - 1) * pageSize, page * pageSize)
      .map((source) => toSource(source, source.type === 'folder' ? countChildren(source.id) : 0)),
    pagination: { currentPage: page, pageSize, totalSize: sources.length },
  };
}

async function addFile(request: NotebookCall) {
  const { store, files, reader, notebook, call } = request;
  const form = await new Response(new Uint8Array(call.body), {
    headers: { 'content-type': call.headers['content-type'] ?? '' },
  })
    .formData()
    .catch(() => undefined);
  const file = form?.get('file');
  if (!form || !(file instanceof File)) throw refusal(400, 'INVALID_REQUEST');
  if (!isReadable(path.extname(file.name).toLowerCase())) throw refusal(415, 'UNSUPPORTED_FILE');
  const givenPath = form.get('path');
  const folders = typeof givenPath === 'string' ? givenPath.split('/').filter(Boolean) : [];
  const id = crypto.randomUUID();
  await files.save(id, new Uint8Array(await file.arrayBuffer()));
  const source = store.addSource({
    id,
    notebookId: notebook.id,
    type: 'file',
    name: file.name,
    path: folders.join('/') || null,
    parentId: findFolder(request, folders.slice(0, -1)),
    mimeType: file.type || null,
    size: file.size,
    status: 'processing',
  });
  reader.enqueue(source);
  return toSource(source);
}

/** Returns the id of a folder, which is created if needed. */
function findFolder({ store, notebook }: NotebookCall, segments: readonly string[]): string | null {
  const known = store.listSources(notebook.id).filter(({ type }) => type === 'folder');
  let parentId: string | null = null;
  for (const [index, name] of segments.entries()) {
    const folderPath = segments.slice(0, index + 1).join('/');
    const folder: StoredSource =
      known.find((candidate) => candidate.path === folderPath) ??
      store.addSource({
        notebookId: notebook.id,
        type: 'folder',
        name,
        path: folderPath,
        parentId,
      });
    parentId = folder.id;
  }
  return parentId;
}

/** Reads a source again that could not be read. */
function retry(request: NotebookCall) {
  const { store, reader, notebook, call } = request;
  const { id, status } = requireSource(request);
  if (status !== 'failed') throw refusal(409, 'SOURCE_NOT_FAILED');
  store.markUnread(id);
  const source = store.findSource(notebook.id, id)!;
  reader.enqueue(source, call);
  return toSource(source);
}

function addLink({ store, reader, notebook, call }: NotebookCall) {
  const { url } = readJson(call, linkSchema);
  const source = store.addSource({
    notebookId: notebook.id,
    type: 'link',
    name: nameOfPage(url),
    url,
    status: 'processing',
  });
  reader.enqueue(source, call);
  return toSource(source);
}

/** Returns the address as people write it, which is also how they search for it. */
function nameOfPage(url: string): string {
  const { host, pathname } = new URL(url);
  const name = `${host}${pathname}`.replace(/\/$/, '');
  try {
    return decodeURI(name).replaceAll(/[\s\p{Cc}]+/gu, ' ');
  } catch {
    return name;
  }
}

async function deleteSources({ store, files, notebook, call }: NotebookCall) {
  const { ids } = readJson(call, idsSchema);
  const before = store.listSources(notebook.id);
  for (const id of ids) store.deleteSource(notebook.id, id);
  const left = new Set(store.listSources(notebook.id).map(({ id }) => id));
  await files.delete(before.map(({ id }) => id).filter((id) => !left.has(id)));
  return {};
}

function listCards({ store, notebook }: NotebookCall) {
  const cards = store.listSources(notebook.id).filter(({ type }) => type === 'card');
  return { cards: cards.map((card) => describeCard(store, card)) };
}

async function addCard({ store, notebook, call }: NotebookCall) {
  const { title, text } = readJson(call, cardSchema);
  const card = store.addSource({ notebookId: notebook.id, type: 'card', name: title });
  await store.saveText(card, [{ text }]);
  return describeCard(store, card);
}

async function changeCard(request: NotebookCall) {
  const { store, call } = request;
  const card = requireSource(request);
  if (card.type !== 'card') throw refusal(404, 'SOURCE_NOT_FOUND');
  const { title, text } = readJson(call, cardSchema);
  const changed = { ...card, name: title };
  store.renameSource(card.id, title);
  await store.saveText(changed, [{ text }]);
  return describeCard(store, changed);
}

function describeCard(store: NotebookStore, { id, name, createdAt }: StoredSource) {
  const text = store
    .readSections(id)
    .map((section) => section.text)
    .join('\n\n');
  return { id, title: name, text, createdAt };
}
