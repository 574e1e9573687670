import path from 'node:path';
import { onTestFinished } from 'vitest';
import { fixedToken } from '#main/auth/api/api-session.ts';
import { assertLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { Lease } from '#main/lib/system/lease.ts';
import { cloudMemoryPath } from '#shared/memory/cloud-records.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { installTestIdentity, testIdentityScope } from '#test/identity.ts';
import { CloudMemoryIdentityPendingError, connectCloudMemory } from '../../cloud-memory-access.ts';
import { retryCloudRemovals } from '../../reminders/cloud-removals.ts';
import { DEFAULT_AGENT_NAME } from '../../store/awareness-paths.ts';
import { createCloudMemoryAccess } from '../active/access.ts';
import { ActiveCloudMemory } from '../active/active-cloud-memory.ts';
import { CloudMemoryMigrations } from '../active/migration-status.ts';
import { createCloudMemoryClient } from '../client/cloud-memory-client.ts';
import { CloudMemorySnapshotStore } from '../replica/snapshot-store.ts';
import { CloudMemoryService } from '../service/cloud-memory-service.ts';
import { planCoreEdit } from '../service/plan-edits.ts';

export const testBaseUrl = `${serviceOrigins.account}${cloudMemoryPath}`;

/** An account of a running back end. */
export interface TestAccount {
  fetch: typeof fetch;
  accessToken: string;
  accountId: string;
  orgId: string | null;
}

type Intercept = (
  request: { method: string; path: string },
  send: () => Promise<Response>,
) => Promise<Response>;

/** Returns a client for the account. `network.intercept` may disturb its requests. */
export function createTestClient(account: TestAccount) {
  const network: { intercept: Intercept } = { intercept: (_request, send) => send() };
  const client = createCloudMemoryClient(
    fixedToken(account.accessToken),
    testBaseUrl,
    {
      fetch: (url, init) => {
        const path = (url as URL).pathname.replace(cloudMemoryPath, '');
        return network.intercept({ method: init?.method ?? 'GET', path }, () =>
          account.fetch(url, init),
        );
      },
      lease: new Lease(),
      getClientHeaders: () => ({}),
    },
    account,
  );
  return { client, network };
}

/** Opens the account's cloud memory with its local copy in the directory. `start` opens it anew, as after a restart. */
export async function openTestService(account: TestAccount, awarenessDir: string) {
  const { client, network } = createTestClient(account);
  const root = path.join(awarenessDir, '.cloud-memory', 'account');
  const start = async () => {
    const store = new CloudMemorySnapshotStore({ root, awarenessDir, lease: new Lease() });
    await store.load();
    const service = new CloudMemoryService({
      client,
      store,
      isEnabled: () => true,
      assertConfirmed: () => {},
      requestSync: () => {},
    });
    onTestFinished(() => service.dispose());
    return service;
  };
  const service = await start();
  const add = (memory: string, importance?: string) =>
    service.edit(
      (snapshot) => planCoreEdit(snapshot, 'memory', [], [memory], () => importance),
      'memory',
    );
  const list = async () =>
    (await client.list({ scope: 'memory' }, true)).map(({ memory }) => memory);
  return { client, network, root, service, start, add, list };
}

/** Runs the cloud memory of a device whose files belong to the test identity `name`. */
export function startTestDevice(account: TestAccount, name: string) {
  const signOut = installTestIdentity(name);
  const scope = testIdentityScope(name);
  const { client, network } = createTestClient(account);
  const { accountId, orgId } = account;
  const cloudAccount = { accountId, orgId, baseUrl: testBaseUrl };
  const rollout = { isEnabled: true, isConfirmed: true };
  const state = { isPending: false };
  const questions: string[] = [];
  const cloud = new ActiveCloudMemory({
    captureIdentity: () => ({ ...cloudAccount, scope }),
    assertConfirmed: () => {
      assertLocalIdentityScope(scope);
      if (state.isPending) {
        throw new CloudMemoryIdentityPendingError(() => assertLocalIdentityScope(scope));
      }
    },
    readRollout: () => ({
      policy: {
        enabled: rollout.isEnabled,
        cloudRecallEnabled: false,
        cloudReflectionEnabled: false,
      },
      isConfirmed: rollout.isConfirmed,
    }),
    createClient: () => client,
    selectEntries: async (entries, core) =>
      entries
        .filter(({ memory }) => !core.some((record) => record.memory === memory))
        .map(({ metadata }) => metadata.source_key),
    reflect: () => Promise.reject(new Error('No model')),
    askConsent: async ({ agentName }) => void questions.push(agentName),
    onSynchronised: retryCloudRemovals,
    isOwnershipConfirmed: true,
  });
  const migrations = new CloudMemoryMigrations({
    active: cloud,
    captureAccount: () => cloudAccount,
  });
  const disconnect = connectCloudMemory(createCloudMemoryAccess(cloud));
  let isRunning = true;
  /** Ends the device as a killed application does: nothing is finished or tidied up. */
  const kill = (): void => {
    if (!isRunning) return;
    isRunning = false;
    cloud.resetActiveServices(false);
    disconnect();
    signOut();
  };
  onTestFinished(kill);
  return {
    client,
    network,
    rollout,
    state,
    questions,
    migrations,
    kill,
    run: <Result>(work: () => Result) => runWithChatIdentityScope(scope, work),
    async sync() {
      const agent = (await cloud.prepare(DEFAULT_AGENT_NAME))!;
      await cloud.synchronise(agent, 'test');
      return agent;
    },
  };
}
