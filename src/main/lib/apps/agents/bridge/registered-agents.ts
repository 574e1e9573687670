import { randomUUID } from 'node:crypto';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AgentRegistrationOrigin } from '../../host/invocation-context.ts';
import { invalidRequest } from '../capability-requests.ts';
import {
  type AgentSpec,
  createAgentSpecDigest,
  normalizeAgentSpec,
} from '../definitions/agent-spec.ts';
import type { AssembledAgentDefinition } from '../definitions/assemble-spec.ts';
import type {
  AgentDefinition,
  AgentDefinitionRepository,
} from '../definitions/definition-repository.ts';
import { type TrackOperation, trackOperation } from './track-operation.ts';
import type { AgentHandle, WorkerLeases } from './worker-leases.ts';

const defaultAgentPage = 30;
const maxAgentPage = 100;

/** An agent as its application reads it back. The main agent answers in sessions that name no other. */
interface ListedAgent {
  readonly id?: string;
  readonly version?: string;
  readonly digest?: string;
  readonly title?: string;
  readonly role?: 'main' | 'custom';
  readonly definition: AgentSpec | null;
}

export interface RegistryDeps {
  readonly definitions: AgentDefinitionRepository;
  /** Asks the application's code for its main agent. Returns undefined if it has none. */
  readonly resolveMainAgent: (
    signal?: AbortSignal,
  ) => Promise<AssembledAgentDefinition | undefined>;
  readonly track: TrackOperation;
}

/** The agents of one application: the main one, and those that its workers have registered. */
export class RegisteredAgents {
  readonly #appId: string;
  readonly #leases: WorkerLeases;
  readonly #deps: RegistryDeps;

  constructor(appId: string, leases: WorkerLeases, deps: RegistryDeps) {
    this.#appId = appId;
    this.#leases = leases;
    this.#deps = deps;
  }

  /** Registers an agent beside the main one. The same agent gets the same handle. */
  register(value: unknown, caller: AgentRegistrationOrigin): Promise<AgentHandle> {
    const facts = {
      appId: this.#appId,
      operation: 'register',
      workerRole: caller.worker.role,
    } as const;
    return trackOperation(this.#deps.track, facts, () =>
      this.#leases.operate(caller, 'CAPABILITY_REVOKED', (lease) => {
        const spec = normalizeAgentSpec(value);
        const digest = createAgentSpecDigest(spec);
        const known = [...lease.handles.values()].find(({ handle }) => handle.digest === digest);
        if (known) return known.handle;
        const appId = this.#appId;
        const { installationId, packageOperationId } = caller.runtimeOrigin;
        const definition = { appId, installationId, packageOperationId, spec, digest };
        const { definitions } = this.#deps;
        const isKnown = definitions.getCurrent({ ...definition, agentId: spec.id }) !== undefined;
        const { id, version } = spec;
        const result = definitions.mutate(definition, isKnown ? 'update' : 'create');
        // An agent may return to an earlier version, which is stored already.
        const accepted = { appId, agentId: id, agentVersion: version, agentDigest: digest };
        if (result === 'conflict' && !definitions.resolve(accepted)) {
          const message = 'Agent definition version has different content';
          throw new AgentCapabilityError('AGENT_REGISTRATION_CONFLICT', message);
        }
        const handle = Object.freeze({ handleId: randomUUID(), id, version, digest });
        const origin = { appId, installationId, operationId: packageOperationId };
        const assembled = { origin, spec, digest, agentHooks: [], hasContext: false };
        lease.handles.set(handle.handleId, { handle, definition: assembled });
        return handle;
      }),
    );
  }

  /** Returns the agent that a handle stands for. */
  require(handleId: string, caller: AgentRegistrationOrigin): Promise<AssembledAgentDefinition> {
    return this.#leases.operate(caller, 'AGENT_HANDLE_REVOKED', ({ handles }) => {
      const registration = handles.get(handleId);
      if (registration) return registration.definition;
      const message = 'the Agent handle is no longer valid for this runtime generation';
      throw new AgentCapabilityError('AGENT_HANDLE_REVOKED', message, { param: 'agent' });
    });
  }

  /** Returns an agent, by default the main one. */
  async get(
    { id }: { readonly id?: unknown },
    caller: AgentRegistrationOrigin,
    signal?: AbortSignal,
  ): Promise<ListedAgent | undefined> {
    if (id !== undefined && !isFilled(id)) {
      throw invalidRequest('Agent id must be a non-empty string', 'id');
    }
    if (id === undefined) {
      const main = await this.previewMain(caller, signal);
      return main ? describeAgent(main, main) : { definition: null };
    }
    return this.#leases.operate(caller, 'CAPABILITY_REVOKED', () => {
      const { definitions } = this.#deps;
      const origin = caller.runtimeOrigin;
      const agent = definitions.getCurrent({ ...origin, agentId: id });
      return agent && describeAgent(agent, definitions.resolveMain(origin));
    });
  }

  /** Returns the current version of each agent, by their ids. */
  async list(
    { limit = defaultAgentPage, cursor }: { readonly limit?: unknown; readonly cursor?: unknown },
    caller: AgentRegistrationOrigin,
    signal?: AbortSignal,
  ): Promise<{
    readonly data: readonly ListedAgent[];
    readonly nextCursor: string | null;
    readonly hasMore: boolean;
  }> {
    if (!Number.isSafeInteger(limit) || Number(limit) < 1 || Number(limit) > maxAgentPage) {
      throw invalidRequest(`Agent list limit must be between 1 and ${maxAgentPage}`, 'limit');
    }
    if (cursor !== undefined && !isFilled(cursor)) {
      throw invalidRequest('Agent list cursor must be a non-empty string', 'cursor');
    }
    const main = await this.previewMain(caller, signal);
    const count = Number(limit);
    const { definitions } = this.#deps;
    const found = definitions.listCurrent(caller.runtimeOrigin, cursor ?? null, count + 1);
    const data = found.slice(0, count).map((agent) => describeAgent(agent, main));
    const hasMore = found.length > count;
    return { data, hasMore, nextCursor: hasMore ? (data.at(-1)?.id ?? null) : null };
  }

  /** Publishes the main agent as the application's code describes it now. */
  previewMain(
    caller: AgentRegistrationOrigin,
    signal?: AbortSignal,
  ): Promise<AgentDefinition | undefined> {
    return this.#leases.operate(caller, 'CAPABILITY_REVOKED', async (_lease, assertActive) => {
      const { definitions, resolveMainAgent } = this.#deps;
      const main = await resolveMainAgent(signal);
      signal?.throwIfAborted();
      assertActive();
      if (!main) {
        definitions.clearMain(this.#appId);
        return undefined;
      }
      const { spec, digest } = main;
      return definitions.publishMain({ ...caller.runtimeOrigin, spec, digest });
    });
  }
}

function describeAgent(
  { spec, digest }: Pick<AgentDefinition, 'spec' | 'digest'>,
  main: Pick<AgentDefinition, 'spec'> | undefined,
): ListedAgent {
  const { id, version, title } = spec;
  const role = id === main?.spec.id ? 'main' : 'custom';
  return { id, version, digest, ...(title !== undefined && { title }), role, definition: spec };
}

function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}
