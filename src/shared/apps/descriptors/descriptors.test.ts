import { expect, it } from 'vitest';
import { compareRuntimeVersions, isAppVersion } from '../versions.ts';
import { normalizeHostSkillsPolicy } from './host-records.ts';
import { isRuntimeEntityIdentity } from './runtime-entities.ts';
import { hostCapabilityName } from './host-capabilities.ts';
import {
  matchesDescriptor,
  readGeneratedDenseArrayItems,
  type SchemaDescriptor,
  selectGeneratedUnionVariants,
  type UnionDescriptor,
} from './schema-descriptors.ts';

const message = (type: string, properties: Record<string, SchemaDescriptor> = {}) =>
  ({
    kind: 'object',
    properties: { type: { kind: 'literal', value: type }, ...properties },
    required: ['type', ...Object.keys(properties)],
  }) as const;
const rename = message('rename', { name: { kind: 'string', minLength: 1 } });
const move = {
  ...message('move', {
    to: { kind: 'array', items: { kind: 'integer', minimum: 0 }, minItems: 1 },
  }),
  sinceRuntime: '1.0.0-beta.6',
};
const change: UnionDescriptor = {
  kind: 'union',
  variants: [rename, move],
  discriminator: 'type',
};

it('accepts a message only in the form that the runtime of the application knows', () => {
  const accepts = (value: unknown, runtime = '1.0.0') => matchesDescriptor(value, change, runtime);
  expect(accepts({ type: 'rename', name: 'a' })).toBe(true);
  expect(accepts({ type: 'move', to: [1] })).toBe(true);
  expect(accepts({ type: 'move', to: [1] }, '1.0.0-beta.5')).toBe(false);
  const refused = [
    { type: 'rename' },
    { type: 'rename', name: '' },
    { type: 'rename', name: 'a', more: 1 },
    { type: 'move', to: [] },
    { type: 'move', to: [-1] },
    { type: 'delete' },
    { name: 'a' },
    null,
  ];
  for (const value of refused) expect(accepts(value)).toBe(false);
  expect(selectGeneratedUnionVariants({ type: 'move' }, change)).toEqual([move]);
  const computed = Object.defineProperty({}, 'type', { enumerable: true, get: () => 'move' });
  expect(selectGeneratedUnionVariants(computed, change)).toEqual([rename, move]);
  expect(accepts(computed)).toBe(false);
  const named = Object.assign([1], { extra: 1 });
  expect([[1], Array(1), named, { length: 0 }].map(readGeneratedDenseArrayItems)).toEqual([
    [1],
    undefined,
    undefined,
    undefined,
  ]);
});

it('knows who calls from inside an application', () => {
  expect(isRuntimeEntityIdentity({ kind: 'main', mainInstanceId: 'm-1' })).toBe(true);
  expect(isRuntimeEntityIdentity({ kind: 'definition', operation: 'provideHome' })).toBe(true);
  const service = { kind: 'service', serviceId: 'service', serviceInstanceId: 's' };
  expect(isRuntimeEntityIdentity(service)).toBe(true);
  const others = [
    { kind: 'main', mainInstanceId: 'm', extra: 1 },
    { kind: 'main', mainInstanceId: '' },
    { kind: 'definition', operation: 'uninstall' },
    { kind: 'service', serviceId: 'service' },
    { kind: 'ui' },
    [],
  ];
  for (const value of others) expect(isRuntimeEntityIdentity(value)).toBe(false);
});

it('describes which skills of the host an agent may use', () => {
  const policy = { inherit: false, include: ['b', 'a', 'b'] };
  expect(normalizeHostSkillsPolicy(policy)).toEqual({ inherit: false, include: ['a', 'b'] });
  expect(normalizeHostSkillsPolicy(undefined)).toBeUndefined();
  const faults: [object, string][] = [
    [{ include: ['a'] }, 'Host Skills policy inherit must be a boolean'],
    [{ inherit: true, all: 1 }, 'Host Skills policy contains unsupported field: all'],
    [{ inherit: true, exclude: 'a' }, 'Host Skills policy exclude must be an array'],
    [{ inherit: true, exclude: ['a', 1] }, 'exclude[1] must be a Host Skill id'],
  ];
  for (const [value, reason] of faults) {
    expect(() => normalizeHostSkillsPolicy(value)).toThrow(reason);
  }
});

it('names the capability of an operation', () => {
  expect(hostCapabilityName({ apiPath: ['ui', 'toast'], operation: 'show' })).toBe('ui.toast.show');
});

it('orders versions', () => {
  const versions = [
    '0.9.10',
    '1.0.0-1',
    '1.0.0-alpha',
    '1.0.0-beta',
    '1.0.0-beta.5',
    '1.0.0-beta.10',
    '1.0.0-rc.1',
    '1.0.0',
    '1.0.10',
    '99999999999999999999.0.0',
    '99999999999999999999.0.1',
  ];
  expect(versions.toReversed().toSorted(compareRuntimeVersions)).toEqual(versions);
  expect(compareRuntimeVersions('1.0.0+a', '1.0.0+b')).toBe(0);
  expect(['1.0', '01.0.0', '1.0.0-01', 'v1.0.0', '1.0.0-'].filter(isAppVersion)).toEqual([]);
});
