import type { TokenSource } from '#main/auth/api/api-session.ts';
import type { QuotaLimits, QuotaUsage } from '#shared/memory/cloud-quota.ts';
import {
  type CloudCore,
  type CloudMemoryState,
  cloudMemoryStateSchema,
  type CloudRecord,
  type CoreManagement,
  coreManagementSchema,
  coreSchema,
  desktopOrganizationConfigSchema,
  instructionsReviewSchema,
  type PersonaConfig,
} from '#shared/memory/cloud-records.ts';
import type { MemoryTarget } from '#shared/memory/memory-records.ts';
import { withCloudMemoryDeadline } from '../deadline.ts';
import { CloudMemoryError } from '../errors.ts';
import { readConfig, readPersonaConfig, savePersonaConfig } from './account-config.ts';
import {
  getRecord,
  listPage,
  listView,
  type RecordFilters,
  type RecordView,
} from './list-records.ts';
import {
  assertNotModified,
  type CloudClientContext,
  type CloudRequest,
  createCloudRequest,
  isStrongTag,
  quote,
  type SendCloudRequest,
} from './request.ts';
import { assertCoreProjection, type CloudSnapshot, isViewMoved } from './snapshot.ts';

export interface CloudOwner {
  user_id: string;
  /** Empty for a personal account. */
  org_id: string;
}

export type OrganizationAuthorization = 'allowed' | 'blocked' | 'unavailable';

export type CoreQuota = Record<
  MemoryTarget,
  { limits: QuotaLimits; usage: QuotaUsage; verified: boolean }
>;

/** Limits and usage of the core files. */
export interface CoreManagementView {
  core: CoreManagement;
  coreETag: string;
  byPath: ReadonlyMap<string, CoreManagement['files'][number]['management']>;
  etag?: string;
}

/** A prepared write. Its headers hold the idempotency key, so that it can be sent again. */
export type CloudWrite = Pick<CloudRequest, 'method' | 'path' | 'headers' | 'json'>;

const readTimeoutMs = 3000;
const managementTimeoutMs = 1000;
const maxSnapshotAttempts = 3;
const coreTargets = { '/MEMORY.md': 'memory', '/USER.md': 'user' } as const;

/** Creates the client for one account. */
export function createCloudMemoryClient(
  authManager: TokenSource,
  baseUrl: string,
  clientContext: CloudClientContext,
  identity: { accountId: string; orgId: string | null },
): CloudMemoryClient {
  return new CloudMemoryClient(createCloudRequest(authManager, baseUrl, clientContext), {
    user_id: identity.accountId,
    org_id: identity.orgId ?? '',
  });
}

/** Speaks to the cloud memory service and checks that its answers are complete and belong to the account. */
export class CloudMemoryClient {
  readonly #send: SendCloudRequest;
  readonly #owner: CloudOwner | undefined;
  #management: { view: CoreManagementView; datasetId: string } | undefined;

  constructor(send: SendCloudRequest, owner?: CloudOwner) {
    this.#send = send;
    this.#owner = owner;
  }

  /** Reads which state of the memory is current. Returns the tag alone if it is still `ifNoneMatch`. */
  async state(
    ifNoneMatch?: string,
    signal?: AbortSignal,
  ): Promise<{ state?: CloudMemoryState; etag: string }> {
    const { status, data, etag } = await this.#readConditionally(
      { path: '/v1/memories/state' },
      readTimeoutMs,
      ifNoneMatch,
      signal,
    );
    if (!isStrongTag(etag)) throw new CloudMemoryError('INVALID_STATE_ETAG');
    if (status === 304) {
      assertNotModified(ifNoneMatch, etag);
      return { etag };
    }
    if (status !== 200) throw new CloudMemoryError('INVALID_STATE_STATUS');
    const state = cloudMemoryStateSchema.parse(data);
    if (etag !== quote(state.view_version)) throw new CloudMemoryError('STATE_VIEW_MISMATCH');
    if (this.#owner && !this.#isOwner(state.owner)) {
      throw new CloudMemoryError('STATE_OWNER_MISMATCH', { status: 403 });
    }
    return { state, etag };
  }

  /** Reads the core files. Returns the tag alone if they have not changed. */
  async core(
    ifNoneMatch?: string,
    signal?: AbortSignal,
  ): Promise<{ core?: CloudCore; etag: string }> {
    const { status, data, etag } = await this.#readConditionally(
      { path: '/v1/memories/core' },
      readTimeoutMs,
      ifNoneMatch,
      signal,
    );
    if (!etag) throw new CloudMemoryError('MISSING_ETAG');
    if (etag.startsWith('W/')) throw new CloudMemoryError('WEAK_CORE_ETAG');
    if (status === 304) {
      assertNotModified(ifNoneMatch, etag);
      return { etag };
    }
    const core = coreSchema.parse(data);
    const paths = new Set(core.files.map(({ path }) => path));
    const isComplete = Object.keys(coreTargets).every((path) => paths.has(path));
    if (paths.size !== core.files.length || !isComplete) {
      throw new CloudMemoryError('INVALID_CORE_FILES');
    }
    return { core, etag };
  }

  async readCoreManagement(signal?: AbortSignal, datasetId?: string): Promise<CoreManagementView> {
    const cached =
      datasetId !== undefined && this.#management?.datasetId === datasetId
        ? this.#management.view
        : undefined;
    const { status, data, etag } = await this.#readConditionally(
      { path: '/v1/memories/core', query: { include: 'management' } },
      managementTimeoutMs,
      cached?.etag,
      signal,
    );
    if (status === 304) {
      assertNotModified(cached?.etag, etag);
      return cached!;
    }
    const core = coreManagementSchema.parse(data);
    const byPath = new Map(core.files.map(({ path, management }) => [path, management]));
    if (byPath.size !== 2) throw new CloudMemoryError('INVALID_CORE_FILES');
    const view = {
      core,
      coreETag: core.base_core_etag,
      byPath,
      ...(isStrongTag(etag) && { etag }),
    };
    if (datasetId !== undefined) this.#management = { view, datasetId };
    return view;
  }

  /** Returns the limits and the usage of the snapshot's core files. Throws `REPLICA_CHANGED` if it is outdated. */
  async coreQuota(snapshot: CloudSnapshot, signal?: AbortSignal): Promise<CoreQuota> {
    const datasetId = snapshot.publishedState?.dataset_id;
    const { byPath, coreETag } = await this.readCoreManagement(signal, datasetId);
    if (coreETag !== snapshot.coreETag) {
      throw new CloudMemoryError('REPLICA_CHANGED', { status: 503 });
    }
    const entries = Object.entries(coreTargets).map(([path, target]) => {
      const management = byPath.get(path);
      if (!management) throw new CloudMemoryError('INVALID_CORE_FILES');
      const { limit_bytes, hard_limit_bytes, used_bytes, total_bytes, verified } = management;
      const limits = { limit_bytes, hard_limit_bytes };
      return [target, { limits, usage: { used_bytes, total_bytes }, verified }] as const;
    });
    return Object.fromEntries(entries) as CoreQuota;
  }

  /** Returns whether the user's organisation lets this device keep memory in the cloud. */
  async readOrganizationAuthorization(): Promise<OrganizationAuthorization> {
    const data = await readConfig(this.#send);
    const { capabilities, context } = desktopOrganizationConfigSchema.parse(data);
    if (!this.#isOwner(context)) {
      throw new CloudMemoryError('CONFIG_OWNER_MISMATCH', { status: 403 });
    }
    const { can_write: canWrite, blocked_reason: reason } = capabilities;
    if (reason === 'organization_sync_disabled') return 'blocked';
    return canWrite && !reason ? 'allowed' : 'unavailable';
  }

  /** Returns undefined if the service does not keep a persona. */
  readPersonaConfig(signal?: AbortSignal): Promise<PersonaConfig | undefined> {
    return readPersonaConfig(this.#send, signal);
  }

  savePersonaConfig(
    configVersion: string,
    content: string,
    signal?: AbortSignal,
    beforeSend?: () => void,
  ): Promise<PersonaConfig> {
    return savePersonaConfig(this.#send, configVersion, content, signal, beforeSend);
  }

  listPage(
    filters: RecordFilters,
    withMemory: boolean,
    cursor?: string,
    viewVersion?: string,
    signal?: AbortSignal,
  ) {
    return listPage(this.#send, filters, withMemory, cursor, viewVersion, signal);
  }

  listView(filters: RecordFilters, withMemory: boolean, signal?: AbortSignal): Promise<RecordView> {
    return listView(this.#send, filters, withMemory, signal);
  }

  async list(
    filters: RecordFilters,
    withMemory: boolean,
    signal?: AbortSignal,
  ): Promise<CloudRecord[]> {
    return (await this.listView(filters, withMemory, signal)).records;
  }

  get(id: string, version?: string, signal?: AbortSignal): Promise<CloudRecord> {
    return getRecord(this.#send, id, version, signal);
  }

  /** Sends a prepared write and returns the service's answer. */
  async write(request: CloudWrite, signal?: AbortSignal): Promise<unknown> {
    return (await this.#send({ ...request, signal })).data;
  }

  /** Has the user's custom instructions reviewed. */
  async submitInstructions(
    id: string,
    instructions: { source: string; action: string; content: string },
  ): Promise<{ cleared: boolean }> {
    const answer = await this.write({
      method: 'POST',
      path: '/v1/memories/instructions-reviews',
      headers: { 'Idempotency-Key': `instructions_${id}` },
      json: { id, ...instructions },
    });
    return instructionsReviewSchema.parse(answer);
  }

  /** Reads the given state of the memory. Throws an error of `isViewMoved` if it changes meanwhile. */
  async snapshot(
    previous: CloudSnapshot | undefined,
    signal: AbortSignal | undefined,
    state: CloudMemoryState,
  ): Promise<CloudSnapshot> {
    const { core = previous?.core, etag } = await this.core(previous?.coreETag, signal);
    const { records: listed, viewVersion } = await this.listView({}, true, signal);
    if (!core || viewVersion !== state.view_version) {
      throw new CloudMemoryError('CORE_LIST_VIEW_CHANGED', { status: 412 });
    }
    // The positions of unchanged core files are still right, but the records name the current view.
    assertCoreProjection(core, quote(viewVersion), listed);
    const records = await this.#readInFull(listed, previous, signal);
    const personaConfig = await this.readPersonaConfig(signal);
    return { viewVersion, core, coreETag: etag, records, personaConfig };
  }

  /** Returns a snapshot of the current state, or `previous` itself if nothing has changed. */
  async synchronizedSnapshot(
    previous: CloudSnapshot | undefined,
    signal?: AbortSignal,
  ): Promise<CloudSnapshot> {
    for (let attempt = 1; ; attempt += 1) {
      try {
        const known = previous?.publishedState && quote(previous.viewVersion);
        const { state, etag } = await this.state(known, signal);
        if (!state) {
          if (!previous?.publishedState) throw new CloudMemoryError('MISSING_STATE_BASELINE');
          return previous;
        }
        const snapshot = await this.snapshot(previous, signal, state);
        const { state: moved } = await this.state(etag, signal);
        if (moved) throw new CloudMemoryError('VIEW_CHANGED', { status: 412 });
        return { ...snapshot, publishedState: state };
      } catch (error) {
        if (attempt >= maxSnapshotAttempts || !isViewMoved(error)) throw error;
      }
    }
  }

  /** Lists shorten long texts. A copy that holds only their beginnings would lose the rest with the next change. */
  async #readInFull(
    listed: readonly CloudRecord[],
    previous: CloudSnapshot | undefined,
    signal: AbortSignal | undefined,
  ): Promise<CloudRecord[]> {
    const known = new Map(previous?.records.map((record) => [record.id, record]));
    const records: CloudRecord[] = [];
    for (const { truncated, ...record } of listed) {
      const { id, version } = record;
      const earlier = known.get(id);
      const isKnown = earlier?.version === version && !earlier.truncated;
      const full = isKnown ? earlier : truncated ? await this.get(id, version, signal) : record;
      records.push({ ...record, memory: full.memory });
    }
    return records;
  }

  #readConditionally(
    request: Pick<CloudRequest, 'path' | 'query'>,
    timeoutMs: number,
    ifNoneMatch: string | undefined,
    caller: AbortSignal | undefined,
  ) {
    return withCloudMemoryDeadline(caller, timeoutMs, (signal) =>
      this.#send({
        ...request,
        method: 'GET',
        headers: {
          'Accept-Encoding': 'identity',
          ...(ifNoneMatch !== undefined && { 'If-None-Match': ifNoneMatch }),
        },
        acceptNotModified: true,
        signal,
      }),
    );
  }

  #isOwner({ user_id, org_id }: CloudOwner): boolean {
    return this.#owner?.user_id === user_id && this.#owner.org_id === org_id;
  }
}
