import { readdirSync } from 'node:fs';
import { describe, expect, it, onTestFinished } from 'vitest';
import { delay, untilAborted } from '#shared/async/abort.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { DeliveryOutcome } from '../usage/report-pipe.ts';
import {
  boundStandardExtensions,
  buildUserOperationData,
  sanitizeExtensions,
} from './audit-records.ts';
import { type AuditEvent, type AuditScope, AuditSender } from './audit-sender.ts';
import { projectBusinessFacts } from './business-facts.ts';
import { HttpAuditTransport } from './http-audit-transport.ts';
import { StandardAudit, type StandardAuditChange } from './standard-audit.ts';

describe('the data of an operation', () => {
  it('keeps what the audit log can hold', () => {
    const list = [1, {}, 'a ', Number.NaN];
    expect(
      sanitizeExtensions({
        ' ': 1,
        ' a ': ' b ',
        nan: Number.NaN,
        list,
        objects: [{}],
        none: null,
      }),
    ).toEqual({ a: 'b', list: [1, 'a'], none: null });
    const data = { detail: 'x'.repeat(3000), extensions: { a: 1 }, common: 1, given: 'new' };
    const given = { given: 'old', common: 2 };
    expect(buildUserOperationData(data, given, { log: silentLogger })).toEqual({
      detail: 'x'.repeat(2000),
      extensions: { given: 'new', common: 2 },
    });
  });

  it.each([
    [4096, true],
    [4097, false],
  ])('keeps extensions of %i bytes: %s', (size, isKept) => {
    const given = { a: 'x'.repeat(size - '{"a":""}'.length) };
    const { extensions } = buildUserOperationData('no record', given, { log: silentLogger });
    expect(extensions).toEqual(isKept ? given : {});
  });

  it('fits as many standard extensions as possible, the own ones first', () => {
    // The service writes {"a": "…", "b": 1e-07}, which is four bytes longer.
    const fitting = 'x'.repeat(4096 - '{"a": "", "b": 1e-07}'.length);
    const bound = (a: string) => boundStandardExtensions({ a, b: 1e-7 }, { a: 'other', c: 1 });
    expect(bound(fitting)).toEqual({ a: fitting, b: 1e-7 });
    expect(bound(`${fitting}x`)).toEqual({ a: `${fitting}x`, c: 1 });
  });

  it('lets only the listed business facts pass', () => {
    const eventFields = {
      x: { choices: { kind: [1, 'a'] }, booleans: ['on'], counts: { count: [0, 2] as const } },
    };
    const project = (data: object) => projectBusinessFacts('x', { ...data }, eventFields);
    expect(project({ kind: 'a', on: true, count: 2, text: 'secret' })).toEqual({
      kind: 'a',
      on: true,
      count: 2,
    });
    expect(project({ kind: '1', on: 'true', count: 2.5 })).toEqual({});
    expect(project({ count: 3 })).toEqual({});
    expect(projectBusinessFacts('toString', {}, eventFields)).toEqual({});
  });
});

/** An audit service and the accounts that are signed in one after the other. */
function startAudit() {
  const accepted: string[] = [];
  const directory = temporaryDirectory();
  let outcome: DeliveryOutcome | 'silence' = 'ok';
  let leaving = new AbortController();
  let scope: AuditScope | undefined;
  const signIn = (identityKey: string): void => {
    leaving.abort();
    leaving = new AbortController();
    scope = { identityKey, orgId: `${identityKey}-org`, signal: leaving.signal };
  };
  signIn('first');
  const createSender = (): AuditSender =>
    new AuditSender({
      async deliver(batch, signal) {
        if (outcome === 'silence') {
          await untilAborted(new Promise(() => {}), signal).catch(() => {});
          return 'retry';
        }
        if (outcome === 'ok')
          accepted.push(...batch.map(({ name }) => `${scope?.identityKey}:${name}`));
        return outcome;
      },
      getScope: () => scope,
      directory,
      log: silentLogger,
      retryDelaysMs: [1],
    });
  return {
    accepted,
    directory,
    createSender,
    signIn,
    set outcome(next: typeof outcome) {
      outcome = next;
    },
  };
}

const event = (name: string): AuditEvent => ({ name, timeMs: 1, data: {} });

describe('the delivery of audit records', () => {
  it('keeps what cannot be sent until its identity is active again', async () => {
    const audit = startAudit();
    const sender = audit.createSender();
    audit.outcome = 'retry';
    expect(await sender.sendBatchWithRetry([event('offline')])).toBe(false);
    sender.add(event('queued'));
    audit.outcome = 'ok';
    audit.signIn('second');
    sender.add(event('own'));
    await sender.flush();
    await sender.resend();
    expect(audit.accepted).toEqual(['second:own']);

    audit.signIn('first');
    const next = audit.createSender();
    await next.resend();
    await next.resend();
    expect(audit.accepted.slice(1)).toEqual(['first:offline', 'first:queued']);
    expect(readdirSync(audit.directory)).toHaveLength(1);
  });

  it('sends what it has kept as soon as the service is there again', async () => {
    const audit = startAudit();
    const sender = audit.createSender();
    onTestFinished(() => sender.close());
    audit.outcome = 'retry';
    expect(await sender.sendBatchWithRetry([event('offline')])).toBe(false);
    sender.start(5);
    audit.outcome = 'ok';
    await eventually(() => audit.accepted).toEqual(['first:offline']);
  });

  it('gives up what is refused or withdrawn', async () => {
    const audit = startAudit();
    const sender = audit.createSender();
    const withdraw = (): void => {
      throw new Error('withdrawn');
    };
    expect(await sender.sendBatchWithRetry([event('withdrawn')], withdraw)).toBe(false);
    audit.outcome = 'terminal';
    expect(await sender.sendBatchWithRetry([event('refused')])).toBe(false);
    audit.outcome = 'ok';
    await sender.resend();
    expect(audit.accepted).toEqual([]);
  });

  it('loses nothing when the application quits', async () => {
    const audit = startAudit();
    const sender = audit.createSender();
    sender.add(event('last'));
    await sender.close();
    expect(audit.accepted).toEqual([]);
    await audit.createSender().resend();
    expect(audit.accepted).toEqual(['first:last']);
  });

  it('quits at once while the service does not answer', async () => {
    const audit = startAudit();
    const sender = audit.createSender();
    audit.outcome = 'retry';
    await sender.sendBatchWithRetry([event('stored')]);
    audit.outcome = 'silence';
    sender.start(60_000);
    sender.add(event('last'));
    await delay(50);
    await sender.close();
    audit.outcome = 'ok';
    await audit.createSender().resend();
    expect(audit.accepted).toEqual(['first:stored', 'first:last']);
  }, 2000);
});

it('sends every event to the configured audit service, and none without one', async () => {
  const audit = startAudit();
  const endpoints: string[] = [];
  let endpoint: string | undefined;
  const transport = new HttpAuditTransport({
    resolveEndpoint: () => endpoint,
    createSender(url) {
      endpoints.push(url);
      return audit.createSender();
    },
    buildCommonDimensions: () => ({ user_id: 'user' }),
    log: silentLogger,
  });
  transport.init();
  transport.track({ event_type: 'lost' });
  endpoint = 'https://one.example';
  transport.init();
  transport.init();
  transport.track({ event_type: 'for one' });
  endpoint = 'https://two.example';
  transport.reconfigure();
  transport.track({ event_type: 'for two' });
  expect(await transport.trackImmediate({ event_type: 'now' })).toBe(true);
  expect(await transport.trackImmediate({ event_type: 'stale' }, () => false)).toBe(false);
  await transport.flush();
  await transport.shutdown();
  expect(endpoints).toEqual(['https://one.example', 'https://two.example']);
  expect(audit.accepted).toEqual(['first:now', 'first:for two']);
});

it('records what the organisation requires, while it does', async () => {
  const audit = startAudit();
  const changes: StandardAuditChange[] = [];
  const sender = audit.createSender();
  const standard = new StandardAudit({
    sender,
    buildCommonDimensions: () => ({ user_id: 'user' }),
    log: silentLogger,
  });
  standard.onChange((change) => changes.push(change));
  const toggled = { event_type: 'workspace_trash_emptied', count: 3 };
  standard.configureStandardAudit('other-org', true);
  standard.trackStandardAudit(toggled);
  standard.configureStandardAudit('first-org', true);
  standard.trackStandardAudit(toggled);
  standard.trackStandardAudit({ event_type: 'chat_task_terminal' });
  standard.trackStandardAudit({ event_type: 'not_audited' });
  standard.configureStandardAudit('first-org', { enabled: true, kinds: { agent_log: true } });
  await standard.flush();
  expect(audit.accepted).toEqual(['first:chat_task_terminal']);
  standard.configureStandardAudit('first-org', { enabled: true, kinds: { user_log: true } });
  standard.trackStandardAudit(toggled);
  audit.signIn('second');
  standard.trackStandardAudit(toggled);
  standard.configureStandardAudit('first-org', true);
  await standard.flush();
  expect(changes).toEqual([
    'user_log-enabled',
    'user_log-reset',
    'agent_log-reset',
    'user_log-enabled',
    'user_log-reset',
  ]);
  expect(audit.accepted).toHaveLength(1);
  audit.signIn('first');
  await sender.resend();
  expect(audit.accepted.slice(1)).toEqual(['first:workspace_trash_emptied']);
});
