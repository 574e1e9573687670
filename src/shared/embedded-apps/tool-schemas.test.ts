import { expect, test } from 'vitest';
import { validateExtensionDefinition } from './extension-definition.ts';
import { localSchema } from './local-schema.ts';
import { matchesSchema, validateObjectSchema, validateToolSchema } from './tool-schemas.ts';

const root = 'https://schemas.example/root';

test.each([
  ['a reference to another document', { $ref: 'https://other.example/x' }, /external resource/],
  ['a missing member', { $ref: '#/$defs/missing' }, 'Missing schema reference.'],
  ['a member of the prototype', { $ref: '#/constructor' }, 'Missing schema reference.'],
  ['an unknown anchor', { $ref: '#nowhere' }, 'Unknown schema anchor.'],
  ['a bad escape', { $ref: '#/a~2b' }, 'Invalid schema pointer.'],
  ['a target that is no schema', { $ref: '#/type' }, 'Reference does not target a schema.'],
  ['a reference that is no text', { $ref: 1 }, 'Invalid schema reference.'],
  ['the same identifier twice', { $id: root, $defs: { a: { $id: root } } }, /Duplicate schema res/],
  [
    'an anchor twice',
    { $defs: { a: { $anchor: 'x' }, b: { $anchor: 'x' } } },
    /Duplicate schema a/,
  ],
  ['another dialect', { $schema: 'http://json-schema.org/draft-07/schema#' }, /dialect/],
  ['a member that is no schema', { properties: { a: 1 } }, 'Expected a schema object or boolean.'],
])('refuses a schema with %s', (_name, schema, message) => {
  const document = { type: 'object', ...schema };
  expect(() => localSchema(document)).toThrow(message);
  const refusal = { valid: false, path: '', message: 'Invalid Draft 2020-12 schema.' };
  expect(validateToolSchema(document)).toEqual(refusal);
});

test('checks the root and the keywords', () => {
  for (const schema of [[], null, 'x', { type: 'array' }, {}]) {
    expect(validateToolSchema(schema)).toMatchObject({
      message: expect.stringMatching(/^Tool.*root/),
    });
    expect(validateObjectSchema(schema)).toMatchObject({
      message: expect.stringMatching(/^Object/),
    });
  }
  for (const fault of [{ minLength: -1 }, { type: 'text' }, { required: 'a' }, { pattern: '(' }]) {
    const schema = { type: 'object', properties: { a: { allOf: [fault] } } };
    expect(validateToolSchema(schema)).toMatchObject({ valid: false });
  }
  const schema = { type: 'object', properties: { a: { type: 'string', minLength: 1 } } };
  expect(validateToolSchema(schema)).toEqual({ valid: true, value: schema });
});

test('validates through every kind of local reference', () => {
  const schema = localSchema({
    $id: root,
    type: 'object',
    properties: {
      pointer: { $ref: '#/$defs/a~1b' },
      anchor: { $ref: '#positive' },
      relative: { $ref: 'embedded#/$defs/flag' },
      children: { type: 'array', items: { $ref: '#' } },
    },
    additionalProperties: false,
    $defs: {
      'a/b': { type: 'string' },
      count: { $anchor: 'positive', type: 'integer', minimum: 1 },
      other: { $id: 'embedded', type: 'object', $defs: { flag: { type: 'boolean' } } },
    },
  });
  const valid = { pointer: 'x', anchor: 1, relative: true, children: [{ anchor: 2 }] };
  expect(matchesSchema(valid, schema)).toBe(true);
  const faults = [{ pointer: 1 }, { anchor: 0 }, { relative: 'x' }, { children: [{ anchor: 0 }] }];
  for (const fault of faults) expect(matchesSchema(fault, schema)).toBe(false);
  expect(() => schema.resources['https://other.example/']).toThrow('Non-local schema resource.');
});

test('lets the root extend a recursive schema through a dynamic anchor', () => {
  const tree = {
    $id: 'tree',
    $dynamicAnchor: 'node',
    type: 'object',
    properties: { children: { type: 'array', items: { $dynamicRef: '#node' } } },
  };
  const schema = localSchema({
    $id: root,
    $dynamicAnchor: 'node',
    $ref: 'tree',
    required: ['name'],
    $defs: { tree },
  });
  expect(matchesSchema({ name: 'a', children: [{ name: 'b' }] }, schema)).toBe(true);
  expect(matchesSchema({ name: 'a', children: [{}] }, schema)).toBe(false);
});

const method = {
  direction: 'app-to-host',
  paramsSchema: { type: 'object' },
  resultSchema: { type: 'object' },
};
const manyMethods = Object.fromEntries(
  Array.from({ length: 65 }, (_, index) => [`m${index}`, method]),
);

test('accepts an extension of an application', () => {
  const definition = validateExtensionDefinition('example/notes', 1, { save: method });
  expect(definition).toEqual({ namespace: 'example/notes', version: 1, methods: { save: method } });
  expect(Object.isFrozen(definition.methods.save)).toBe(true);
});

test.each([
  ['ui/extra', 1, { save: method }, 'Invalid or reserved extension namespace'],
  ['nuvikwork/ui/input', 1, { save: method }, 'Invalid or reserved extension namespace'],
  ['nuvikwork/ui/input/more', 1, { save: method }, 'Invalid or reserved extension namespace'],
  ['single', 1, { save: method }, 'Invalid or reserved extension namespace'],
  ['example/notes', 0, { save: method }, 'Invalid extension version'],
  ['example/notes', 1, { save: () => method }, 'Expected finite extension methods'],
  ['example/notes', 1, {}, 'An extension requires 1 to 64 methods'],
  ['example/notes', 1, manyMethods, 'An extension requires 1 to 64 methods'],
  ['example/notes', 1, { Save: method }, 'Invalid extension method name'],
  ['example/notes', 1, { constructor: method }, 'Invalid extension method name'],
  ['example/notes', 1, { save: { ...method, extra: 1 } }, 'Invalid extension method definition'],
  ['example/notes', 1, { save: { ...method, direction: 'up' } }, /method definition/],
  ['example/notes', 1, { save: { ...method, resultSchema: {} } }, /method definition/],
])('refuses the extension %s, version %s (%#)', (namespace, version, methods, message) => {
  expect(() => validateExtensionDefinition(namespace, version, methods)).toThrow(message);
});
