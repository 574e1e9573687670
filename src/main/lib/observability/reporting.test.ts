import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { MAIN_TALLYO_CODE_BY_EVENT } from '#shared/tracking-events/analytics-codes.ts';
import { CRON_FACT_PARAM_KEYS_BY_EVENT } from '#shared/tracking-events/cron.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { MachineId } from './machine-id.ts';
import { TrackingService } from './tracking-service.ts';
import {
  type TrackingEvent,
  type TrackingTransport,
  TrackingTransports,
} from './tracking-transport.ts';

describe('the machine id', () => {
  const launchWith = (file: string) => new MachineId({ file, log: silentLogger });

  it('stays the same from launch to launch', () => {
    const file = path.join(temporaryDirectory(), 'machine-id');
    const id = launchWith(file).get();
    expect(readFileSync(file, 'utf8')).toBe(id);
    expect(statSync(file).mode & 0o777).toBe(0o600);
    expect(launchWith(file).getPersisted()).toBe(id);

    const running = launchWith(file);
    running.get();
    rmSync(file);
    expect(running.getPersisted()).toBe(id);
    writeFileSync(file, 'somebody else');
    expect(running.getPersisted()).toBeNull();
    expect(launchWith(file).get()).not.toBe('somebody else');
    expect(readFileSync(file, 'utf8')).toMatch(/^[0-9a-f-]{36}$/);
  });

  it('is temporary when the file cannot be read, and leaves the file alone', () => {
    const file = path.join(temporaryDirectory(), 'machine-id');
    const tooLong = 'x'.repeat(5_000_000);
    writeFileSync(file, tooLong);
    const machine = launchWith(file);
    expect(machine.get()).toBe(machine.get());
    expect(machine.getPersisted()).toBeNull();
    expect(readFileSync(file, 'utf8')).toBe(tooLong);
  });
});

describe('tracking', () => {
  function serviceWithTransport() {
    const events: TrackingEvent[] = [];
    const transport: TrackingTransport = {
      id: 'test',
      init() {},
      track: (event) => void events.push(event),
      trackImmediate: async (event) => events.push(event) > 0,
      flush: async () => {},
      shutdown: async () => {},
    };
    return { events, service: new TrackingService({ transport: () => transport }) };
  }

  it('names the session of every event', () => {
    const { events, service } = serviceWithTransport();
    const event = { event_type: 'x' };
    service.track(event);
    service.track({ ...event, session_id: 'own' });
    service.track({ ...event, session_id: 'own' }, 'given');
    const sessions = events.map(({ session_id }) => session_id);
    expect(sessions).toEqual([service.getDefaultSessionId(), 'own', 'given']);
    expect(event).toEqual({ event_type: 'x' });
  });

  it('sends nothing that its guard refuses', async () => {
    const { events, service } = serviceWithTransport();
    const event = { event_type: 'x' };
    expect(await service.trackImmediate(event, undefined, () => false)).toBe(false);
    const stale = vi.fn<() => boolean>(() => {
      throw new Error('stale');
    });
    await expect(service.trackImmediate(event, undefined, stale)).rejects.toThrow('stale');
    expect(events).toEqual([]);
    expect(await service.trackImmediate(event, undefined, () => true)).toBe(true);
    expect(await service.trackWebMirror(event)).toBe(false);
  });
});

it('goes over to the transport that the profile names', () => {
  const calls: string[] = [];
  const transport = (id: string) =>
    ({
      id,
      init: () => calls.push(`${id} init`),
      reconfigure: () => calls.push(`${id} reconfigure`),
      reset: () => calls.push(`${id} reset`),
      shutdown: async () => void calls.push(`${id} shutdown`),
    }) as unknown as TrackingTransport;
  let chosen = transport('default');
  const transports = new TrackingTransports({ defaultId: 'default', resolve: () => chosen });
  transports.onChange((id) => calls.push(`now ${id}`));
  const after = (id: string, force: boolean): string => {
    calls.length = 0;
    chosen = transport(id);
    return `${transports.init(force).id}: ${calls.join(', ')}`;
  };
  expect([
    after('default', false),
    after('default', false),
    after('other', false),
    after('third', false),
    after('third', true),
    after('third', true),
  ]).toEqual([
    'default: default init, now default',
    'default: default reconfigure',
    'other: default shutdown, other init, now other',
    'other: ',
    'third: other reset, third init, now third',
    'third: third reset, third init, now third',
  ]);
});

it('knows which events have an analytics code', () => {
  expect(MAIN_TALLYO_CODE_BY_EVENT.module_resource_used).toBe(
    '/nuvikwork.nuvikwork_resource_usage.used_clk',
  );
  expect(new Set(Object.values(MAIN_TALLYO_CODE_BY_EVENT)).size).toBe(42);
  for (const unknown of ['kpw_enable', 'toString'])
    expect(MAIN_TALLYO_CODE_BY_EVENT[unknown]).toBeUndefined();
  const parameters = Object.values(CRON_FACT_PARAM_KEYS_BY_EVENT).flat();
  expect(new Set(parameters).size).toBe(40);
});
