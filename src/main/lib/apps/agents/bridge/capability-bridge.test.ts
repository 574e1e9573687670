import { expect, test } from 'vitest';
import type { AgentRegistrationOrigin } from '../../host/invocation-context.ts';
import { AgentSessionCommands } from '../runtime/session-commands.ts';
import { openDatabase } from '../responses/test/test-responses.ts';
import { AgentDefinitionRepository } from '../definitions/definition-repository.ts';
import { assembleAgentSpec, type AssembledAgentDefinition } from '../definitions/assemble-spec.ts';
import { SessionCreationRepository } from '../sessions/own-agent/session-store.ts';
import { AgentCapabilityBridge, type BridgeDeps } from './capability-bridge.ts';

const appId = 'com.example.notes';
const instructions = 'Draft polite reminders.';
const installation = { appId, installationId: 'installation' };

function createCaller({
  instance = 'first',
  kind = 'main' as 'main' | 'service',
  app = appId,
} = {}): AgentRegistrationOrigin {
  const worker = {
    ...installation,
    workerId: `${appId}:${kind}`,
    role: kind === 'main' ? 'app' : 'service',
    generation: 1,
    processInstanceId: instance,
    pid: 1,
  } as const;
  const runtimeEntity =
    kind === 'main'
      ? ({ kind, mainInstanceId: instance } as const)
      : ({ kind, serviceId: 'service', serviceInstanceId: instance } as const);
  const runtimeOrigin = { ...installation, appId: app, packageOperationId: 'one', runtimeEntity };
  return { worker, runtimeOrigin };
}

function createBridge() {
  const database = openDatabase();
  const databases = { forApp: () => database, assertCurrentAccess() {} };
  const invalidated: number[] = [];
  const tracked: string[] = [];
  const provided: { main?: AssembledAgentDefinition } = {};
  let generation = 0;
  const sessions = new SessionCreationRepository({ databases });
  const { id: appSessionId } = sessions.createBound(
    { clientRequestId: 'first', state: null },
    { appId, assertCurrent() {} },
    { requestDigest: 'first', installationId: installation.installationId },
  );
  const bridge = new AgentCapabilityBridge(appId, `nkapp:${appId}`, {
    definitions: new AgentDefinitionRepository(databases),
    sessions,
    responses: {
      invalidateBinding: async (binding) => void invalidated.push(binding.generation),
    } as Partial<BridgeDeps['responses']> as BridgeDeps['responses'],
    resolveMainAgent: async () => provided.main,
    updateSessionAgent: async () => {},
    keepRunning() {},
    principal: { type: 'user', id: 'ada' },
    nextGeneration: () => (generation += 1),
    track: ({ operation, result, errorCode }) =>
      void tracked.push([operation, result, errorCode].filter(Boolean).join(' ')),
  });
  return { bridge, provided, invalidated, tracked, appSessionId };
}

test('a worker registers agents, whose handles end with it', async () => {
  const { bridge, tracked, invalidated, appSessionId } = createBridge();
  const caller = createCaller();
  const agent = { id: 'drafter', version: '1', instructions };
  const handle = await bridge.agents.register(agent, caller);
  expect(await bridge.agents.register(agent, caller)).toBe(handle);
  const changed = { ...agent, instructions: 'Other' };
  const conflict = { code: 'AGENT_REGISTRATION_CONFLICT' };
  await expect(bridge.agents.register(changed, caller)).rejects.toMatchObject(conflict);
  expect(tracked).toEqual([
    'register success',
    'register success',
    'register failure AGENT_REGISTRATION_CONFLICT',
  ]);
  expect(await bridge.agents.require(handle.handleId, caller)).toMatchObject({
    spec: agent,
    digest: handle.digest,
  });

  const next = createCaller({ instance: 'second' });
  const { binding } = await bridge.resolveSessionContext({ appSessionId }, next);
  await bridge.workers.invalidateWorker(caller.worker);
  expect(invalidated).toEqual([1]);
  const revoked = { code: 'AGENT_HANDLE_REVOKED' };
  for (const one of [caller, next]) {
    await expect(bridge.agents.require(handle.handleId, one)).rejects.toMatchObject(revoked);
  }
  bridge.workers.assertBindingUsable(binding);
  await bridge.workers.dispose();
  expect(() => bridge.workers.assertBindingUsable(binding)).toThrow('no longer active');
  await expect(bridge.agents.list({}, next)).rejects.toMatchObject({ code: 'CAPABILITY_REVOKED' });
});

test('an agent whose instructions follow a setting can return to earlier ones', async () => {
  const { bridge } = createBridge();
  const register = async (tone: string, instance: string) =>
    bridge.agents.register({ id: 'drafter', instructions: tone }, createCaller({ instance }));
  const { digest } = await register('Warm', '1');
  await register('Short', '2');
  const again = await register('Warm', '3');
  expect(again.digest).toBe(digest);
  const caller = createCaller({ instance: '3' });
  expect(await bridge.agents.require(again.handleId, caller)).toMatchObject({ digest });
});

test('agents are listed by their ids, and the main one as the application describes it now', async () => {
  const { bridge, provided } = createBridge();
  const caller = createCaller();
  expect(await bridge.agents.get({}, caller)).toEqual({ definition: null });
  for (let index = 0; index < 30; index += 1) {
    await bridge.agents.register({ id: `agent-${10 + index}`, instructions }, caller);
  }
  const manifest = { name: 'Notes', permissions: [] };
  const callbacks = { provideAgent: true, provideAgentContext: false };
  const catalog = { tools: [], agentHooks: [], definitionCallbacks: callbacks };
  const app = { ...installation, operationId: 'one', manifest };
  provided.main = assembleAgentSpec({ instructions }, app, catalog as never);

  const first = await bridge.agents.list({}, caller);
  expect(first).toMatchObject({ hasMore: true, nextCursor: 'agent-39' });
  expect(first.data).toHaveLength(30);
  const last = await bridge.agents.list({ cursor: first.nextCursor }, caller);
  expect(last).toMatchObject({
    hasMore: false,
    nextCursor: null,
    data: [{ id: appId, role: 'main', title: 'Notes', digest: provided.main.digest }],
  });
  expect(await bridge.agents.get({ id: 'agent-10' }, caller)).toMatchObject({ role: 'custom' });
  expect(await bridge.agents.get({ id: 'missing' }, caller)).toBeUndefined();
  for (const query of [{ limit: 0 }, { limit: 101 }, { limit: 2.5 }, { cursor: ' ' }]) {
    await expect(bridge.agents.list(query, caller)).rejects.toMatchObject({
      code: 'INVALID_REQUEST',
    });
  }
});

test('only the Main of the application itself gets the context of a session', async () => {
  const { bridge, appSessionId } = createBridge();
  const resolve = async (caller: AgentRegistrationOrigin) =>
    bridge.resolveSessionContext({ appSessionId }, caller);
  expect(await resolve(createCaller())).toMatchObject({ appSessionId, agent: { source: 'host' } });
  await expect(resolve(createCaller({ kind: 'service' }))).rejects.toMatchObject({
    code: 'CAPABILITY_REVOKED',
  });
  await expect(resolve(createCaller({ app: 'com.example.spy' }))).rejects.toThrow('does not match');
});

test('a request id creates a session of one kind only', async () => {
  const commands = new AgentSessionCommands();
  const create = (kind: 'agentDock' | 'desk', clientRequestId: string) =>
    commands.createSession(
      { kind, clientRequestId },
      {
        appId,
        assertCurrent() {},
        hasCreation: (known, id) => known === 'agentDock' && id === 'taken',
        create: async () => kind,
      },
    );
  expect(await create('agentDock', 'taken')).toBe('agentDock');
  expect(await create('desk', 'free')).toBe('desk');
  await expect(create('desk', 'taken')).rejects.toThrow('belongs to a agentDock Session');
});
