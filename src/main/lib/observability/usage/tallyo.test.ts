import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import type { TrackingEvent } from '../tracking-transport.ts';
import { setTrackingUserSource } from '../tracking-user.ts';
import { AuthTallyoBridge } from './auth-tallyo-bridge.ts';
import type { Report } from './report-pipe.ts';
import {
  deriveTallyoEventCode,
  flattenTallyoEventPayload,
  resolveTallyoRoute,
} from './tallyo-codes.ts';
import {
  createNodeMirrorTallyoDelivery,
  projectResourceUsageWebMirror,
  type TallyoDelivery,
} from './tallyo-deliveries.ts';
import { TallyoServerTracking } from './tallyo-server.ts';
import { TallyoTransport } from './tallyo-transport.ts';

let userId: string | undefined = 'user';
let orgId: string | undefined = 'org';
afterEach(() => {
  userId = 'user';
  orgId = 'org';
});
setTrackingUserSource(() => ({ id: userId, email: 'a@example.test' }));

it.each([
  [{ event_type: 'inputbox_skill_send_clk', main_cloud_skill_send: true }, 'registered-web'],
  [{ event_type: 'cron_page_view', main_cloud_skill_send: true }, 'ui'],
  [{ event_type: 'inputbox_skill_send_clk' }, 'ui'],
])('routes the page interaction %j', (event, route) => {
  expect(resolveTallyoRoute({ ...event, tracking_kind: 'ui' })).toBe(route);
});

it.each([
  ['selective_migration_state', 'node-only'],
  ['client_health_stability', 'node-only'],
  ['chat_task_start', 'registered-dual'],
  ['nkapp_usage_active', 'registered-web'],
  ['toString', 'node-mirror'],
])('routes the event %s', (event_type, route) => {
  expect(resolveTallyoRoute({ event_type })).toBe(route);
});

it.each([
  ['chat_task_retry', 'chat.task_retry'],
  ['heartbeat', 'main.heartbeat'],
  ['cron_', 'cron.event'],
  ['_x', 'main._x'],
  ['im_channel_card_created', 'im_channel.card_created'],
  ['im_channel_', 'im_channel.event'],
])('derives the code of %s', (eventType, code) => {
  expect(deriveTallyoEventCode(eventType).code).toBe(`/nuvikwork.${code}`);
});

it('flattens events', () => {
  const loop: Record<string, unknown> = {};
  loop.self = loop;
  const long = 'x'.repeat(3000);
  const payload = {
    tallyo_a: 1,
    none: null,
    empty: [],
    mixed: [1, 'a'],
    texts: [long],
    long,
    loop,
  };
  expect(flattenTallyoEventPayload(payload)).toEqual({
    x_tallyo_a: 1,
    empty: '[]',
    mixed: '[1,"a"]',
    texts: [long],
    long: long.slice(0, 1024),
  });
  const before = Date.now();
  const { params, identity, code } = createNodeMirrorTallyoDelivery(
    { event_type: 'toString', timestamp: Number.NaN, ide_type: 'own' },
    orgId,
  );
  expect(code).toBe('/nuvikwork.main.toString');
  expect(params).toMatchObject({ organization_id: 'org', ide_type: 'own', product_type: 'dovri' });
  expect(params.timestamp).toBeGreaterThanOrEqual(before);
  expect(identity).toEqual({ nuvikwork_uid: 'user', org_id: 'org' });
});

describe('the use of a resource', () => {
  const call = {
    event_type: 'tool_agent_call_result',
    resource_eligible_for_metric: true,
    resource_id: 'id',
  };

  it.each([
    [{ resource_type: 'skill', tool_outcome: 'unknown' }, { tool_outcome: 'unknown' }],
    [
      { resource_type: 'connector', tool_outcome: 'unknown', resource_failure_stage: 'execution' },
      { tool_outcome: 'failure', failure_stage: 'execution', result: 'failure' },
    ],
  ])('is counted for %j', (fields, expected) => {
    expect(projectResourceUsageWebMirror({ ...call, ...fields })).toMatchObject({
      event_type: 'module_resource_call_result_web',
      ...expected,
    });
  });

  it.each([{ resource_type: 'tool' }, { resource_type: 'skill', resource_id: '' }])(
    'is not counted for %j',
    (fields) => expect(projectResourceUsageWebMirror({ ...call, ...fields })).toBeUndefined(),
  );
});

describe('the deliveries that wait for the pages', () => {
  const fact = { event_type: 'selective_migration_state', migration_event_id: 'fact' };
  const createBridge = (options = {}) =>
    new AuthTallyoBridge({ getOrgId: () => orgId, log: silentLogger, ...options });
  const delivery = (id: string, event_type = 'x'): TallyoDelivery => ({
    ...createNodeMirrorTallyoDelivery({ event_type }, orgId),
    id,
  });

  it('keeps each delivery once and makes room by dropping the least important', () => {
    const bridge = createBridge();
    const announced: string[] = [];
    bridge.subscribe(({ id }) => announced.push(id));
    const always = (): boolean => true;
    bridge.enqueueDelivery(delivery('observation', 'mcp_inventory_snapshot'), always);
    expect(bridge.enqueueDelivery(delivery('observation'), always)).toBe(true);
    expect(announced).toEqual(['observation', 'observation']);
    for (let index = 1; index < 500; index++) bridge.enqueueDelivery(delivery(`${index}`), always);
    const observation = delivery('late', 'mcp_inventory_snapshot');
    expect(bridge.enqueueDelivery(observation, always)).toBe(false);
    expect(bridge.enqueueDelivery(delivery('new'), always)).toBe(true);
    expect(bridge.isDeliverable('observation')).toBe(false);
    bridge.enqueueDelivery(delivery('newer'), always);
    expect(bridge.isDeliverable('1')).toBe(false);
    expect(bridge.isDeliverable('2')).toBe(true);
  });

  it('takes only module events that analytics knows, of the user who is signed in', () => {
    const bridge = createBridge();
    const event = { module: 'artifact', event_type: 'artifact_created' };
    expect(bridge.enqueueModuleEvent(event, () => false)).toBe(false);
    expect(bridge.enqueueModuleEvent({ ...event, event_type: 'toString' }, () => true)).toBe(false);
    expect(bridge.enqueueModuleEvent(event, () => true)).toBe(true);
  });

  it('waits until a migration fact is recorded, once for each attempt', async () => {
    const bridge = createBridge({ ackTimeoutMs: 20 });
    const ids: string[] = [];
    const first = bridge.enqueueDurable(fact);
    expect(await bridge.enqueueDurable(fact)).toBe(false);
    const second = bridge.enqueueDurable({ ...fact, delivery_attempt: 1 });
    bridge.subscribe(({ id }) => {
      ids.push(id);
      if (ids.length === 1) bridge.acknowledge(id, true);
    });
    expect(await Promise.all([first, second])).toEqual([true, false]);
    expect(ids[0]).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-8[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
    expect(bridge.isDeliverable(ids[1]!)).toBe(false);
    expect(await bridge.enqueueDurable({ event_type: 'x', migration_event_id: 'a' })).toBe(false);
  });
});

describe('events of the main process', () => {
  function createTracking(change: () => void = () => {}) {
    const outcomes: unknown[] = [];
    const recorded: string[] = [];
    const tracking = new TallyoServerTracking({
      loadSdk: () => ({
        version: '1',
        init() {},
        record: ({ code }) => recorded.push(code) > 0,
      }),
      getCredentials: () => ({ appId: 'app' }),
      getOrgId: () => orgId,
      async collectEnrichment() {
        change();
        return {};
      },
      log: {
        ...silentLogger,
        debug: (message, facts) =>
          message === 'Tallyo delivery' && outcomes.push((facts as { outcome: string }).outcome),
      },
    });
    return { tracking, outcomes, recorded };
  }

  it.each([
    ['success', () => {}],
    ['identity_changed', () => (userId = 'other')],
    ['identity_changed', () => (orgId = undefined)],
    [
      'delivery_failed',
      () =>
        vi.fn<() => void>(() => {
          throw new Error('x');
        })(),
    ],
  ])('end with the outcome %s', async (outcome, change) => {
    const { tracking, outcomes, recorded } = createTracking(change);
    expect(await tracking.deliver({ event_type: 'a_b' }, false)).toBe(outcome === 'success');
    expect(outcomes).toEqual([outcome]);
    expect(recorded).toHaveLength(outcome === 'success' ? 1 : 0);
  });

  it('are dropped once another transport has taken over or the caller has withdrawn them', async () => {
    const { tracking, outcomes } = createTracking();
    const event = { event_type: 'a_b' };
    await tracking.recordNow(event, false, {});
    const early = tracking.deliver(event, false);
    tracking.stop();
    await early;
    await tracking.deliver(event, false, () => false);
    let calls = 0;
    await tracking.deliver(event, false, () => ++calls < 2);
    expect(outcomes).toEqual([
      'sdk_not_ready',
      'transport_changed',
      'delivery_cancelled',
      'delivery_scope_changed',
    ]);
  });
});

it('sends every event to the collector once', async () => {
  const reports: Report[] = [];
  let isAway = false;
  let identityKey = 'identity';
  const transport = new TallyoTransport({
    pipe: {
      add: (report) => reports.push(report) > 0,
      async send(sent) {
        if (isAway) return 'retry';
        reports.push(...sent);
        return 'ok';
      },
      async flush() {},
    },
    getOrgId: () => orgId,
    getIdentityKey: () => identityKey,
    getCredentials: () => ({ appId: 'app' }),
    getCrashEndpoint: () => 'https://collector.example/v1/logs',
    log: silentLogger,
  });
  transport.init();
  onTestFinished(() => transport.shutdown());
  const fact = {
    event_type: 'cron_host_state',
    tracking_identity_key: 'identity',
    tracking_scope: 'tallyo',
    user_id: 'user',
    org_id: 'org',
  };
  const events: TrackingEvent[] = [
    { event_type: 'chat_task_start' },
    { event_type: 'nkapp_usage_active' },
    { event_type: 'unknown_event' },
    { event_type: 'cron_page_view', tracking_kind: 'ui' },
    { module: 'artifact', event_type: 'artifact_created' },
    fact,
  ];
  for (const event of events) expect(await transport.trackImmediate(event)).toBe(true);
  expect(reports.map(({ name }) => name)).toEqual(events.map(({ event_type }) => event_type));
  expect(reports.every(({ attributes }) => !('user_email' in attributes))).toBe(true);
  identityKey = 'other';
  expect(await transport.trackImmediate(fact)).toBe(false);
  const migration = { event_type: 'selective_migration_state', migration_event_id: 'fact' };
  expect(await transport.trackWebMirror(migration)).toBe(true);
  expect(reports).toHaveLength(events.length + 1);

  isAway = true;
  identityKey = 'identity';
  // Facts about scheduled tasks stay where they are stored. Other events wait in the pipe.
  expect(await transport.trackImmediate({ event_type: 'chat_task_start' })).toBe(true);
  expect(await transport.trackImmediate(fact)).toBe(false);
});
