import { expect, onTestFinished, test } from 'vitest';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { CloudResourceItem } from '#shared/cloud-tasks/resources.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import type { CloudTaskConfiguration } from '../connection/cloud-configuration.ts';
import type { CloudScopeSnapshot } from '../connection/cloud-context.ts';
import { CloudTaskConnectorService } from './cloud-task-connector-service.ts';
import { item } from './hub-listing.ts';
import { captureCloudSkillSend } from './skill-send-tracking.ts';
import { type CloudResourceContext, visibility } from './skill-hub.ts';

const scope: CloudScope = { runtimeId: 'runtime', generation: 1 };
const policy: CloudTaskConfiguration['policy'] = {
  enabled: true,
  resourceContract: 'skill-hub-v1',
  resourceMentionContract: 'resource-mentions-v1',
  connectorPreparationContract: 'required-connectors-v1',
  connectorWriteContract: 'hub-install-enabled-v1',
  connectorWriteTargets: ['c'],
  connectorVisibilityByOrg: { org: [' Secret-CRM '] },
};

async function setUp(user: CloudResourceContext['user'] = { isBiz: false, orgId: null }) {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  const { accessToken: token } = backend.signIn();
  const current: CloudScopeSnapshot = { ready: true, scope };
  const listeners = new Set<(snapshot: CloudScopeSnapshot) => void>();
  /** A test replaces `intercept` to disturb requests. */
  const network = {
    intercept: (_request: string, send: () => Promise<Response>): Promise<Response> => send(),
  };
  const service = new CloudTaskConnectorService({
    context: {
      acquireCredential: async () => ({
        kind: 'ready',
        lease: { token, identityKey: 'identity', scope: current.scope },
      }),
      getScopeSnapshot: () => current,
      isCurrent: (lease) => sameCloudScope(lease.scope, current.scope),
      subscribeContext(listener) {
        listeners.add(listener);
        return () => void listeners.delete(listener);
      },
    },
    configuration: () => ({ resourceApiBaseUrl: serviceOrigins.api, policy }),
    user: () => user,
    captureResourceIndustry: () => undefined,
    language: () => 'en',
    fetch: (url, init) =>
      network.intercept(`${init?.method} ${new URL(url as URL).pathname}`, () =>
        backend.fetch(url, init),
      ),
  });
  onTestFinished(() => service.dispose());
  const changeContext = (change: Partial<CloudScopeSnapshot>): void => {
    Object.assign(current, change);
    for (const listener of listeners) listener(current);
  };
  const findConnector = async (): Promise<CloudResourceItem> => {
    const { items } = await service.list('1', scope);
    return items.find(({ source, canMention }) => source === 'connector' && canMention)!;
  };
  return { changeContext, findConnector, network, service };
}

test('a message may mention a connector only as it is offered now', async () => {
  const { findConnector, service } = await setUp();
  const { items, sources } = await service.list('1', scope);
  expect(Object.values(sources).map(({ status }) => status)).toEqual(['ready', 'ready', 'ready']);
  const skill = items.find(({ source }) => source === 'skill')!;
  expect(skill).toMatchObject({ canMention: true, serialized: `@[skill:${skill.key.id}]` });
  // These need the user's sign-in, which a task in the background does not have.
  const signedIn = items.find(({ key }) => key.id === 'connector.notion')!;
  expect(signedIn).toMatchObject({ canMention: false, reason: 'unavailable' });
  expect(signedIn).not.toHaveProperty('selection');

  const { key, selection } = await findConnector();
  const reference = { key, ...selection! };
  await service.validateReferences('1', { scope, resourceSelections: [reference] });
  const refused = [
    { scope, taskId: 'task', resourceSelections: [reference] },
    { scope, resourceSelections: [{ ...reference, requiredConnectorKey: 'other' }] },
    { scope, resourceSelections: [{ ...reference, serialized: '@[mcp-server:other:Other]' }] },
    { scope, resourceSelections: [{ key: signedIn.key, serialized: signedIn.serialized }] },
  ];
  for (const input of refused)
    await expect(service.validateReferences('1', input)).rejects.toThrow('CAPABILITY_UNAVAILABLE');
});

test('connectors are installed for the account, one change at a time', async () => {
  const { findConnector, network, service } = await setUp();
  const { key, selection } = await findConnector();
  const change = { scope, connectorId: key.id };
  let finish = (): void => {};
  const gate = new Promise<void>((resolve) => (finish = resolve));
  network.intercept = async (request, send) => {
    if (request.startsWith('POST')) await gate;
    return send();
  };
  const installing = service.setInstalled('1', { ...change, installed: true });
  await expect(service.setEnabled('2', { ...change, enabled: false })).rejects.toThrow('TASK_BUSY');
  const reference = { scope, resourceSelections: [{ key, ...selection! }] };
  await expect(service.validateReferences('1', reference)).rejects.toThrow(
    'CAPABILITY_UNAVAILABLE',
  );
  finish();
  await installing;
  expect(await findConnector()).toMatchObject({ installed: 'yes', enabled: 'yes' });
  await service.setEnabled('1', { ...change, enabled: false });
  expect(await findConnector()).toMatchObject({ installed: 'yes', enabled: 'no' });
  await service.setInstalled('1', { ...change, installed: false });
  expect(await findConnector()).toMatchObject({ installed: 'unknown', enabled: 'no' });
});

test('what cannot be read does not hide the rest, and nobody gets what they did not ask for', async () => {
  const { changeContext, network, service } = await setUp();
  network.intercept = async (request, send) => {
    if (request.endsWith('/connectors')) return new Response('{}', { status: 403 });
    return request.endsWith('/skills') ? new Response('[]') : send();
  };
  const { items, sources } = await service.list('1', scope);
  expect(sources).toEqual({
    skill: { status: 'error', generation: 0, errorCode: 'protocol' },
    expert_kit: { status: 'ready', generation: 1 },
    connector: { status: 'error', generation: 0, errorCode: 'permission-denied' },
  });
  expect(items.length).toBeGreaterThan(0);

  const leave = [
    () => service.release('1'),
    () => changeContext({ scope: { ...scope, generation: 2 } }),
  ];
  for (const end of leave) {
    network.intercept = async (_request, send) => {
      end();
      return send();
    };
    await expect(service.list('1', scope)).rejects.toThrow('STALE_CONTEXT');
  }
  const member = await setUp({ isBiz: true, orgId: 'unknown' });
  const listing = await member.service.list('1', scope);
  expect(listing.canChangeConnectors).toBe(false);
  expect(listing.sources.connector).toMatchObject({ status: 'unsupported' });
});

test.each([
  ['a person', { isBiz: false, orgId: 'org' }, 'secret-crm', true],
  ['a member', { isBiz: true, orgId: 'org' }, 'Other', true],
  ['a member', { isBiz: true, orgId: 'org' }, 'SECRET-crm', false],
])('%s (%o) sees "%s": %s', (_who, user, name, isVisible) => {
  expect(visibility({ configuration: { policy }, user })([null, 'x', name])).toBe(isVisible);
});

test('long texts are cut, and names that no mention can hold are said to be so', () => {
  const key = { kind: 'expert_kit', id: 'kit' } as const;
  const long = item({ key, invocationName: 'kit', label: 'L'.repeat(300) }, 'D'.repeat(3000));
  expect([long.label.length, long.description.length]).toEqual([256, 2000]);
  expect(item({ key, invocationName: 'a b', label: 'Kit' })).toMatchObject({
    serialized: 'unavailable',
    reason: 'protocol',
  });
});

test('each sent resource is reported once, for the user who sent it', () => {
  const events: object[] = [];
  const deps = {
    user: () => ({ id: 'ann', orgId: null }),
    track: (event: object) => void events.push(event),
    appModeId: () => 'standard',
  };
  const resources = [{ kind: 'skill' as const, id: 'pdf' }, { kind: 'connector' as const }];
  captureCloudSkillSend(resources, deps)!('attempt', 'task');
  const common = { user_id: 'ann', org_id: '', attempt_id: 'attempt', conversation_id: 'task' };
  expect(events).toMatchObject([
    { ...common, event_type: 'inputbox_skill_send_clk', resource_id: 'pdf' },
    { ...common, event_type: 'inputbox_resource_send_clk', resource_id_status: 'unresolved' },
  ]);
  expect(captureCloudSkillSend(resources, { ...deps, user: () => undefined })).toBeUndefined();
});
