import {
  getChatIdentityScope,
  runWithChatIdentityScope,
  termOfIdentity,
} from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Lease } from '#main/lib/system/lease.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorName } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import { initAwarenessDir } from '../../store/seeds.ts';
import type { CloudReflectionResult } from '../../cloud-memory-access.ts';
import { getAwarenessDir, getLocalMemoryDirectory } from '../../store/awareness-paths.ts';
import type {
  CloudMemoryClient,
  OrganizationAuthorization,
} from '../client/cloud-memory-client.ts';
import { waitForCloudMemoryIdentity } from '../deadline.ts';
import { CloudMemoryLocalMigration } from '../migration/local-migration.ts';
import { retireRolloutWorkspace } from '../migration/rollout-workspace.ts';
import { CloudMigrationWriter, type SelectEntries } from '../migration/write-entries.ts';
import { type CloudAccount, getCloudMemoryRoot, statIfExists } from '../replica/account-root.ts';
import { CloudMemorySnapshotStore } from '../replica/snapshot-store.ts';
import type { RolloutPolicy } from '../rollout.ts';
import {
  CloudMemoryService,
  type CloudReflectionRequest,
} from '../service/cloud-memory-service.ts';
import { activateStored, type ActiveCloudAgent, advance, type CloudUse } from './activation.ts';
import { closeMemoryDirectory, publishCloudMemory, unbindCloudMemory } from './bindings.ts';

export interface CloudIdentity extends CloudAccount {
  scope: LocalIdentityScope;
}

export interface ActiveCloudMemoryDeps {
  /** Returns the signed-in account, or undefined if the profile has no cloud memory for it. */
  captureIdentity: () => CloudIdentity | undefined;
  /** Throws if the identity has changed, or a `CloudMemoryIdentityPendingError` until it is confirmed. */
  assertConfirmed: (identity: CloudIdentity) => void;
  /** Returns what the account may use, and whether the service has confirmed it in this run. */
  readRollout: (account: CloudAccount | undefined) => {
    policy: RolloutPolicy;
    isConfirmed: boolean;
  };
  createClient: (identity: CloudIdentity) => CloudMemoryClient;
  selectEntries: SelectEntries;
  reflect: (
    service: CloudMemoryService,
    request: CloudReflectionRequest,
  ) => Promise<CloudReflectionResult>;
  /** Asks the user whether the agent's local memory may move. */
  askConsent: (agent: ActiveCloudAgent) => Promise<void>;
  /** Called whenever the service has been reached. */
  onSynchronised: () => Promise<void>;
  isOwnershipConfirmed: boolean;
}

const syncIntervalMs = 5 * 60_000;
const foregroundIntervalMs = 30_000;
const firstRetryMs = 5000;
const maxRetryMs = 10 * 60_000;

const uses: Record<OrganizationAuthorization, CloudUse> = {
  allowed: 'on',
  blocked: 'off',
  unavailable: 'unknown',
};

const log = createCategoryLogger('CloudMemory');

/** Runs the cloud memory of the signed-in identity's agents. */
export class ActiveCloudMemory {
  readonly #deps: ActiveCloudMemoryDeps;
  readonly #agents = new Map<string, ActiveCloudAgent>();
  readonly #preparing = new Map<string, Promise<ActiveCloudAgent | undefined>>();
  readonly #fenced = new Map<string, CloudIdentity>();
  readonly #queue = new KeyedMutex();
  #identity: CloudIdentity | undefined;
  #epoch = 0;

  constructor(deps: ActiveCloudMemoryDeps) {
    this.#deps = deps;
  }

  /** Returns the agent if its memory is in the cloud or may move there. */
  get(agentName: string): ActiveCloudAgent | undefined {
    return this.#isCurrentIdentity() ? this.#agents.get(agentName) : undefined;
  }

  getPolicy(): RolloutPolicy {
    return this.#deps.readRollout(this.#deps.captureIdentity()).policy;
  }

  /** Loads what this device knows about the agent's cloud memory. It needs no network. */
  prepare(agentName: string): Promise<ActiveCloudAgent | undefined> {
    const identity = this.#deps.captureIdentity();
    if (!identity) {
      if (this.#identity) this.resetActiveServices(false);
      return Promise.resolve(undefined);
    }
    const owners = [this.#identity, ...this.#fenced.values()];
    if (owners.some((owner) => owner && !isSameAccount(owner, identity))) {
      this.resetActiveServices(false);
    }
    this.#identity = identity;
    let preparing = this.#preparing.get(agentName);
    if (!preparing) {
      preparing = runWithChatIdentityScope(identity.scope, () =>
        this.#create(agentName, identity),
      ).catch((error: unknown) => {
        log.error('Failed to open the cloud memory', { errorName: errorName(error) });
        this.#preparing.delete(agentName);
        return undefined;
      });
      this.#preparing.set(agentName, preparing);
    }
    return preparing;
  }

  /** Follows a change of what the account may use. */
  async reconsider(agentName: string): Promise<void> {
    const known = await this.prepare(agentName);
    if (known) {
      this.requestCloudMemorySync('rollout');
      return;
    }
    this.#preparing.delete(agentName);
    await this.prepare(agentName);
  }

  /**
   * Ends all services. With `fence` the memory of the identity stays the local copy of its cloud memory, so that
   * nothing is written to files that are out of use.
   */
  resetActiveServices(fence: boolean): void {
    this.#epoch += 1;
    const identity = this.#identity;
    const unbind = (agentName: string, owner: CloudIdentity | undefined): void => {
      if (owner) runWithChatIdentityScope(owner.scope, () => unbindCloudMemory(agentName));
    };
    if (!fence) {
      for (const [agentName, owner] of this.#fenced) unbind(agentName, owner);
      this.#fenced.clear();
    }
    for (const agent of this.#agents.values()) {
      clearTimeout(agent.timer);
      agent.service.dispose();
      if (fence && identity) this.#fenced.set(agent.agentName, identity);
      else unbind(agent.agentName, identity);
    }
    this.#agents.clear();
    this.#preparing.clear();
    this.#identity = undefined;
  }

  /** Asks the service for news, at most every 30 seconds if the user has only returned to the window. */
  requestCloudMemorySync(reason: string): void {
    if (!this.#isCurrentIdentity()) {
      this.resetActiveServices(false);
      return;
    }
    for (const agent of this.#agents.values()) {
      const isRecent = Date.now() - agent.service.lastCheckedAt() < foregroundIntervalMs;
      if (reason === 'foreground' && isRecent) continue;
      agent.attempt = 0;
      this.schedule(agent, reason);
    }
  }

  /** Drops what was remembered while the cloud was off. Its files stay on this device, out of use. */
  discardWorkspace(agent: ActiveCloudAgent): Promise<void> {
    return this.#queue.run(agent.agentName, async () => {
      const reopen = closeMemoryDirectory(
        agent.agentName,
        getLocalMemoryDirectory(agent.agentName),
      );
      try {
        await retireRolloutWorkspace(agent.service.store.root, agent.lease);
      } catch (error) {
        reopen();
        throw error;
      }
      agent.rejoin = undefined;
      await activateStored(agent);
      this.schedule(agent, 'migration_confirmed');
    });
  }

  schedule(agent: ActiveCloudAgent, reason: string, delayMs = 0): void {
    clearTimeout(agent.timer);
    agent.timer = setTimeout(() => void this.synchronise(agent, reason), delayMs).unref();
  }

  /** Brings the agent's memory up to date, and tries again later if that fails. It never rejects. */
  synchronise(agent: ActiveCloudAgent, reason: string): Promise<void> {
    const epoch = this.#epoch;
    const { scope } = this.#identity ?? {};
    if (!scope) return Promise.resolve();
    return this.#queue.run(agent.agentName, () =>
      runWithChatIdentityScope(scope, async () => {
        if (epoch !== this.#epoch) return;
        try {
          await waitForCloudMemoryIdentity(agent.assertConfirmed, agent.service.lifetime);
          await this.refreshUse(agent);
          if (epoch !== this.#epoch) return;
          await advance(agent, () => void this.#askConsent(agent));
          agent.attempt = 0;
          agent.retryAt = undefined;
          await this.#deps.onSynchronised();
          if (epoch === this.#epoch) this.schedule(agent, 'interval', syncIntervalMs);
        } catch (error) {
          if (epoch !== this.#epoch) return;
          agent.attempt += 1;
          const backoff = { firstMs: firstRetryMs, maxMs: maxRetryMs };
          const wait = backoffDelay(agent.attempt - 1, backoff);
          agent.retryAt = Date.now() + wait;
          const facts = { reason, attempt: agent.attempt, errorName: errorName(error) };
          log.warn('Failed to synchronise the cloud memory', { ...facts, error });
          this.schedule(agent, 'retry', wait);
        }
      }),
    );
  }

  /** Never rejects. The work does not wait for the answer, which may take the user days. */
  async #askConsent(agent: ActiveCloudAgent): Promise<void> {
    try {
      await this.#deps.askConsent(agent);
    } catch (error) {
      log.warn('Failed to ask for the move of the memory', { errorName: errorName(error) });
    }
  }

  /** Finds out whether the account may use cloud memory at the moment. */
  async refreshUse(agent: ActiveCloudAgent): Promise<void> {
    const { policy, isConfirmed } = this.#deps.readRollout(this.#identity);
    if (policy.enabled) {
      agent.use = uses[await agent.service.client.readOrganizationAuthorization()];
    } else if (isConfirmed) {
      agent.use = 'off';
    }
  }

  async #create(agentName: string, identity: CloudIdentity): Promise<ActiveCloudAgent | undefined> {
    const awarenessDir = getAwarenessDir(agentName);
    const root = getCloudMemoryRoot(awarenessDir, identity);
    // Nearly all accounts have no cloud memory, and their turns must not wait for it.
    if (!this.getPolicy().enabled && !(await statIfExists(root))) return undefined;
    const epoch = this.#epoch;
    await initAwarenessDir(agentName);
    const lease = new Lease(termOfIdentity(identity.scope));
    const assertConfirmed = (): void => this.#deps.assertConfirmed(identity);
    const client = this.#deps.createClient(identity);
    const store = new CloudMemorySnapshotStore({ root, awarenessDir, lease, assertConfirmed });
    await store.load();
    const service: CloudMemoryService = new CloudMemoryService({
      client,
      store,
      assertConfirmed,
      isEnabled: () => agent.use === 'on',
      checkAccess: () => this.refreshUse(agent),
      requestSync: () => this.schedule(agent, 'saved', firstRetryMs),
      reflect: this.#deps.reflect,
      async onPublished(snapshot) {
        if (agent.migration.complete) await publishCloudMemory(agent, snapshot);
      },
    });
    const migration = new CloudMemoryLocalMigration({
      client,
      stateDirectory: root,
      sourceDirectory: awarenessDir,
      isOwnershipConfirmed: this.#deps.isOwnershipConfirmed,
      lease,
      writer: new CloudMigrationWriter(service, this.#deps.selectEntries),
      closeSource: () => closeMemoryDirectory(agentName, awarenessDir),
    });
    await migration.loadState();
    const agent: ActiveCloudAgent = {
      agentName,
      awarenessDir,
      service,
      migration,
      lease,
      assertConfirmed,
      use: 'unknown',
      boundTo: undefined,
      rejoin: undefined,
      isTooLarge: false,
      timer: undefined,
      attempt: 0,
      retryAt: undefined,
    };
    await activateStored(agent);
    if (epoch !== this.#epoch) {
      service.dispose();
      unbindCloudMemory(agentName);
      return undefined;
    }
    this.#fenced.delete(agentName);
    this.#agents.set(agentName, agent);
    this.schedule(agent, 'start');
    return agent;
  }

  #isCurrentIdentity(): boolean {
    const current = this.#deps.captureIdentity();
    const isSame =
      this.#identity !== undefined && !!current && isSameAccount(this.#identity, current);
    const caller = getChatIdentityScope();
    return isSame && (!caller || isSameIdentityScope(caller, current.scope));
  }
}

function isSameAccount(a: CloudIdentity, b: CloudIdentity): boolean {
  return (
    isSameIdentityScope(a.scope, b.scope) &&
    a.baseUrl === b.baseUrl &&
    a.accountId === b.accountId &&
    a.orgId === b.orgId
  );
}
