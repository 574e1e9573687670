import * as z from 'zod';
import { isTorvaneOrganization } from '#main/auth/staff-organization.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { parseUrl } from '#shared/profile/urls.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import { type CloudTaskHttpRequest, requestCloudTaskHttp } from '../connection/cloud-task-http.ts';
import { type RequestContext, WindowRequests } from '../connection/window-requests.ts';
import { toCloudTaskError } from '../provider/provider-error.ts';
import type { DesktopExecutions } from './desktop-executions.ts';
import {
  BPMS_PROVIDER_ID,
  type CatalogueEntry,
  catalogueEntrySchema,
  selectCatalogueEntry,
  TAMBLO_PROVIDER_ID,
} from './event-catalogue.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    automationService: 'SOURCE_UNAVAILABLE';
  }
}

interface Deps {
  context: RequestContext;
  /** Returns the address of the automation service, if there is one. */
  serviceUrl: () => string | undefined;
  orgId: () => string | null;
  log: CategoryLogger;
  fetch?: typeof globalThis.fetch;
}

type Read = (path: string, params?: CloudTaskHttpRequest['params']) => Promise<unknown>;

/** An origin of events, as the screens show it. */
export interface AutomationProvider {
  id: string;
  available: true;
  transport: 'webhook';
  events: {
    id: string;
    description?: string;
    creationEnabled: true;
    /** What a trigger of the event has to name. */
    fields: { name: 'roleType' | 'targetId'; required: true }[];
    filterFields: string[];
    /** Maps the fields to their types. */
    cloudFields: Record<string, string>;
  }[];
}

export interface AutomationOption {
  id: string;
  name: string;
  deleted: boolean;
  kind?: 'scheduled';
}

interface SharedRead {
  startedAt: number;
  answer: Promise<DesktopExecutions>;
}

const sharedForMs = 250;
const pageSize = 100;
const maxPages = 100;
/** The requests belong to no window. */
const owner = 'automations';

const ruleSchema = z.object({ id: z.string().min(1), name: z.string(), status: z.string() });
const taskSchema = z.object({
  id: z.string().min(1),
  name: z.string(),
  deleted: z.boolean().optional(),
});
const listSchema = z.object({
  items: z.array(z.unknown()),
  paging: z.object({ has_more: z.boolean() }).optional(),
});
const relationSchema = z.object({
  device_id: z.string(),
  items: z.array(
    z.object({ session_id: z.string(), rule_id: z.string(), rule_name: z.string().optional() }),
  ),
});

/** Checks the address of an automation service. Throws `SOURCE_UNAVAILABLE` if it is not safe to use. */
export function endpoint(address: string | undefined): string {
  const url = parseUrl(address ?? '');
  const isLocal = ['localhost', '127.0.0.1', '[::1]'].includes(url?.hostname ?? '');
  const isSafe = url?.protocol === 'https:' || (url?.protocol === 'http:' && isLocal);
  // An empty query or fragment leaves its mark only in the text.
  if (!url || !isSafe || url.username || url.password || /[?#]/.test(url.href))
    throw new CodedError('SOURCE_UNAVAILABLE');
  return url.href.replace(/\/$/, '');
}

/** Reads rules that start tasks when something happens elsewhere. */
export class CloudAutomationService {
  readonly #deps: Deps;
  readonly #requests: WindowRequests;
  readonly #executions = new Map<string, SharedRead>();

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#requests = new WindowRequests(deps.context);
  }

  /** Returns the events for which rules can be made here. */
  async events(read: Read, orgId: string | null): Promise<CatalogueEntry[]> {
    const isStaff = isTorvaneOrganization(orgId);
    const entries = z.array(z.unknown()).parse(await read('events'));
    return entries.flatMap((entry) => {
      const { data } = catalogueEntrySchema.safeParse(entry);
      return (data && selectCatalogueEntry(data, isStaff)) ?? [];
    });
  }

  async providers(scope: CloudScope): Promise<AutomationProvider[]> {
    const events = await this.#run(scope, (read) => this.events(read, this.#deps.orgId()));
    return [BPMS_PROVIDER_ID, TAMBLO_PROVIDER_ID].flatMap((id) => {
      const own = events.filter(({ provider }) => provider === id);
      if (own.length === 0 && id === BPMS_PROVIDER_ID) return [];
      return { id, available: true, transport: 'webhook', events: own.map(describeEvent) };
    });
  }

  /** Lists the rules, and if asked for also the schedules, by which tasks can be selected. */
  async listOptions(
    scope: CloudScope,
    { includeDeleted = false, includeScheduledTasks = false } = {},
  ): Promise<AutomationOption[]> {
    return this.#run(scope, async (read) => {
      const rules = listSchema.parse(await read('rules')).items.flatMap((row) => {
        const { data } = ruleSchema.safeParse(row);
        if (!data) return [];
        const { id, name, status } = data;
        return { id, name, deleted: status === 'deleted' };
      });
      const options = rules.filter(({ deleted }) => includeDeleted || !deleted);
      return includeScheduledTasks
        ? [...options, ...(await readSchedules(read, includeDeleted))]
        : options;
    });
  }

  /** Returns what automations have run on a computer. Callers of the same moment share one request. */
  async desktopSessionGroups(
    scope: CloudScope,
    deviceId: string,
    cursor = '',
  ): Promise<DesktopExecutions> {
    const startedAt = performance.now();
    const credential = await this.#deps.context.acquireCredential(scope);
    const identityKey = credential.kind === 'ready' && credential.lease.identityKey;
    const key = JSON.stringify([scope.runtimeId, scope.generation, deviceId, identityKey, cursor]);
    const known = this.#executions.get(key);
    const isShared = known !== undefined && startedAt - known.startedAt <= sharedForMs;
    const current = isShared
      ? known
      : { startedAt, answer: this.#readExecutions(scope, deviceId, cursor) };
    if (!isShared) this.#executions.set(key, current);
    try {
      const { items } = await current.answer;
      this.#deps.log.info('Desktop execution relation query completed', {
        scope,
        deviceId,
        isShared,
        waitMs: Math.round(performance.now() - startedAt),
        count: items.length,
      });
      return { scope: { ...scope }, deviceId, items: items.map((item) => ({ ...item })) };
    } finally {
      if (this.#executions.get(key) === current) this.#executions.delete(key);
    }
  }

  dispose(): void {
    this.#requests.dispose();
  }

  #readExecutions(scope: CloudScope, deviceId: string, cursor: string): Promise<DesktopExecutions> {
    return this.#run(scope, async (read) => {
      const params = { device_id: deviceId, cursor: cursor || undefined };
      const answer = relationSchema.parse(await read('desktop-executions', params));
      if (answer.device_id !== deviceId) throw new CloudTaskError('PROTOCOL_UNSUPPORTED');
      const items = answer.items.map((item) => ({
        sessionId: item.session_id,
        ruleId: item.rule_id,
        ...(item.rule_name !== undefined && { ruleName: item.rule_name }),
      }));
      return { scope, deviceId, items };
    });
  }

  #run<Result>(scope: CloudScope, operation: (read: Read) => Promise<Result>): Promise<Result> {
    const baseUrl = endpoint(this.#deps.serviceUrl());
    return this.#requests.run(owner, scope, async ({ lease, signal }) => {
      const headers = { Authorization: `Bearer ${lease.token}` };
      const read: Read = async (path, params) => {
        const request = { baseUrl, path, params, headers, signal };
        const { fetch } = this.#deps;
        return (await requestCloudTaskHttp('CloudAutomations', path, request, { fetch })).data;
      };
      try {
        return await operation(read);
      } catch (error) {
        if (error instanceof z.ZodError) throw new CloudTaskError('PROTOCOL_UNSUPPORTED');
        throw toCloudTaskError(error);
      }
    });
  }
}

function describeEvent(entry: CatalogueEntry): AutomationProvider['events'][number] {
  const { key, target, description, fields } = entry;
  const name = target === 'role' ? 'roleType' : 'targetId';
  return {
    id: key,
    ...(description !== undefined && { description }),
    creationEnabled: true,
    fields: target === 'none' ? [] : [{ name, required: true }],
    filterFields: Object.keys(fields),
    cloudFields: fields,
  };
}

async function readSchedules(read: Read, includeDeleted: boolean): Promise<AutomationOption[]> {
  const options: AutomationOption[] = [];
  for (let page = 1, hasMore = true; hasMore && page <= maxPages; page += 1) {
    const params = { page, size: pageSize, include_deleted: includeDeleted || undefined };
    const { items, paging } = listSchema.parse(await read('tasks', params));
    hasMore = paging?.has_more ?? false;
    options.push(
      ...items.flatMap((row) => {
        const { data } = taskSchema.safeParse(row);
        if (!data) return [];
        const { id, name, deleted = false } = data;
        return { id, name, deleted, kind: 'scheduled' as const };
      }),
    );
  }
  return options;
}
