import * as z from 'zod';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import {
  type CloudResourceListing,
  type CloudResourceReference,
  cloudResourceReferenceSchema,
} from '#shared/cloud-tasks/resources.ts';
import { type HubInstall, hubInstallListSchema } from '#shared/skill-hub/connector-records.ts';
import type { CloudTaskConfiguration } from '../connection/cloud-configuration.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import { type RequestContext, WindowRequests } from '../connection/window-requests.ts';
import { toCloudTaskError } from '../provider/provider-error.ts';
import { cloudResourceKey, listHubResources } from './hub-listing.ts';
import {
  type CloudResourceContext,
  requestCloudResource,
  type ResourceIndustry,
} from './skill-hub.ts';

interface Deps {
  context: RequestContext;
  configuration: () => CloudTaskConfiguration | undefined;
  user: () => CloudResourceContext['user'] | undefined;
  captureResourceIndustry: () => ResourceIndustry | undefined;
  language: () => 'en' | 'zh';
  fetch?: typeof globalThis.fetch;
}

interface ReferenceInput {
  scope: CloudScope;
  /** Set for a message to an existing task. */
  taskId?: string;
  resourceSelections?: readonly unknown[];
}

interface ConnectorChange {
  scope: CloudScope;
  connectorId: string;
}

interface Request extends CloudResourceContext {
  assertCurrent: () => void;
}

/** Lists what background tasks can be given, and installs connectors for them. */
export class CloudTaskConnectorService {
  readonly #deps: Deps;
  readonly #requests: WindowRequests;
  /** The connectors that are being changed, by identity, scope and connector. */
  readonly #writes = new Set<string>();
  #generation = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#requests = new WindowRequests(deps.context);
  }

  async list(owner: string, scope: CloudScope): Promise<CloudResourceListing> {
    return this.#run(owner, scope, (request) => this.#list(request));
  }

  /**
   * Checks the connectors that a message mentions. Throws `CAPABILITY_UNAVAILABLE` if one is no longer offered in the
   * form in which the user chose it.
   */
  async validateReferences(
    owner: string,
    { scope, taskId, resourceSelections = [] }: ReferenceInput,
  ): Promise<void> {
    const references = resourceSelections.map(parseReference);
    const connectors = references.filter(({ key }) => key.kind === 'connector');
    if (connectors.length === 0) return;
    await this.#run(owner, scope, async (request) => {
      const isWriting = connectors.some(({ key }) => this.#writes.has(writeKey(request, key.id)));
      // The connectors of a task are prepared before it starts.
      if (taskId !== undefined || isWriting) throw new CloudTaskError('CAPABILITY_UNAVAILABLE');
      const { items, sources } = await this.#list(request);
      const listed = new Map(items.map((item) => [cloudResourceKey(item.key), item]));
      const isOffered = ({ key, serialized, requiredConnectorKey }: CloudResourceReference) => {
        const item = listed.get(cloudResourceKey(key));
        return (
          item?.canMention === true &&
          sources[item.source].status === 'ready' &&
          item.selection?.serialized === serialized &&
          item.selection.requiredConnectorKey === requiredConnectorKey
        );
      };
      if (!connectors.every(isOffered)) throw new CloudTaskError('CAPABILITY_UNAVAILABLE');
    });
  }

  async setInstalled(
    owner: string,
    { installed, ...change }: ConnectorChange & { installed: boolean },
  ): Promise<void> {
    await this.#change(owner, change, async (request, install) => {
      if (installed === (install !== undefined)) return;
      if (install) {
        await requestCloudResource(request, installPath(install), {}, { method: 'DELETE' });
        return;
      }
      const json = { resource_type: 'connector', resource_id: change.connectorId, enabled: true };
      await requestCloudResource(request, 'installs', {}, { method: 'POST', json });
    });
  }

  async setEnabled(
    owner: string,
    { enabled, ...change }: ConnectorChange & { enabled: boolean },
  ): Promise<void> {
    await this.#change(owner, change, async (request, install) => {
      if (!install) throw new CloudTaskError('NOT_FOUND');
      const json = { enabled };
      await requestCloudResource(request, installPath(install), {}, { method: 'PATCH', json });
    });
  }

  /** Ends the requests of a closed window. */
  release(owner: string): void {
    this.#requests.release(owner);
  }

  dispose(): void {
    this.#requests.dispose();
  }

  async #list(request: Request): Promise<CloudResourceListing> {
    this.#generation += 1;
    const listing = await listHubResources(request, this.#generation, this.#deps.language());
    request.assertCurrent();
    return { ...listing, canChangeConnectors: canChangeConnectors(request) };
  }

  async #change(
    owner: string,
    { scope, connectorId }: ConnectorChange,
    write: (request: Request, install: HubInstall | undefined) => Promise<void>,
  ): Promise<void> {
    await this.#run(owner, scope, async (request) => {
      if (!canChangeConnectors(request)) throw new CloudTaskError('CAPABILITY_UNAVAILABLE');
      const key = writeKey(request, connectorId);
      if (this.#writes.has(key)) throw new CloudTaskError('TASK_BUSY');
      this.#writes.add(key);
      try {
        const params = { resource_type: 'connector' };
        const answer = await requestCloudResource(request, 'installs', params);
        const { items } = hubInstallListSchema.parse(answer);
        request.assertCurrent();
        await write(
          request,
          items.find((one) => one.resource_type === 'connector' && one.resource_id === connectorId),
        );
      } finally {
        this.#writes.delete(key);
      }
    });
  }

  async #run<Result>(
    owner: string,
    scope: CloudScope,
    operation: (request: Request) => Promise<Result>,
  ): Promise<Result> {
    const { configuration, user, captureResourceIndustry, fetch } = this.#deps;
    return this.#requests.run(owner, scope, async (window) => {
      const account = user();
      if (!account) throw new CloudTaskError('AUTH_REQUIRED');
      const industry = captureResourceIndustry();
      const assertCurrent = (): void => {
        window.assertCurrent();
        if (industry?.isCurrent() === false) throw new CloudTaskError('STALE_CONTEXT');
      };
      const request = { ...window, configuration: configuration(), user: account, industry, fetch };
      try {
        const result = await operation({ ...request, assertCurrent });
        assertCurrent();
        return result;
      } catch (error) {
        if (error instanceof z.ZodError) throw new CloudTaskError('PROTOCOL_UNSUPPORTED');
        throw toCloudTaskError(error);
      }
    });
  }
}

function parseReference(value: unknown): CloudResourceReference {
  const { data } = cloudResourceReferenceSchema.safeParse(value);
  if (!data) throw new CloudTaskError('PROTOCOL_UNSUPPORTED');
  return data;
}

function canChangeConnectors({ configuration, user }: CloudResourceContext): boolean {
  const { connectorWriteContract, connectorWriteTargets } = configuration?.policy ?? {};
  const target = user.isBiz ? 'biz' : 'c';
  return (
    connectorWriteContract === 'hub-install-enabled-v1' &&
    connectorWriteTargets?.includes(target) === true
  );
}

function writeKey({ lease }: CloudResourceContext, connectorId: string): string {
  const { runtimeId, generation } = lease.scope;
  return JSON.stringify([lease.identityKey, runtimeId, generation, connectorId]);
}

function installPath({ id }: HubInstall): string {
  return `installs/${encodeURIComponent(id)}`;
}
