import { expect, test } from 'vitest';
import * as z from 'zod';
import { resolveHostMcpPermissionInvocation } from './permission-invocation.ts';
import { convertToolInput, withoutUnknownFields } from './tool-input.ts';

const schema = z.toJSONSchema(
  z.object({
    count: z.int().nullable(),
    price: z.number(),
    all: z.boolean(),
    text: z.string(),
    either: z.union([z.number(), z.string()]),
    people: z.array(z.object({ age: z.number() })),
    limits: z.record(z.string(), z.number()),
  }),
);

test.each([
  [
    { count: '2', price: '2.5', all: 'True' },
    { count: 2, price: 2.5, all: true },
  ],
  [{ people: '[{"age":"7"}]' }, { people: [{ age: 7 }] }],
  [{ limits: '{"mail":"3"}' }, { limits: { mail: 3 } }],
])('understands %j', (given, meant) => expect(convertToolInput(schema, given)).toEqual(meant));

test.each<[object, object]>([
  [
    { path: 'a.txt', limit: '2' },
    { file_path: 'a.txt', limit: 2 },
  ],
  [
    { file_path: 'a.txt', path: 'b.txt' },
    { file_path: 'a.txt', path: 'b.txt' },
  ],
  [{ encoding: 'utf8' }, { encoding: 'utf8' }],
  [
    { filePath: 'a.txt', encoding: 'utf8', start_line: 1 },
    { file_path: 'a.txt', encoding: 'utf8', start_line: 1 },
  ],
  [
    { path: 'a.txt', file: 'b.txt' },
    { path: 'a.txt', file: 'b.txt' },
  ],
])('reads the parameters of %j', (given, meant) => {
  const file = z.object({ file_path: z.string(), limit: z.number().optional() });
  expect(convertToolInput(z.toJSONSchema(file), given)).toEqual(meant);
});

test.each([
  { text: '2', either: '2', unknown: '2' },
  { count: '2.5', price: '48,200', all: 'yes', people: 'Ann' },
  { count: '12345678901234567890' },
])('leaves %j to the tool', (given) => expect(convertToolInput(schema, given)).toEqual(given));

test.each([
  { arguments: { folder: 'Spam' } },
  { arguments: '{"folder":"Spam"}' },
  { folder: 'Spam' },
  { folder: 'Spam', arguments: '' },
])('passes on the arguments of %j', (given) => {
  const call = { toolName: 'Mail__delete', ...given };
  const { toolInput } = resolveHostMcpPermissionInvocation('nuvikwork_mcp_tool_call', call);
  expect(toolInput).toEqual({ folder: 'Spam' });
});

test('reads the only parameter of a tool under any name', () => {
  const skill = z.toJSONSchema(z.object({ skill: z.string() }));
  expect(convertToolInput(skill, { name: 'xlsx' })).toEqual({ skill: 'xlsx' });
});

test('reads several parameters under other names, unless one could be meant twice', () => {
  const text = z.string();
  const edit = z.toJSONSchema(z.object({ file_path: text, old_string: text, new_string: text }));
  const meant = { file_path: 'a.txt', old_string: '1', new_string: '2' };
  expect(convertToolInput(edit, { path: 'a.txt', old_str: '1', newString: '2' })).toEqual(meant);
  const unclear = { path: 'a.txt', string: '1' };
  expect(convertToolInput(edit, unclear)).toEqual({ file_path: 'a.txt', string: '1' });
});

const name = { type: 'string' };
const person = { type: 'object', properties: { name } };

test.each([
  ['an unknown field', person, { name: 'Ann' }],
  ['one in a list', { properties: { people: { items: person } } }, { people: [{ name: 'Ann' }] }],
  [
    'one of no alternative',
    { anyOf: [person, { properties: { id: name } }] },
    { name: 'Ann', id: '1' },
  ],
])('drops %s', (_, known, meant) => {
  const extra = { to: 'all' };
  const given = 'people' in meant ? { people: [{ name: 'Ann', ...extra }] } : meant;
  expect(withoutUnknownFields(known, { ...given, ...extra })).toEqual(meant);
});

test.each([
  { type: 'object' },
  { ...person, additionalProperties: false },
  { ...person, patternProperties: { '^t': name } },
  { properties: {}, $ref: '#/$defs/person' },
])('leaves every field where the schema is %j', (open) => {
  const given = { name: 'Ann', to: 'all' };
  expect(withoutUnknownFields(open, given)).toEqual(given);
});
