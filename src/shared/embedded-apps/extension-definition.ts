import { isRecord } from '#shared/json.ts';
import { appError } from './errors.ts';
import { hasOnlyKeys, isSafeInteger, validateJson } from './json-data.ts';
import { type LocalSchema, localSchema } from './local-schema.ts';
import { INPUT_EXTENSION } from './protocol.ts';
import { matchesSchema, type ObjectSchema, validateToolSchema } from './tool-schemas.ts';

const maxMethods = 64;
const namespacePattern = /^[a-z][a-z0-9.-]*(?:\/[a-z][a-z0-9.-]*)+$/;
const reservedPrefixes = ['ui/', 'tools/', 'notifications/', `${INPUT_EXTENSION}/`];
const methodPattern = /^[a-z][a-zA-Z0-9-]*$/;
const reservedMethods = ['constructor', 'prototype', '__proto__'];

export interface ExtensionMethod {
  readonly direction: 'app-to-host' | 'host-to-app';
  readonly paramsSchema: ObjectSchema;
  readonly resultSchema: ObjectSchema;
}

/** The JSON-RPC methods that an application document adds to the protocol. */
export interface ExtensionDefinition {
  readonly namespace: string;
  readonly version: number;
  readonly methods: Readonly<Record<string, ExtensionMethod>>;
}

interface MethodSchemas {
  params: LocalSchema;
  result: LocalSchema;
}

const preparedSchemas = new WeakMap<ExtensionMethod, MethodSchemas>();

/** Returns the frozen definition. Throws a `ConfigurationError` if the application may not declare it. */
export function validateExtensionDefinition(
  namespace: string,
  version: number,
  methods: unknown,
): ExtensionDefinition {
  const isReserved =
    namespace === INPUT_EXTENSION ||
    reservedPrefixes.some((prefix) => namespace.startsWith(prefix));
  if (!namespacePattern.test(namespace) || isReserved) {
    throw appError('ConfigurationError', 'Invalid or reserved extension namespace');
  }
  if (!isSafeInteger(version, 1)) {
    throw appError('ConfigurationError', 'Invalid extension version');
  }
  const json = validateJson(methods);
  if (!json.valid || !isRecord(json.value)) {
    throw appError('ConfigurationError', 'Expected finite extension methods');
  }
  const entries = Object.entries(json.value);
  if (entries.length < 1 || entries.length > maxMethods) {
    throw appError('ConfigurationError', 'An extension requires 1 to 64 methods');
  }
  const definitions = entries.map(([name, definition]) => [name, parseMethod(name, definition)]);
  return Object.freeze({
    namespace,
    version,
    methods: Object.freeze(Object.fromEntries(definitions) as Record<string, ExtensionMethod>),
  });
}

function parseMethod(name: string, definition: unknown): ExtensionMethod {
  if (!methodPattern.test(name) || reservedMethods.includes(name)) {
    throw appError('ConfigurationError', 'Invalid extension method name');
  }
  if (
    isRecord(definition) &&
    hasOnlyKeys(definition, ['direction', 'paramsSchema', 'resultSchema'])
  ) {
    const { direction } = definition;
    const params = validateToolSchema(definition.paramsSchema);
    const result = validateToolSchema(definition.resultSchema);
    if (
      (direction === 'app-to-host' || direction === 'host-to-app') &&
      params.valid &&
      result.valid
    ) {
      const method: ExtensionMethod = {
        direction,
        paramsSchema: params.value,
        resultSchema: result.value,
      };
      const schemas = { params: localSchema(params.value), result: localSchema(result.value) };
      preparedSchemas.set(method, schemas);
      return Object.freeze(method);
    }
  }
  throw appError('ConfigurationError', 'Invalid extension method definition');
}

/** Returns whether a value matches the schema of a method of a validated definition. */
export function matchesExtensionMethod(
  method: ExtensionMethod,
  part: 'params' | 'result',
  value: unknown,
): boolean {
  const schemas = preparedSchemas.get(method);
  return schemas !== undefined && matchesSchema(value, schemas[part]);
}

/** Returns what an end declares among its `experimental` capabilities: the methods that it serves. */
export function advertiseExtension(
  { namespace, version, methods }: ExtensionDefinition,
  role: 'app' | 'host',
): Record<string, { requests: Record<string, { direction: ExtensionMethod['direction'] }> }> {
  if (role !== 'app' && role !== 'host') {
    throw appError('ConfigurationError', 'Invalid extension role');
  }
  const served = role === 'host' ? 'app-to-host' : 'host-to-app';
  const requests = Object.entries(methods)
    .filter(([, { direction }]) => direction === served)
    .map(([name, { direction }]) => [name, { direction }] as const);
  if (requests.length === 0) return {};
  return { [`${namespace}/v${version}`]: { requests: Object.fromEntries(requests) } };
}

/** Returns the checks of a method for a connection. */
export function extensionCodec(method: ExtensionMethod) {
  const check = (part: 'params' | 'result') => async (value: unknown) =>
    matchesExtensionMethod(method, part, value)
      ? ({ valid: true, value } as const)
      : ({ valid: false } as const);
  return { params: check('params'), result: check('result') };
}
