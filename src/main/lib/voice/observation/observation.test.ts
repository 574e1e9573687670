import { randomUUID } from 'node:crypto';
import { beforeEach, expect, test } from 'vitest';
import type { PageNodeKind } from '#shared/voice/observations.ts';
import { projectVoiceFields } from './voice-fields.ts';
import { VoiceObservationService } from './voice-observation-service.ts';

const page = 'document';
const world = {
  time: 0,
  isOpen: true,
  isTrackingBroken: false,
  records: [] as Record<string, unknown>[],
  events: [] as Record<string, unknown>[],
  timers: [] as (() => void)[],
};
let service: VoiceObservationService;

function createService(clientMode = 'release') {
  return new VoiceObservationService({
    environment: { client_mode: clientMode, release_channel: 'stable' },
    version: '1.2.3',
    now: () => 1_800_000_000_000 + world.time,
    monotonic: () => world.time,
    schedule(callback) {
      world.timers.push(callback);
      return () => {};
    },
    track(event) {
      if (world.isTrackingBroken) throw new Error('broken');
      world.events.push(event);
    },
    log: (record) => world.records.push(record),
  });
}

beforeEach(() => {
  const lists = { records: [], events: [], timers: [] };
  Object.assign(world, { time: 0, isOpen: true, isTrackingBroken: false, ...lists });
  service = createService();
});

const start = (id: string, owner = page, entry = 'chat_input'): boolean =>
  service.start(id, owner, () => world.isOpen, { entry });

function open(): { id: string; report: ReturnType<typeof createReport> } {
  const id = randomUUID();
  expect(start(id)).toBe(true);
  return { id, report: createReport(service.open(id, page)!) };
}

function createReport(lease: string) {
  return (...nodes: [seq: number, kind: PageNodeKind, fields?: object][]): boolean => {
    world.time += 1000;
    const list = nodes.map(([seq, kind, fields = {}]) => ({ seq, kind, fields }));
    return service.accept(lease, page, { dropped: 0, nodes: list });
  };
}

const exported = () => service.exportTasks().attempts[0]!;

test('an attempt starts once, is counted once, and only with a valid page, id and entry', () => {
  const id = randomUUID();
  expect(start(id)).toBe(true);
  expect(start(id)).toBe(false);
  expect(start('6ba7b810-9dad-11d1-80b4-00c04fd430c8')).toBe(false);
  expect(start(randomUUID(), page, 'elsewhere')).toBe(false);
  expect(start(randomUUID())).toBe(false);
  expect(start(randomUUID(), 'another page')).toBe(true);
  world.time = 1000;
  expect(start(randomUUID())).toBe(true);
  world.isOpen = false;
  expect([start(randomUUID()), service.open(id, page)]).toEqual([false, undefined]);
  expect(world.events).toHaveLength(3);
  expect(world.events[0]).toMatchObject({
    event_type: 'voice_input_attempt_started',
    voice_attempt_id: id,
    app_version: '1.2.3',
    build_revision: 'unknown',
    traffic_type: 'normal',
  });
  expect(createService('dev').context(0, 'chat_input').traffic_type).toBe('test');
  expect(service.context(0, 'unknown').traffic_type).toBe('unknown');

  [world.isOpen, world.isTrackingBroken, world.time] = [true, true, 2000];
  expect([start(randomUUID()), service.exportTasks().rejected]).toEqual([true, 1]);
});

test('nodes are taken in order, and an attempt ends with a summary', () => {
  const { id, report } = open();
  expect(report([1, 'media_prepare'], [2, 'media_ready'], [5, 'meter', { maxVolume: 1 }])).toBe(
    true,
  );
  expect(report([5, 'media_failed'], [6, 'meter', { meterSamples: 9 }])).toBe(true);
  expect(exported()).toMatchObject({
    gaps: 2,
    nodes: [{ kind: 'media_prepare' }, { kind: 'media_ready' }, { maxVolume: 1, meterSamples: 9 }],
  });
  const failed = (code: string) => [7, 'media_prepare_failed', { code }] as const;
  report([...failed('SDK_TIMEOUT')]);
  report([8, 'media_prepare_failed', { code: 'SDK_BUSY' }], [9, 'attempt_finished']);
  expect(exported().nodes.at(-2)).toMatchObject({ code: 'SDK_TIMEOUT' });
  for (const finish of world.timers) finish();
  expect(world.records.at(-1)).toMatchObject({ voiceAttemptId: id, isAbandoned: false, gaps: 2 });
  world.time += 2_000_000;
  expect(start(id)).toBe(false);
  expect(service.accept('unknown lease', page, {})).toBe(false);
});

test('answers of services are summed up', () => {
  const { id } = open();
  const answered = (statusCode: number, responseBytes: number): void =>
    service.native(id, page, 'gateway_response', { statusCode, responseBytes, text: 'spoken' });
  answered(500, 90);
  answered(200, 20);
  service.native(id, 'another page', 'gateway_response', {});
  const { nodes } = exported();
  expect(nodes).toHaveLength(1);
  expect(nodes[0]).toMatchObject({ count: 2, firstFailureStatus: 500, maxResponseBytes: 90 });
  expect(nodes[0]).not.toHaveProperty('text');
});

test('what explains a failure displaces what does not', () => {
  const { report } = open();
  const stages = Array.from({ length: 64 }, (_, index) => [index + 1, 'stage_finished'] as const);
  report(...stages.map(([seq, kind]) => [seq, kind] as [number, PageNodeKind]));
  expect(exported()).toMatchObject({ nodeCount: 58, dropped: 6 });
  const critical = ['media_ready', 'media_failed', 'task_finished', 'cleanup'] as const;
  report(...critical.map((kind, index) => [65 + index, kind] as [number, PageNodeKind]));
  expect(exported()).toMatchObject({ nodeCount: 62, dropped: 6 });
});

test('old attempts make room for new ones, and an invalid report is refused', () => {
  for (let index = 0; index < 40; index++) {
    const { report } = open();
    expect(report([1, 'attempt_finished'])).toBe(true);
    for (const finish of world.timers.splice(0)) finish();
  }
  expect(service.exportTasks().attempts).toHaveLength(32);
  const { report } = open();
  expect(report([-1, 'meter'])).toBe(false);
  expect(report([1, 'unknown' as PageNodeKind])).toBe(false);
  expect(service.exportTasks().rejected).toBe(2);
});

test('only known fields with sound values are recorded', () => {
  const sound = {
    durationMs: 0,
    textPresent: true,
    sdkSessionId: 'asr-1',
    transactionId: 'A'.repeat(32),
    sdkVersion: '0.1.26111401',
    contextState: 'running',
  };
  expect(projectVoiceFields({ ...sound, text: 'spoken', deviceName: 'Mic' })).toEqual(sound);
  const unsound = {
    durationMs: -1,
    characters: 1e13,
    statusCode: '200',
    sdkSessionId: `asr-${'1'.repeat(17)}`,
    contextState: 'spoken',
    textPresent: 1,
  };
  expect(projectVoiceFields(unsound)).toEqual({});
});
