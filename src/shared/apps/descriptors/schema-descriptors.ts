import { isPlainRecord, isRecord, readDataEntry } from '../../json.ts';
import { compareRuntimeVersions } from '../versions.ts';

interface ObjectDescriptor {
  readonly kind: 'object';
  readonly properties: Readonly<Record<string, SchemaDescriptor>>;
  readonly required: readonly string[];
  readonly typeName?: string;
  readonly sinceRuntime?: string;
}

export interface UnionDescriptor {
  readonly kind: 'union';
  readonly variants: readonly SchemaDescriptor[];
  /** The property whose literal value selects the variant. */
  readonly discriminator?: string;
  readonly typeName?: string;
}

/** The form of a message between the host and application code. */
export type SchemaDescriptor =
  | ObjectDescriptor
  | UnionDescriptor
  | {
      readonly kind: 'literal';
      readonly value: string | number | boolean;
      readonly sinceRuntime?: string;
    }
  | { readonly kind: 'string'; readonly minLength?: number }
  | { readonly kind: 'integer'; readonly minimum?: number }
  | { readonly kind: 'boolean' }
  | { readonly kind: 'array'; readonly items: SchemaDescriptor; readonly minItems?: number };

/**
 * Tests a message against its form. Members that are newer than the runtime of the application do not exist for it,
 * so a record that has one is refused.
 */
export function matchesDescriptor(
  value: unknown,
  descriptor: SchemaDescriptor,
  runtimeVersion: string,
): boolean {
  if (!existsIn(descriptor, runtimeVersion)) return false;
  const matches = (item: unknown, form: SchemaDescriptor): boolean =>
    matchesDescriptor(item, form, runtimeVersion);
  switch (descriptor.kind) {
    case 'object':
      return matchesObject(value, descriptor, matches);
    case 'union':
      return selectGeneratedUnionVariants(value, descriptor).some((form) => matches(value, form));
    case 'array': {
      const items = readGeneratedDenseArrayItems(value);
      if (!items || items.length < (descriptor.minItems ?? 0)) return false;
      return items.every((item) => matches(item, descriptor.items));
    }
    case 'literal':
      return Object.is(value, descriptor.value);
    case 'string':
      return typeof value === 'string' && value.length >= (descriptor.minLength ?? 0);
    case 'integer':
      return Number.isSafeInteger(value) && Number(value) >= (descriptor.minimum ?? -Infinity);
    case 'boolean':
      return typeof value === 'boolean';
  }
}

function existsIn(descriptor: SchemaDescriptor, runtimeVersion: string): boolean {
  if (!('sinceRuntime' in descriptor) || descriptor.sinceRuntime === undefined) return true;
  return compareRuntimeVersions(runtimeVersion, descriptor.sinceRuntime) >= 0;
}

function matchesObject(
  value: unknown,
  { properties, required }: ObjectDescriptor,
  matches: (item: unknown, form: SchemaDescriptor) => boolean,
): boolean {
  if (!isPlainRecord(value) || !required.every((name) => Object.hasOwn(value, name))) return false;
  return Reflect.ownKeys(value).every((name) => {
    if (typeof name !== 'string' || !Object.hasOwn(properties, name)) return false;
    const entry = readDataEntry(value, name);
    return entry !== undefined && matches(entry.value, properties[name]!);
  });
}

/** Returns the variants that the value can match, judged by its discriminator. */
export function selectGeneratedUnionVariants(
  value: unknown,
  { variants, discriminator }: UnionDescriptor,
): readonly SchemaDescriptor[] {
  if (discriminator === undefined || !isRecord(value)) return variants;
  const selector = readDataEntry(value, discriminator);
  if (!selector) return variants;
  return variants.filter((variant) => {
    if (variant.kind !== 'object' || !Object.hasOwn(variant.properties, discriminator))
      return false;
    const property = variant.properties[discriminator]!;
    return property.kind === 'literal' && Object.is(property.value, selector.value);
  });
}

/** Returns the items of an array that has no holes, accessors or further properties, else undefined. */
export function readGeneratedDenseArrayItems(value: unknown): readonly unknown[] | undefined {
  if (!Array.isArray(value) || Reflect.ownKeys(value).length !== value.length + 1) return undefined;
  const items: unknown[] = [];
  for (let index = 0; index < value.length; index += 1) {
    const entry = readDataEntry(value, String(index));
    if (!entry) return undefined;
    items.push(entry.value);
  }
  return items;
}

/** Deeper data could exhaust the stack, and no declaration or message needs it. */
const maxJsonDepth = 1000;

/** Tests for plain JSON data without cycles. `seen` holds the objects that contain the value. */
export function isGeneratedJsonValue(value: unknown, seen = new Set<object>()): boolean {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return true;
  if (typeof value === 'number') return Number.isFinite(value);
  if (typeof value !== 'object' || seen.has(value) || seen.size > maxJsonDepth) return false;
  const items = readGeneratedDenseArrayItems(value) ?? readRecordValues(value);
  if (!items) return false;
  seen.add(value);
  const isJson = items.every((item) => isGeneratedJsonValue(item, seen));
  seen.delete(value);
  return isJson;
}

function readRecordValues(value: object): readonly unknown[] | undefined {
  if (!isPlainRecord(value)) return undefined;
  const values: unknown[] = [];
  for (const key of Reflect.ownKeys(value)) {
    const entry = typeof key === 'string' ? readDataEntry(value, key) : undefined;
    if (!entry) return undefined;
    values.push(entry.value);
  }
  return values;
}
