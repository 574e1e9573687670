import { expect, onTestFinished, test, vi } from 'vitest';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { localProjects } from '#main/lib/data/projects/schema.ts';
import { type Filter, TAMBLO_SELF_VALUE } from '#main/lib/scheduled-tasks/tool/automation-input.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { signInTestAccount } from '#test/account.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { CloudAutomationService, endpoint } from './cloud-automation-service.ts';
import {
  getAutomationOwner,
  projectDesktopAutomationMentionGroups,
  projectDesktopAutomationSessionGroups,
  resolveAutomationDesktopConversation,
} from './desktop-executions.ts';
import { automationEvents, identityFilterKind } from './event-catalogue.ts';
import { type AutomationTrigger, normalizeAutomationPersonTriggers } from './person-triggers.ts';
import {
  automationFilterWithinLimits,
  bpmsFilterMatchesCatalog,
  filterKey,
  fromCloudFilter,
  resolveSelfFilter,
  toCloudFilter,
} from './trigger-filters.ts';

const scope = { runtimeId: 'runtime', generation: 1 };
const approval = 'user_oa_approval_created';
const is = (field: string, operator: string, value?: unknown): Filter => ({
  field,
  operator,
  value,
});
const and = (...rules: Filter[]): Filter => ({ combinator: 'and', rules });
const or = (...rules: Filter[]): Filter => ({ combinator: 'or', rules });
const nested = (levels: number): Filter =>
  levels === 0 ? is('title', '=', 'a') : and(nested(levels - 1));

const catalogue = {
  title: 'string',
  amount: 'number',
  isUrgent: 'boolean',
  tags: 'string_list',
  createdAt: 'datetime',
  form: 'unknown',
};

test.each([
  [undefined, true],
  [and(is('title', 'contains', 'a'), is('amount', '>=', 3)), true],
  [and(), false],
  [or(is('title', '=', 'a'), is('other', '=', 'a')), false],
  [is('toString', '=', 'a'), false],
  [is('title', 'not_exists'), true],
  [is('createdAt', 'not_exists'), false],
  [is('createdAt', '>', '2027-01-01T00:00:00Z'), true],
  [is('createdAt', '>', 'soon'), false],
  [is('amount', '=', Infinity), false],
  [is('isUrgent', '=', 'true'), false],
  [is('title', '=', '  '), false],
  [is('form', 'exists', true), false],
])('the filter %j fits the catalogue: %s', (filter, fits) => {
  expect(bpmsFilterMatchesCatalog(filter, catalogue)).toBe(fits);
});

test.each([
  [undefined, approval, true],
  [nested(3), approval, true],
  [nested(4), approval, false],
  [nested(4), 'user_im_message_receive', true],
  [and(), approval, false],
  [
    or(...Array.from({ length: 21 }, () => is('title', '=', 'a'))),
    'user_im_message_receive',
    false,
  ],
  [nested(11), 'user_im_message_receive', false],
])('limits: %j for %s: %s', (filter, eventType, fits) => {
  expect(automationFilterWithinLimits(filter, eventType)).toBe(fits);
});

test('filters reach the service and come back unchanged', () => {
  const filter = and(
    or(is('createdAt', '<', '2027-01-01'), is('amount', '<', 3)),
    is('title', 'not_exists', false),
    { ...is('title', 'in', ['a']), labels: { a: 'A' } },
  );
  const sent = toCloudFilter(filter, catalogue);
  expect(JSON.stringify(sent)).toContain('"before"');
  expect(fromCloudFilter(sent)).toEqual(filter);
  expect(toCloudFilter(is('title', 'exists'), catalogue)).toMatchObject({ value: true });
  for (const unsupported of [is('title', 'like', 'a'), is('title', '=', null)])
    expect(() => toCloudFilter(unsupported, catalogue)).toThrow('UNSUPPORTED_FILTER');
  for (const unsupported of [{ operator: 'eq' }, { field: 'title', operator: 'like' }])
    expect(() => fromCloudFilter(unsupported)).toThrow('UNSUPPORTED_FILTER');
});

test('equal filters have one key, whatever their order and nesting', () => {
  const a = is('title', 'in', ['x', 'y', 'x']);
  const b = is('amount', '=', 1);
  const keys = [and(a, b), and(b, and(is('title', 'in', ['y', 'x']))), and(and(and(b), a), a)];
  expect(new Set(keys.map(filterKey)).size).toBe(1);
  expect(filterKey(and(a, a))).toBe(filterKey(a));
  expect(filterKey(or(a, b))).not.toBe(filterKey(and(a, b)));
  expect(filterKey(undefined)).toBe('null');
});

test('the placeholder for the user becomes the user', () => {
  const people = {
    ...is('body.senderOpenTambloId', 'in', [TAMBLO_SELF_VALUE, 'ann', 'bob']),
    labels: { [TAMBLO_SELF_VALUE]: 'Me', bob: 'Bob' },
  };
  const other = is('title', '=', TAMBLO_SELF_VALUE);
  expect(resolveSelfFilter(and(people, other), 'ann', 'Ann')).toEqual(
    and({ ...people, value: ['ann', 'bob'], labels: { bob: 'Bob', ann: 'Ann' } }, other),
  );
  const kinds = [approval, 'user_im_message_read'].map((event) =>
    identityFilterKind(event, 'body.originatorUserId'),
  );
  expect(kinds).toEqual(['user', undefined]);
  expect(automationEvents.getDefaultMessageFilter(approval)).toBeUndefined();
});

test('triggers for one person are joined only where it is certain who that is', () => {
  const trigger = (targetId: string, targetIdType: string, more = {}): AutomationTrigger => ({
    providerId: 'tamblo',
    eventType: 'user_im_person_message_receive',
    config: { targetId, targetIdType },
    ...more,
  });
  const persons = [
    { id: 'o1', id_type: 'openTambloId', staff_id: 's1' },
    { id: 'o2', id_type: 'openTambloId', staff_id: 's2' },
    { id: 'o3', id_type: 'openTambloId', staff_id: 's2' },
  ];
  const byStaff = trigger('s1', 'staffId');
  const stored = trigger('o1', 'openTambloId', { id: '7' });
  const unsure = [trigger('o2', 'openTambloId'), trigger('o3', 'openTambloId')];
  const filtered = trigger('s1', 'staffId', { filter: is('title', '=', 'a') });
  const group = trigger('s1', 'group');
  const all = [byStaff, ...unsure, stored, filtered, group, { ...group }];
  expect(normalizeAutomationPersonTriggers(all, persons)).toEqual([
    stored,
    ...unsure,
    filtered,
    group,
    group,
  ]);
  const byOpenId = trigger('o1', 'openTambloId');
  expect(normalizeAutomationPersonTriggers([byStaff, byOpenId], persons)).toEqual([byOpenId]);
});

test.each([
  ['https://automations.example/api/', 'https://automations.example/api'],
  ['http://127.0.0.1:80/', 'http://127.0.0.1'],
  ['http://[::1]:8080', 'http://[::1]:8080'],
])('the service at %s is reached at %s', (address, expected) => {
  expect(endpoint(address)).toBe(expected);
});

test.each([
  'http://automations.example',
  'https://user@automations.example',
  'https://automations.example/?a',
  'https://automations.example/#',
  'nonsense',
  undefined,
])('no service is used at %s', (address) => {
  expect(() => endpoint(address)).toThrow('SOURCE_UNAVAILABLE');
});

function createService(answers: Record<string, unknown>, orgId: string | null = null) {
  const requests: string[] = [];
  const service = new CloudAutomationService({
    context: {
      acquireCredential: async () => ({
        kind: 'ready',
        lease: { token: 'token', identityKey: 'identity', scope },
      }),
      getScopeSnapshot: () => ({ ready: true, scope }),
      isCurrent: () => true,
      subscribeContext: () => () => {},
    },
    serviceUrl: () => 'https://automations.example',
    orgId: () => orgId,
    log,
    async fetch(url) {
      const { pathname, search } = url as URL;
      requests.push(pathname + search);
      return Response.json(answers[pathname + search]);
    },
  });
  onTestFinished(() => service.dispose());
  return { requests, service };
}

test('rules belong to an identity, and to nobody while that is not certain', async () => {
  const { manager, signInAs } = await signInTestAccount();
  const own = getAutomationOwner(manager);
  expect(own).toMatch(/^[\da-f]{64}$/);
  await signInAs('robin');
  expect(getAutomationOwner(manager)).not.toBe(own);
  await manager.logout();
  expect(getAutomationOwner(manager)).toBeNull();
});

test('offers the known events, and approvals only to the staff', async () => {
  const event = { fields: { 'body.title': 'string', secret: 'string' } };
  const answers = {
    '/events': [
      { ...event, provider: 'bpms', key: approval, target: 'none' },
      { ...event, provider: 'tamblo', key: 'user_im_group_message_receive', target: 'group' },
      { ...event, provider: 'tamblo', key: 'user_im_group_message_receive', target: 'none' },
      { provider: 'tamblo' },
    ],
  };
  const ids = async (orgId: string | null) =>
    (await createService(answers, orgId).service.providers(scope)).map(({ id, events }) => [
      id,
      ...events.map(({ filterFields, fields }) => [filterFields, fields]),
    ]);
  const messages = [['body.title', 'secret'], [{ name: 'targetId', required: true }]];
  expect(await ids('torvane')).toEqual([
    ['bpms', [['body.title'], []]],
    ['tamblo', messages],
  ]);
  expect(await ids('other')).toEqual([['tamblo', messages]]);
});

test('lists rules and all pages of schedules, without invalid or deleted ones', async () => {
  const { service } = createService({
    '/rules': {
      items: [
        { id: 'r1', name: 'Rule', status: 'active' },
        { id: 'r2', name: 'Old', status: 'deleted' },
        {},
      ],
    },
    '/tasks?page=1&size=100': { items: [{ id: 't1', name: 'A' }], paging: { has_more: true } },
    '/tasks?page=2&size=100': { items: [{ id: 't2', name: 'B' }], paging: { has_more: false } },
  });
  const options = await service.listOptions(scope, { includeScheduledTasks: true });
  expect(options.map(({ id, kind }) => [id, kind])).toEqual([
    ['r1', undefined],
    ['t1', 'scheduled'],
    ['t2', 'scheduled'],
  ]);
});

test('reads of the same moment share one request, and each caller gets its own copy', async () => {
  const path = '/desktop-executions?device_id=laptop';
  const items = [{ session_id: 'chat', rule_id: 'rule' }];
  const { requests, service } = createService({ [path]: { device_id: 'laptop', items } });
  const read = () => service.desktopSessionGroups(scope, 'laptop');
  const [first, second] = await Promise.all([read(), read()]);
  expect(requests).toEqual([path]);
  first.items[0]!.ruleName = 'changed';
  expect(second).toEqual({
    scope,
    deviceId: 'laptop',
    items: [{ sessionId: 'chat', ruleId: 'rule' }],
  });
  await read();
  expect(requests).toHaveLength(2);
});

test('shows what automations have run on this computer, and each chat under one rule only', async () => {
  openTestDatabase();
  getDatabase()
    .insert(localProjects)
    .values({ id: 'sales', name: 'Sales', icon: '', iconColor: '' })
    .run();
  const create = (id: string, hour: number, more = {}): string =>
    createTestConversation({ id, name: id, createdAt: new Date(hour * 3_600_000), ...more }).chatId;
  create('Old', 1, { localProjectId: 'sales' });
  create('new', 2);
  create('twice', 3);
  create('archived', 4, { archivedAt: new Date() });
  create('im', 5, { chatType: 'im' });
  create('foreign', 6, { owner: 'stranger' });
  const ids = ['old', 'NEW', 'new', 'twice', 'archived', 'im', 'foreign', 'missing'];
  const items = ids.map((sessionId) => ({ sessionId, ruleId: 'rule' }));
  const groups = {
    scope,
    deviceId: 'laptop',
    items: [...items, { sessionId: 'twice', ruleId: 'other', ruleName: 'Other' }],
  };
  await runWithTestIdentity(async () => {
    const [group, ...others] = projectDesktopAutomationMentionGroups(groups);
    expect(others).toEqual([]);
    expect(group).toMatchObject({ taskId: 'automation/rule', taskName: 'rule' });
    expect(group!.items.map(({ chatId }) => chatId)).toEqual(['new', 'Old']);
    const projected = projectDesktopAutomationSessionGroups(groups);
    expect(projected.sessionNamespace).toBe('standard');
    expect(projected.items[0]).toMatchObject({
      localProjectId: 'sales',
      localProjectName: 'Sales',
    });
    expect(projected.items[1]).toEqual(items[1]);

    let current = scope;
    const getGatewayDeviceId = vi.fn<() => Promise<string>>(async () => 'laptop');
    const resolve = (sessionId: string, deviceId: string) =>
      resolveAutomationDesktopConversation(sessionId, deviceId, scope, {
        context: () => ({ ready: true, scope: current }),
        getGatewayDeviceId,
      });
    expect(await resolve('OLD', 'laptop')).toEqual({ kind: 'local', chatId: 'Old' });
    expect(await resolve('old', 'phone')).toEqual({ kind: 'missing' });
    getGatewayDeviceId.mockImplementationOnce(async () => {
      current = { ...scope, generation: 2 };
      return 'laptop';
    });
    await expect(resolve('old', 'laptop')).rejects.toThrow('IDENTITY_CHANGED');
  });
});
