import { createHash } from 'node:crypto';
import * as z from 'zod';
import {
  cloudMemoryPath,
  type CloudRecord,
  recordDraftSchema,
  type ReflectionBody,
  reflectionBodySchema,
} from '#shared/memory/cloud-records.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { type Call, json, type Reply, type Route } from '../core/call.ts';
import { readJson, refusal } from '../file-store/file-catalogue.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';
import type { Identity } from '../sign-in/identities.ts';
import {
  coreTagOf,
  createRecord,
  describeManagement,
  findQuotaRejection,
  type MemoryData,
  openMemoryData,
  placeRecords,
  projectCore,
  replaceRecord,
  viewVersionOf,
} from './memory-data.ts';

type Records = MemoryData['records'];

interface Change {
  records?: Records;
  persona?: MemoryData['persona'];
  status?: number;
  /** Builds the answer from the new state. */
  answer: (after: MemoryData) => unknown;
}

const personaBytes = 8192;
const maxPageSize = 100;
const maxAnswers = 5000;
const configSchema = z.object({
  settings: z.object({ persona: z.object({ content: z.string() }) }).optional(),
});
const reviewSchema = z.object({ id: z.string(), content: z.string() });

/** Keeps what each identity's agents remember, so that it is the same on all of the user's devices. */
export class MemoryService {
  readonly #accounts: Accounts;
  readonly #folder: string;

  constructor({ accounts, folder }: { accounts: Accounts; folder: string }) {
    this.#accounts = accounts;
    this.#folder = folder;
  }

  get routes(): Route[] {
    return [
      this.#route('GET', '/state', ({ identity }, call) => {
        const data = this.#read(identity);
        const view = viewVersionOf(data);
        const state = { view_version: view, owner: ownerOf(identity), dataset_id: data.datasetId };
        return tagged(call, `"${view}"`, state);
      }),
      this.#route('GET', '/core', ({ identity }, call) => {
        const data = this.#read(identity);
        if (call.url.searchParams.get('include') !== 'management') {
          return tagged(call, coreTagOf(data), projectCore(data));
        }
        return tagged(
          call,
          coreTagOf(data).replace('core', 'management'),
          describeManagement(data),
        );
      }),
      this.#route('POST', '/config', ({ identity }, call) => this.#configure(identity, call)),
      this.#route('POST', '/reflection', ({ identity }, call) => {
        const body = readJson(call, reflectionBodySchema);
        return this.#write(identity, call, (data) => {
          if (call.headers['if-core-match'] !== coreTagOf(data)) {
            throw refusal(412, 'CORE_VIEW_CHANGED');
          }
          const records = applyChanges(data.records, body);
          return { records, answer: (after) => ({ core_etag: coreTagOf(after) }) };
        });
      }),
      // Nobody reviews instructions here, and only the user who wrote them gets them back.
      this.#route('POST', '/instructions-reviews', (_access, call) => {
        const { id } = readJson(call, reviewSchema);
        return json({ id, cleared: true });
      }),
      this.#route('GET', '', ({ identity }, call) => listRecords(this.#read(identity), call)),
      this.#route('POST', '', ({ identity }, call) => {
        const draft = readJson(call, recordDraftSchema);
        return this.#write(identity, call, ({ records }) => {
          const record = createRecord(draft, Date.now());
          return {
            records: [...records, record],
            status: 201,
            answer: (after) => findRecord(after, record.id),
          };
        });
      }),
      this.#route('GET', '/:id', ({ identity }, call) => {
        const record = findRecord(this.#read(identity), call.params.id);
        assertVersion(record, call.headers['if-match']);
        return json(record);
      }),
      this.#route('PUT', '/:id', ({ identity }, call) => {
        const draft = readJson(call, recordDraftSchema);
        return this.#write(identity, call, (data) => {
          const { id } = requireRecord(data, call);
          const records = data.records.map((each) =>
            each.id === id ? replaceRecord(each, draft) : each,
          );
          return { records, answer: (after) => findRecord(after, id) };
        });
      }),
      this.#route('DELETE', '/:id', ({ identity }, call) =>
        this.#write(identity, call, (data) => {
          const { id } = requireRecord(data, call);
          return { records: data.records.filter((each) => each.id !== id), answer: () => ({ id }) };
        }),
      ),
    ];
  }

  #route(
    method: Route['method'],
    path: string,
    handle: (access: Access, call: Call) => Reply,
  ): Route {
    const route = this.#accounts.route(
      method,
      `${cloudMemoryPath}/v1/memories${path}`,
      async (access, call) => handle(access, call),
    );
    return { ...route, origins: [serviceOrigins.account] };
  }

  #read(identity: Identity): MemoryData {
    return openMemoryData(this.#folder, identity).read();
  }

  #configure(identity: Identity, call: Call): Reply {
    const content = readJson(call, configSchema).settings?.persona.content;
    if (content === undefined) return json(describeConfig(this.#read(identity), identity));
    if (Buffer.byteLength(content) > personaBytes) throw refusal(400, 'CAPACITY_EXCEEDED');
    return this.#write(identity, call, ({ persona }) => {
      if (call.headers['if-match'] !== `"${persona.revision}"`) {
        throw refusal(412, 'VERSION_CONFLICT');
      }
      const revision = persona.revision + 1;
      return {
        persona: { revision, content, updatedAt: Date.now(), initialized: true },
        answer: (after) => describeConfig(after, identity),
      };
    });
  }

  /** Applies a change once. A repeated request with the same key gets the first answer. */
  #write(identity: Identity, call: Call, change: (data: MemoryData) => Change): Reply {
    const key = String(call.headers['idempotency-key'] ?? '');
    if (key === '') throw refusal(400, 'IDEMPOTENCY_KEY_REQUIRED');
    const request = createHash('sha256')
      .update(`${call.url.pathname}\n`)
      .update(call.body)
      .digest('hex');
    const { answers } = openMemoryData(this.#folder, identity).update((data) => {
      const known = data.answers[key];
      if (known?.request === request) return data;
      if (known) throw refusal(409, 'IDEMPOTENCY_CONFLICT');
      const { answer, status = 200, ...changed } = change(data);
      const rejection = changed.records && findQuotaRejection(data, changed.records);
      if (rejection) throw refusal(400, 'CAPACITY_EXCEEDED');
      const after = { ...data, ...changed, revision: data.revision + 1 };
      const kept = Object.entries(data.answers).slice(1 - maxAnswers);
      const answered = { request, status, body: answer(after) };
      return { ...after, answers: { ...Object.fromEntries(kept), [key]: answered } };
    });
    return json(answers[key]!.body, answers[key]!.status);
  }
}

function ownerOf({ userId, organization }: Identity) {
  return { user_id: userId, org_id: organization?.id ?? '' };
}

function describeConfig({ persona }: MemoryData, identity: Identity) {
  const { revision, content, updatedAt, initialized } = persona;
  return {
    capabilities: { can_write: true, blocked_reason: null },
    context: ownerOf(identity),
    config_version: String(revision),
    settings: {
      persona: { content, updated_at: updatedAt, safety_cleared: true, initialized },
    },
  };
}

function tagged({ headers }: Call, etag: string, value: unknown): Reply {
  if (headers['if-none-match'] === etag) return { status: 304, headers: { etag } };
  return json(value, 200, { etag });
}

function listRecords(data: MemoryData, { url, headers }: Call): Reply {
  const view = viewVersionOf(data);
  const pinned = headers['if-match'];
  if (pinned !== undefined && pinned !== `"${view}"`) throw refusal(412, 'VIEW_CHANGED');
  const query = url.searchParams;
  const [scope, session] = [query.get('scope'), query.get('source_session_id')];
  const hasText = (query.get('fields') ?? 'memory').split(',').includes('memory');
  const found = placeRecords(data).filter(
    (record) =>
      (!scope || record.scope === scope) &&
      (!session || record.metadata.source_session_id === session),
  );
  const start = Number(query.get('cursor') ?? 0) || 0;
  const end = start + Math.min(maxPageSize, Number(query.get('limit')) || maxPageSize);
  return json({
    items: found.slice(start, end).map((item) => (hasText ? item : { ...item, memory: '' })),
    next_cursor: end < found.length ? String(end) : null,
    view_version: view,
  });
}

function findRecord(data: MemoryData, id: string | undefined): CloudRecord {
  const record = placeRecords(data).find((each) => each.id === id);
  if (!record) throw refusal(404, 'MEMORY_NOT_FOUND');
  return record;
}

function requireRecord(data: MemoryData, { params, headers }: Call): CloudRecord {
  const record = findRecord(data, params.id);
  assertVersion(record, headers['if-match'] ?? '');
  return record;
}

function assertVersion({ version }: CloudRecord, ifMatch: string | undefined): void {
  if (ifMatch !== undefined && ifMatch !== `"${version}"`) throw refusal(412, 'VERSION_CONFLICT');
}

function applyChanges(records: Records, { changes }: ReflectionBody): Records {
  return changes.reduce<Records>((current, change) => {
    if (change.action === 'add') {
      const { action: _action, ...draft } = change;
      return [...current, createRecord(draft, Date.now())];
    }
    const position = current.findIndex(
      ({ id, version }) => id === change.memory_id && version === change.version,
    );
    if (position === -1) throw refusal(400, 'INVALID_ARGUMENT');
    if (change.action === 'remove') return current.toSpliced(position, 1);
    const { scope, memory, metadata } = change;
    return current.with(position, replaceRecord(current[position]!, { scope, memory, metadata }));
  }, records);
}
