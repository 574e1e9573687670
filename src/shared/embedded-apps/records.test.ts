import { expect, test } from 'vitest';
import { selectAgentEventProtocol, withAgentEventSelection } from './agent-event-capabilities.ts';
import {
  AGENT_EVENT_FORMAT,
  validateAgentEventDemand,
  validateAgentEventErrorParams,
  validateAgentEventsParams,
  validateAgentEventsV2Params,
} from './agent-event-records.ts';
import { annotationOperations } from './annotation-messages.ts';
import { validateAnnotation } from './annotation-records.ts';
import {
  type AnnotationOperation,
  assertAnnotationMessageSupported,
  hasAnnotationRepresentation,
} from './annotation-rules.ts';
import { AGENT_EVENTS_V1_EXTENSION, AGENT_EVENTS_V2_EXTENSION } from './protocol.ts';

const image = { id: 'i1', image: { type: 'image', mimeType: 'image/png', data: 'QQ==' } };
const annotation = {
  type: 'annotation',
  key: 'k',
  quote: 'some text',
  source: { id: 's', name: 'Report', value: { any: 1 } },
};
const managed = { ...annotation, annotationId: 'a1', version: 1, number: 2 };

test.each([
  ['the least', {}, true],
  ['images', { images: [image, { ...image, id: 'i2' }] }, true],
  ['the same image id twice', { images: [image, image] }, false],
  ['a GIF', { images: [{ id: 'i', image: { ...image.image, mimeType: 'image/gif' } }] }, false],
  ['stray base64 bits', { images: [{ id: 'i', image: { ...image.image, data: 'QR==' } }] }, false],
  ['a mapping of its own', { images: [{ ...image, mapping: { cell: 'B2' } }] }, true],
  ['a broken rectangle', { images: [{ ...image, mapping: { coordinateSpace: 'px' } }] }, false],
  ['a typed target', { target: { type: 't', description: 'x'.repeat(20_000) } }, true],
  ['a long description', { target: { description: 'x'.repeat(20_000) } }, false],
  ['an unknown field', { color: 'red' }, false],
  ['a field of the managed form', { annotationId: 'a1' }, false],
  ['a long key', { key: 'x'.repeat(129) }, false],
  ['a source without a value', { source: { id: 's' } }, true],
  ['a source without id', { source: { name: 'x' } }, false],
  ['an unknown source field', { source: { id: 's', path: '/' } }, false],
])('an annotation with %s', (_name, fields, isValid) => {
  expect(validateAnnotation({ ...annotation, ...fields }, false)).toBe(isValid);
});

test('the managed form requires its own fields', () => {
  expect(validateAnnotation(managed, true)).toBe(true);
  expect(validateAnnotation(annotation, true)).toBe(false);
  expect(validateAnnotation({ ...managed, version: 0.5 }, true)).toBe(false);
});

const event = {
  id: 'e1',
  created_at: '2026-01-01T00:00:00Z',
  eventId: 'e1',
  method: 'session/update',
  sub_type: null,
  turn_id: null,
  atom_id: null,
  session_id: 's1',
  raw: {},
  meta: null,
  seq_id: 1,
  seq_ids: [1],
  source: 'ws_live',
  isAssembled: false,
  seqId: 1,
  seqIds: [1],
};
const envelope = {
  format: AGENT_EVENT_FORMAT,
  source: 'desktop',
  sourceVersion: 1,
  sequenceNumber: 1,
  event,
};
const { meta: _meta, ...eventWithoutMeta } = event;
const { method: _method, ...eventWithoutMethod } = event;

test.each([
  ['a live event', {}, true],
  ['blocked content', { event: { type: 'content_blocked', session_id: 's' } }, true],
  [
    'superseded events',
    { event: { type: 'event_superseded', session_id: 's', eventIds: ['e'] } },
    true,
  ],
  [
    'blocked content with more',
    { event: { type: 'content_blocked', session_id: 's', id: 'x' } },
    false,
  ],
  ['no meta', { event: eventWithoutMeta }, false],
  ['no method', { event: eventWithoutMethod }, false],
  ['a null turnId', { event: { ...event, turnId: null } }, false],
  ['a negative sequence', { event: { ...event, seq_id: -1 } }, false],
  ['another channel', { event: { ...event, source: 'http' } }, false],
  ['an error with more', { event: { ...event, error: { code: 1, message: '', x: 1 } } }, false],
  ['another source version', { sourceVersion: 2 }, false],
  ['sequence number 0', { sequenceNumber: 0 }, false],
  ['an unknown source', { source: 'server' }, false],
  ['another format', { format: { type: 'other', version: '1' } }, false],
  ['an extra member', { extra: 1 }, false],
])('an agent event envelope with %s', (_name, fields, isValid) => {
  const events = [{ ...envelope, ...fields }];
  expect(validateAgentEventsParams({ events }).valid).toBe(isValid);
});

test('bounds the batches and checks the exact members of every notification', () => {
  const subscriptionId = 'a'.repeat(32);
  const events = Array.from({ length: 16 }, () => envelope);
  expect(validateAgentEventsParams({ events })).toEqual({ valid: true, value: { events } });
  expect(validateAgentEventsV2Params({ subscriptionId, events })).toMatchObject({ valid: true });
  expect(validateAgentEventErrorParams({ reason: { code: 'EVENT_TOO_LARGE' } }).valid).toBe(true);
  for (const params of [{ events: [...events, envelope] }, { events: [] }, { events, more: 1 }]) {
    expect(validateAgentEventsParams(params).valid).toBe(false);
    expect(validateAgentEventsV2Params({ ...params, subscriptionId }).valid).toBe(false);
  }
  expect(validateAgentEventsV2Params({ events }).valid).toBe(false);
  expect(validateAgentEventErrorParams({ reason: { code: 'OTHER' } }).valid).toBe(false);
});

test('refuses a demand whose members could change', () => {
  const demand = { revision: 1, subscriptionId: 'b'.repeat(32), active: true };
  expect(validateAgentEventDemand(demand)).toEqual({ valid: true, value: demand });
  const getter = Object.defineProperty({ ...demand }, 'active', {
    get: () => true,
    enumerable: true,
  });
  for (const value of [getter, { ...demand, revision: 0 }, { ...demand, more: 1 }, null]) {
    expect(validateAgentEventDemand(value).valid).toBe(false);
  }
});

test('selects the newest event version that both ends support', () => {
  const both = withAgentEventSelection({});
  const format = { ...AGENT_EVENT_FORMAT };
  const onlyV1 = { experimental: { [AGENT_EVENTS_V1_EXTENSION]: { receive: true, format } } };
  expect(withAgentEventSelection(onlyV1)).toEqual(onlyV1);
  const entry = { send: true, formats: [format], source: 'desktop', sourceVersion: 1 };
  const host = {
    experimental: {
      [AGENT_EVENTS_V1_EXTENSION]: entry,
      [AGENT_EVENTS_V2_EXTENSION]: { ...entry, demand: true },
    },
  };
  expect(selectAgentEventProtocol(both, host)).toBe('v2');
  expect(selectAgentEventProtocol(onlyV1, host)).toBe('v1');
  expect(selectAgentEventProtocol(both, {})).toBeUndefined();
  const withoutFormat = { experimental: { [AGENT_EVENTS_V1_EXTENSION]: { receive: true } } };
  expect(() => withAgentEventSelection(withoutFormat)).toThrow('format selection');
  const withoutDemand = {
    experimental: { [AGENT_EVENTS_V2_EXTENSION]: { receive: true, format } },
  };
  expect(() => withAgentEventSelection(withoutDemand)).toThrow('demand selection');
});

const entry = { representation: { version: 1 }, receive: { maxMessageBytes: 1000 } };
const everything = {
  ...entry,
  content: { version: 2 },
  changeEvents: true,
  changeEventsV2: true,
  sourceBindings: true,
};
const sourceBinding = { sourceId: 's', generation: 1 };
const withImage = { ...managed, images: [image] };

function checkMessage(
  [local, peer]: readonly object[],
  ...message: [AnnotationOperation, 'params' | 'result', unknown]
): void {
  const declare = (own?: object) => () => ({ experimental: { 'nuvikwork/annotations/v1': own } });
  const peers = { getLocalCapabilities: declare(local), getPeerCapabilities: declare(peer) };
  assertAnnotationMessageSupported(peers, ...message);
}

test.each([
  ['change', 'params', { items: [] }, 'CAPABILITY_UNSUPPORTED'],
  ['changeV2', 'params', { items: [] }, 'CAPABILITY_UNSUPPORTED'],
  ['snapshot', 'params', { sourceId: 's' }, 'CAPABILITY_UNSUPPORTED'],
  ['snapshot', 'result', { items: [], sourceBinding }, 'CAPABILITY_UNSUPPORTED'],
  ['changed', 'params', { items: [], sourceBinding }, 'CAPABILITY_UNSUPPORTED'],
  ['changed', 'params', { items: [withImage] }, 'CONTENT_UNSUPPORTED'],
  ['activate', 'params', { annotation: withImage }, 'CONTENT_UNSUPPORTED'],
  ['update', 'result', { items: [withImage] }, 'CONTENT_UNSUPPORTED'],
] as const)('both ends must support what %s %s carries (%#)', (operation, part, value, code) => {
  checkMessage([everything, everything], operation, part, value);
  const refusal = expect.objectContaining({ code: -32000, data: { code } });
  for (const ends of [
    [entry, everything],
    [everything, entry],
  ]) {
    expect(() => checkMessage(ends, operation, part, value)).toThrow(refusal);
  }
});

test('plain annotations need no further capability', () => {
  expect(() => {
    checkMessage([entry, entry], 'update', 'result', { items: [managed] });
    checkMessage([entry, entry], 'snapshot', 'params', {});
  }).not.toThrow();
});

test('recognises the representation that this version of the extension uses', () => {
  const declare = (own: object) => ({ experimental: { 'nuvikwork/annotations/v1': own } });
  expect(hasAnnotationRepresentation(declare(everything))).toBe(true);
  for (const fault of [{ representation: { version: 2 } }, { receive: { maxMessageBytes: 0 } }]) {
    expect(hasAnnotationRepresentation(declare({ ...everything, ...fault }))).toBe(false);
  }
  expect(hasAnnotationRepresentation({})).toBe(false);
});

test('an annotation change names each changed annotation once, with the details of its reason', () => {
  const { params } = annotationOperations.changeV2;
  const base = { revision: 0, items: [managed], sourceBinding, sequence: 1 };
  const changed = { annotationId: 'a1', version: 1 };
  const accepts = (fields: object): boolean => params.safeParse({ ...base, ...fields }).success;
  expect(accepts({ reason: 'synced', detail: null })).toBe(true);
  expect(accepts({ reason: 'added', detail: { annotations: [changed] } })).toBe(true);
  expect(accepts({ reason: 'sent', detail: { annotations: [changed], sendId: 'x' } })).toBe(true);
  expect(accepts({ reason: 'added', detail: null })).toBe(false);
  expect(accepts({ reason: 'added', detail: { annotations: [changed, changed] } })).toBe(false);
  expect(accepts({ reason: 'sent', detail: { annotations: [changed] } })).toBe(false);
});
