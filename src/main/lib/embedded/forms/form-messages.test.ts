import { expect, test } from 'vitest';
import { A2UI_MIME_TYPE, type FormMessage } from '#shared/embedded-apps/forms.ts';
import {
  applyA2uiMessages,
  isValidDraftPath,
  mergeDrafts,
  parseA2uiPayload,
  readA2uiContent,
  readFormResource,
  withoutReplaced,
} from './form-messages.ts';

const version = 'v0.9';
const catalogId = 'https://a2ui.org/specification/v0_9/catalogs/basic/catalog.json';
const create: FormMessage = { version, createSurface: { surfaceId: 'a', catalogId } };
const fill: FormMessage = {
  version,
  updateComponents: { surfaceId: 'a', components: [{ id: 'root', component: 'Text', text: 'Hi' }] },
};
const setData = (path: string, value: unknown): FormMessage => ({
  version,
  updateDataModel: { surfaceId: 'a', path, value },
});
const remove: FormMessage = { version, deleteSurface: { surfaceId: 'a' } };

test.each([
  ['a list', JSON.stringify([create, fill])],
  ['an object around a list', JSON.stringify({ messages: [create, fill] })],
  ['lines', `\n${JSON.stringify(create)}\r\n\n${JSON.stringify(fill)}\n`],
])('reads messages from %s', (_form, text) => {
  expect(parseA2uiPayload(text)).toEqual([create, fill]);
});

test('reads a single message, and none from an empty text', () => {
  expect(parseA2uiPayload(JSON.stringify(create))).toEqual([create]);
  expect(parseA2uiPayload(' \n ')).toEqual([]);
});

test('refuses payloads that are too large', () => {
  const text = JSON.stringify(create);
  const limit = 1024 * 1024;
  expect(parseA2uiPayload(text.padEnd(limit))).toHaveLength(1);
  expect(() => parseA2uiPayload(text.padEnd(limit + 1))).toThrow('exceeds the 1 MiB limit');
  // Two bytes in UTF-8.
  expect(() => parseA2uiPayload(`${text.padEnd(limit - 1)}é`)).toThrow('exceeds the 1 MiB limit');
  const list = (count: number): string =>
    JSON.stringify(Array.from({ length: count }, () => remove));
  expect(parseA2uiPayload(list(2048))).toHaveLength(2048);
  expect(() => parseA2uiPayload(list(2049))).toThrow('too many messages');
});

test.each([
  ['another version', JSON.stringify({ ...create, version: 'v0.9.1' }), 'protocol version: v0.9.1'],
  ['an unknown message', JSON.stringify({ version, run: {} }), 'nvalid'],
  ['a broken line', `${JSON.stringify(create)}\n{`, 'JSON'],
])('refuses %s', (_what, text, message) => {
  expect(() => parseA2uiPayload(text)).toThrow(message);
});

test.each([
  ['components without a surface', [fill], 'component update has no owned surface'],
  ['data without a surface', [setData('/x', 1)], 'data update has no owned surface'],
  ['the deletion of an unknown surface', [create, remove, remove], 'delete requested an unowned'],
  [
    'a foreign catalogue',
    [{ version, createSurface: { surfaceId: 'a', catalogId: 'https://x.example' } }],
    'unsupported catalog',
  ],
])('refuses %s', (_what, messages, message) => {
  expect(() => applyA2uiMessages(new Map(), messages)).toThrow(message);
});

test('knows the components of each surface, which starts empty when it is created again', () => {
  const surfaces = applyA2uiMessages(new Map(), [create, fill]);
  expect(surfaces).toEqual(new Map([['a', new Set(['root'])]]));
  expect(applyA2uiMessages(surfaces, [create])).toEqual(new Map([['a', new Set()]]));
  expect(surfaces.get('a')?.size).toBe(1);
});

test('takes from a result what is meant for the user', () => {
  const item = (annotations?: object, mimeType = A2UI_MIME_TYPE) => ({
    type: 'resource',
    resource: { uri: 'a2ui://app/x', mimeType, text: JSON.stringify(create) },
    ...(annotations && { annotations }),
  });
  const forAgent = item({ audience: ['assistant'] });
  const content = [item(), item({ audience: ['user'] }), forAgent, item({}, 'text/plain')];
  expect(readA2uiContent([...content, { type: 'text', text: 'x' }])).toEqual([create, create]);
});

test('a resource must have exactly one text of the right type', () => {
  const uri = 'a2ui://app/form.json';
  const entry = { uri, mimeType: A2UI_MIME_TYPE, text: 'x' };
  expect(readFormResource({ contents: [entry, { ...entry, uri: `${uri}x` }] }, uri)).toBe('x');
  for (const contents of [[], [entry, entry], [{ ...entry, mimeType: 'text/plain' }]]) {
    expect(() => readFormResource({ contents }, uri)).toThrow('one exact MIME match');
  }
  expect(() => readFormResource({} as { contents: [] }, uri)).toThrow('response is invalid');
});

test.each([
  ['/a~1b', true],
  ['/x/prototypes', true],
  ['/__proto__/x', false],
  ['/x/constructor', false],
  ['x', false],
  ['/', false],
  [`/${'x'.repeat(2047)}`, true],
  [`/${'x'.repeat(2048)}`, false],
])('a draft can be at %.30s: %s', (path, isValid) => {
  expect(isValidDraftPath(path)).toBe(isValid);
});

test('a draft replaces those at and below its place', () => {
  const draft = (path: string, surfaceId = 'a') => ({ surfaceId, path, value: path });
  const drafts = ['/form', '/form/name', '/formx'].map((path) => draft(path));
  const patch = { ...draft('/form'), value: 'new' };
  expect(mergeDrafts([...drafts, draft('/form', 'b')], [patch])).toEqual([
    draft('/formx'),
    draft('/form', 'b'),
    patch,
  ]);
});

test('forgets messages whose effect is gone', () => {
  const messages = [create, fill, setData('/a/b', 1), setData('/c', 1), setData('/a', 2)];
  expect(withoutReplaced(messages)).toEqual([create, fill, setData('/c', 1), setData('/a', 2)]);
  expect(withoutReplaced([...messages, remove])).toEqual([]);
  expect(withoutReplaced([...messages, create, fill])).toEqual([create, fill]);
});
