import type { Schema } from '@cfworker/json-schema';
import { isRecord } from '#shared/json.ts';
import { escapePointer } from './json-pointer.ts';

export const DRAFT_2020_12 = 'https://json-schema.org/draft/2020-12/schema';
/** Relative identifiers of a schema without its own `$id` resolve against this address, which is never fetched. */
const rootBase = 'https://schema.invalid/root';

type PreparedSchema = Schema | boolean;

/** A schema document whose references all lead to its own resources, so that validating never fetches anything. */
export interface LocalSchema {
  readonly schema: PreparedSchema;
  /** Throws when asked for any schema that is not part of the document. */
  readonly resources: Record<string, PreparedSchema>;
}

interface Resource {
  readonly uri: string;
  root: PreparedSchema;
  readonly anchors: Map<string, string>;
  readonly dynamicAnchors: Set<string>;
}

interface Reference {
  readonly node: Schema;
  readonly target: URL;
  readonly isDynamic: boolean;
}

const schemaMaps = new Set([
  '$defs',
  'definitions',
  'properties',
  'patternProperties',
  'dependentSchemas',
]);
const schemaLists = new Set(['prefixItems', 'allOf', 'anyOf', 'oneOf']);
const singleSchemas = new Set([
  'additionalProperties',
  'unevaluatedProperties',
  'propertyNames',
  'items',
  'unevaluatedItems',
  'contains',
  'not',
  'if',
  'then',
  'else',
]);
/** Keywords that only matter here, and keywords of other drafts that the validator would still apply. */
const droppedKeywords = new Set([
  '$schema',
  '$id',
  '$anchor',
  '$dynamicAnchor',
  '$vocabulary',
  '$comment',
  '$recursiveRef',
  '$recursiveAnchor',
  'additionalItems',
  'dependencies',
  '__absolute_uri__',
  '__absolute_ref__',
  '__absolute_recursive_ref__',
]);

/** Resolves every reference of a Draft 2020-12 schema inside the schema itself. Throws if one leads elsewhere. */
export function localSchema(schema: unknown): LocalSchema {
  return new SchemaPreparation().prepare(schema);
}

class SchemaPreparation {
  readonly #resources = new Map<string, Resource>();
  readonly #references: Reference[] = [];

  prepare(schema: unknown): LocalSchema {
    const root = this.#addResource(schema, new URL(rootBase));
    const targets: Record<string, PreparedSchema> = Object.create(null);
    for (const { node, target, isDynamic } of this.#references) {
      const key = target.href;
      targets[key] ??= this.#resolve(target, isDynamic ? root : undefined);
      node.$ref = key;
    }
    return { schema: root.root, resources: closedStore(targets) };
  }

  #addResource(schema: unknown, base: URL): Resource {
    const id = isRecord(schema) && typeof schema.$id === 'string' ? schema.$id : '';
    const uri = withoutFragment(new URL(id, base));
    if (this.#resources.has(uri)) throw new Error('Duplicate schema resource identifier.');
    const resource: Resource = {
      uri,
      root: true,
      anchors: new Map([['', '']]),
      dynamicAnchors: new Set(),
    };
    this.#resources.set(uri, resource);
    resource.root = this.#prepareNode(schema, resource, '');
    return resource;
  }

  #walk(schema: unknown, parent: Resource, pointer: string): PreparedSchema {
    if (!isRecord(schema) || typeof schema.$id !== 'string') {
      return this.#prepareNode(schema, parent, pointer);
    }
    const embedded = this.#addResource(schema, new URL(parent.uri));
    return this.#addReference({}, new URL(embedded.uri));
  }

  #prepareNode(schema: unknown, resource: Resource, pointer: string): PreparedSchema {
    if (typeof schema === 'boolean') return schema;
    if (!isRecord(schema)) throw new Error('Expected a schema object or boolean.');
    const { $schema, $anchor, $dynamicAnchor, $ref, $dynamicRef } = schema;
    if ($schema !== undefined && $schema !== DRAFT_2020_12 && $schema !== `${DRAFT_2020_12}#`) {
      throw new Error('Unsupported schema dialect.');
    }
    for (const anchor of [$anchor, $dynamicAnchor]) addAnchor(resource, anchor, pointer);
    if (typeof $dynamicAnchor === 'string') resource.dynamicAnchors.add($dynamicAnchor);

    const members = Object.entries(schema)
      .filter(([key]) => !droppedKeywords.has(key) && key !== '$ref' && key !== '$dynamicRef')
      .map(([key, member]) => [
        key,
        this.#prepareKeyword(key, member, resource, `${pointer}/${escapePointer(key)}`),
      ]);
    const node = Object.fromEntries(members) as Schema;
    if ($ref !== undefined) this.#addReference(node, resolveReference($ref, resource));
    if ($dynamicRef !== undefined) {
      // The validator has no dynamic references, and the node may have a `$ref` of its own.
      const dynamic = this.#addReference({}, resolveReference($dynamicRef, resource), true);
      node.allOf = [...(node.allOf ?? []), dynamic];
    }
    return node;
  }

  #prepareKeyword(key: string, member: unknown, resource: Resource, pointer: string): unknown {
    if (singleSchemas.has(key)) return this.#walk(member, resource, pointer);
    if (schemaLists.has(key) && Array.isArray(member)) {
      return member.map((entry, index) => this.#walk(entry, resource, `${pointer}/${index}`));
    }
    if (!schemaMaps.has(key) || !isRecord(member)) return member;
    return Object.fromEntries(
      Object.entries(member).map(([name, entry]) => [
        name,
        this.#walk(entry, resource, `${pointer}/${escapePointer(name)}`),
      ]),
    );
  }

  #addReference(node: Schema, target: URL, isDynamic = false): Schema {
    this.#references.push({ node, target, isDynamic });
    return node;
  }

  /**
   * Returns the schema that a reference leads to. Validation always starts in the root resource, so a dynamic
   * anchor of that resource takes precedence over the same anchor elsewhere.
   */
  #resolve(target: URL, dynamicRoot: Resource | undefined): PreparedSchema {
    const declared = this.#resources.get(withoutFragment(target));
    if (!declared) throw new Error('Tool schema references an external resource.');
    const fragment = decodeURIComponent(target.hash.slice(1));
    const isOverridden =
      declared.dynamicAnchors.has(fragment) && dynamicRoot?.dynamicAnchors.has(fragment);
    const resource = isOverridden ? dynamicRoot! : declared;
    const pointer = fragment.startsWith('/') ? fragment : resource.anchors.get(fragment);
    if (pointer === undefined) throw new Error('Unknown schema anchor.');
    return followPointer(resource.root, pointer);
  }
}

function addAnchor(resource: Resource, anchor: unknown, pointer: string): void {
  if (typeof anchor !== 'string') return;
  if ((resource.anchors.get(anchor) ?? pointer) !== pointer) {
    throw new Error('Duplicate schema anchor.');
  }
  resource.anchors.set(anchor, pointer);
}

function resolveReference(reference: unknown, resource: Resource): URL {
  if (typeof reference !== 'string') throw new Error('Invalid schema reference.');
  return new URL(reference, resource.uri);
}

function withoutFragment(uri: URL): string {
  return uri.href.slice(0, uri.href.length - uri.hash.length).replace(/#$/, '');
}

function followPointer(root: PreparedSchema, pointer: string): PreparedSchema {
  let node: unknown = root;
  for (const segment of pointer.split('/').slice(1)) {
    if (/~(?![01])/.test(segment)) throw new Error('Invalid schema pointer.');
    const name = segment.replaceAll('~1', '/').replaceAll('~0', '~');
    if (typeof node !== 'object' || node === null || !Object.hasOwn(node, name)) {
      throw new Error('Missing schema reference.');
    }
    node = (node as Record<string, unknown>)[name];
  }
  if (typeof node === 'boolean' || isRecord(node)) return node as PreparedSchema;
  throw new Error('Reference does not target a schema.');
}

function closedStore(targets: Record<string, PreparedSchema>): Record<string, PreparedSchema> {
  return new Proxy(Object.freeze(targets), {
    get(resources, key) {
      if (typeof key === 'string' && key in resources) return resources[key];
      throw new Error('Non-local schema resource.');
    },
  });
}
