import { describe, expect, it } from 'vitest';
import type { ShellWindow } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';
import { SelectiveMigrationAdmissionService } from './admission.ts';
import {
  projectDiagnostic,
  selectiveMigrationInitializationDiagnostic,
  SelectiveMigrationInitializationError,
} from './initialization-diagnostic.ts';
import { SelectiveLegacyReadiness } from './legacy-readiness.ts';
import { SelectiveRequestChannel } from './request-channel.ts';

describe('the first start on migrated data', () => {
  it.each([
    ['the page is ready last', ['services', 'page', 'services']],
    ['the services are ready last', ['page', 'services', 'page']],
  ])('is confirmed once, when %s', (_case, events) => {
    let confirmed = 0;
    const readiness = new SelectiveLegacyReadiness({
      assertAvailable() {},
      confirm: () => (confirmed += 1),
    });
    const counts = events.map((event) => {
      if (event === 'services') readiness.markBusinessReady();
      else readiness.acknowledge('document', readiness.begin('document'));
      return confirmed;
    });
    expect(counts).toEqual([0, 1, 1]);
  });

  it('needs the answer of the document that is open now', () => {
    const readiness = new SelectiveLegacyReadiness({ assertAvailable() {}, confirm() {} });
    const first = readiness.begin('one');
    expect(readiness.begin('one')).toBe(first);
    const second = readiness.begin('two');
    const stale = [
      () => readiness.acknowledge('one', first),
      () => readiness.acknowledge('two', first),
    ];
    for (const answer of stale) expect(answer).toThrow('SELECTIVE_STARTUP_DOCUMENT_STALE');
    readiness.invalidateDocument();
    expect(() => readiness.acknowledge('two', second)).toThrow('DOCUMENT_STALE');
  });
});

it('answers main windows only, and says so if there is no migration', async () => {
  const page = {};
  const window = { page, isClosed: false } as ShellWindow;
  const channel = new SelectiveRequestChannel(() => [window]);
  const ask = (from = window, kind: 'status' | 'open' = 'status') =>
    channel.answer({ window: from, page: from.page, isCurrent: true }, { kind });
  expect(await ask()).toMatchObject({ status: { available: false, state: 'unavailable' } });
  expect(await ask(window, 'open')).toEqual({ kind: 'error', code: 'SELECTIVE_FEATURE_DISABLED' });
  const controller = { request: async () => ({ kind: 'retry_open' }) as const };
  const unbind = channel.bind(controller);
  expect(() => channel.bind(controller)).toThrow('SELECTIVE_RUNTIME_ALREADY_BOUND');
  expect(await ask()).toEqual({ kind: 'retry_open' });
  const refused = { kind: 'error', code: 'SELECTIVE_MAIN_WINDOW_REQUIRED' };
  expect(await ask({ ...window })).toEqual(refused);
  const inFrame = { window, page: {} as ShellWindow['page'], isCurrent: true };
  expect(await channel.answer(inFrame, { kind: 'status' })).toEqual(refused);
  unbind();
  expect(await ask()).toMatchObject({ kind: 'status' });
});

it('offers the migration while it is admitted, and goes on without it after a failure', async () => {
  const log: string[] = [];
  const changed = new Emitter();
  const world = { isEnabled: false, mustContinue: false, isBroken: true };
  const admission = new SelectiveMigrationAdmissionService({
    isEnabled: () => world.isEnabled,
    mustContinue: () => world.mustContinue,
    async start() {
      if (world.isBroken) throw new Error('The disk is full');
      log.push('offered');
      return () => void log.push('withdrawn');
    },
    onError: (error) => log.push(String(error)),
  });
  const stop = admission.follow(changed.on);
  await admission.evaluate();
  expect(log).toEqual([]);
  world.mustContinue = true;
  changed.emit();
  await admission.evaluate();
  world.isBroken = false;
  changed.emit();
  await admission.evaluate();
  world.mustContinue = false;
  await admission.evaluate();
  world.isEnabled = true;
  await admission.evaluate();
  stop();
  await admission.dispose();
  expect(log.slice(-4)).toEqual(['offered', 'withdrawn', 'offered', 'withdrawn']);
  expect(new Set(log.slice(0, -4))).toEqual(new Set(['Error: The disk is full']));
});

describe('diagnostics', () => {
  it.each([
    [Object.assign(new Error('/home/me'), { code: 'EACCES' }), 'UNEXPECTED_ERROR', 'EACCES'],
    [new CodedError('CLAIM_UNSAFE_FILE'), 'CLAIM_UNSAFE_FILE', null],
    ['text', 'UNEXPECTED_ERROR', null],
  ])('of a failed start name no file: %s', (error, code, ioCode) => {
    const rest = { code, ioCode, cleanupFailureCount: 0 };
    expect(selectiveMigrationInitializationDiagnostic(error)).toEqual({
      step: 'prerequisites',
      ...rest,
    });
    const inStep = new SelectiveMigrationInitializationError('source', error);
    expect(selectiveMigrationInitializationDiagnostic(inStep)).toEqual({ step: 'source', ...rest });
  });

  it('of an attempt name the failure that says most', () => {
    const failure = (code: string, fields = {}) => ({
      code,
      errorType: 'Error',
      frames: [],
      ...fields,
    });
    const reasonOf = (...failures: ReturnType<typeof failure>[]) => {
      const { diagnostic_reason: reason, diagnostic_component: component } = projectDiagnostic({
        at: 1,
        failures,
      });
      return [reason, component];
    };
    const group = failure('X', { errorType: 'AggregateError' });
    const full = failure('X', { causeCode: 'ENOSPC', component: 'chats' });
    expect(reasonOf(group, failure('X'), full)).toEqual(['DISK_FULL', 'chats']);
    const placed = failure('X', { component: 'cron' });
    expect(reasonOf(failure('X'), placed)).toEqual(['UNEXPECTED_ERROR', 'cron']);
    expect(reasonOf(group)).toEqual(['UNEXPECTED_ERROR', null]);
    expect(projectDiagnostic(null)).toEqual({ diagnostic_status: 'unavailable' });
  });
});
