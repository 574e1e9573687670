import { createServer, type RequestListener } from 'node:http';
import protocol from 'otlp-schema/build/src/generated/root.js';
import * as z from 'zod';
import { isRecord } from '#shared/json.ts';
import { listen } from '#test/http-servers.ts';

/** A message type of the protocol. */
interface Schema {
  fromObject: (object: object) => object;
  toObject: (record: object, options: object) => Record<string, unknown>;
  decode: (bytes: Uint8Array) => object;
}

interface ProtocolRoot {
  opentelemetry: {
    proto: {
      collector: {
        trace: { v1: { ExportTraceServiceRequest: Schema } };
        metrics: { v1: { ExportMetricsServiceRequest: Schema } };
      };
    };
  };
}

// The package's own types do not name the messages.
const { opentelemetry } = protocol as unknown as ProtocolRoot;
const { trace, metrics } = opentelemetry.proto.collector;

/** The package has no messages for logs, so this is what the protocol says about their JSON. */
const attributesSchema = z.array(
  z.strictObject({
    key: z.string().min(1),
    value: z.union([
      z.strictObject({ stringValue: z.string() }),
      z.strictObject({ boolValue: z.boolean() }),
      z.strictObject({ intValue: z.union([z.string(), z.int()]).transform(String) }),
      z.strictObject({ doubleValue: z.number() }),
    ]),
  }),
);
const logRequestSchema = z.strictObject({
  resourceLogs: z.array(
    z.strictObject({
      resource: z.strictObject({
        attributes: attributesSchema,
        droppedAttributesCount: z.int().optional(),
      }),
      scopeLogs: z.array(
        z.strictObject({
          scope: z.strictObject({ name: z.string(), version: z.string().optional() }),
          logRecords: z.array(
            z.strictObject({
              timeUnixNano: z.string().regex(/^\d+$/),
              observedTimeUnixNano: z.string().regex(/^\d+$/),
              severityNumber: z.int().min(1).max(24),
              severityText: z.string(),
              body: z.strictObject({ stringValue: z.string() }),
              eventName: z.string(),
              attributes: attributesSchema,
              droppedAttributesCount: z.int(),
            }),
          ),
        }),
      ),
    }),
  ),
});
const logsSchema: Schema = {
  fromObject: (object) => logRequestSchema.parse(object),
  toObject: (record) => record as Record<string, unknown>,
  decode() {
    throw new Error('Logs are sent as JSON');
  },
};

const schemas = new Map<string, Schema>([
  ['/v1/traces', trace.v1.ExportTraceServiceRequest],
  ['/v1/metrics', metrics.v1.ExportMetricsServiceRequest],
  ['/v1/logs', logsSchema],
]);
const readable = { longs: String, bytes: String };
const idLengths: Partial<Record<string, number>> = { traceId: 32, spanId: 16, parentSpanId: 16 };

type Value = string | number | boolean | string[] | undefined;

export interface CollectedSpan {
  name: string;
  traceId: string;
  spanId: string;
  parentSpanId: string;
  scope: string;
  statusCode: number;
  startMs: number;
  endMs: number;
  attributes: Record<string, Value>;
}

interface AnyValue {
  stringValue?: string;
  boolValue?: boolean;
  doubleValue?: number;
  intValue?: string;
  arrayValue?: { values?: AnyValue[] };
}

interface TraceRequest {
  resourceSpans?: { scopeSpans: { scope?: { name?: string }; spans: SentSpan[] }[] }[];
}

interface LogRequest {
  resourceLogs?: {
    scopeLogs: {
      scope?: { name?: string };
      logRecords: { eventName: string; attributes?: { key: string; value: AnyValue }[] }[];
    }[];
  }[];
}

export interface CollectedLog {
  name: string;
  scope: string;
  attributes: Record<string, Value>;
}

interface SentSpan extends Record<'name' | 'traceId' | 'spanId' | 'parentSpanId', string> {
  startTimeUnixNano: string;
  endTimeUnixNano: string;
  status?: { code?: number };
  attributes?: { key: string; value: AnyValue }[];
}

/** A collector of traces, metrics and logs that refuses, with 400, what the protocol does not allow. */
export class OtlpCollector {
  /** The accepted requests, as objects of the protocol's schema. */
  readonly received: { path: string; headers: NodeJS.Dict<string | string[]>; body: object }[] = [];
  /** The reasons for which requests were refused. */
  readonly refusals: string[] = [];
  /** If set, every request is answered with this. */
  failure: { status: number; headers?: Record<string, string> } | undefined;
  url = '';
  port = 0;

  get spans(): CollectedSpan[] {
    return this.received.flatMap(({ body }) =>
      ((body as TraceRequest).resourceSpans ?? []).flatMap(({ scopeSpans }) =>
        scopeSpans.flatMap(({ scope, spans }) =>
          spans.map((span) => toCollectedSpan(span, scope?.name)),
        ),
      ),
    );
  }

  get logs(): CollectedLog[] {
    return this.received.flatMap(({ body }) =>
      ((body as LogRequest).resourceLogs ?? []).flatMap(({ scopeLogs }) =>
        scopeLogs.flatMap(({ scope, logRecords }) =>
          logRecords.map(({ eventName, attributes }) => ({
            name: eventName,
            scope: scope?.name ?? '',
            attributes: toValues(attributes),
          })),
        ),
      ),
    );
  }

  readonly #answer: RequestListener = (request, reply) => {
    const { url: path = '', headers } = request;
    void request.toArray().then((chunks: Buffer[]) => {
      if (this.failure) {
        reply.writeHead(this.failure.status, this.failure.headers).end();
        return;
      }
      const type = headers['content-type'] ?? '';
      const isJson = type.startsWith('application/json');
      try {
        const schema = schemas.get(path);
        if (!schema) throw new Error(`${path} is no endpoint`);
        const bytes = Buffer.concat(chunks);
        const record = isJson
          ? readJson(schema, JSON.parse(bytes.toString()))
          : schema.decode(bytes);
        this.received.push({ path, headers, body: schema.toObject(record, readable) });
        reply.writeHead(200, { 'content-type': type }).end(isJson ? '{}' : '');
      } catch (error) {
        this.refusals.push(String(error));
        reply.writeHead(400, { 'content-type': 'application/json' }).end('{"code":3}');
      }
    });
  };

  /** Listens until the test ends. */
  async listen(port = 0): Promise<this> {
    this.port = await listen(createServer(this.#answer), port);
    this.url = `http://127.0.0.1:${this.port}`;
    return this;
  }
}

export const startOtlpCollector = (port?: number): Promise<OtlpCollector> =>
  new OtlpCollector().listen(port);

/** In JSON, ids are hexadecimal and times are text. The schema's own reader would drop unknown fields in silence. */
function readJson(schema: Schema, json: unknown): object {
  const sent = withBinaryIds(json) as object;
  const record = schema.fromObject(sent);
  refuseLostFields(sent, schema.toObject(record, readable), 'request');
  return record;
}

function withBinaryIds(value: unknown, key = ''): unknown {
  const idLength = idLengths[key];
  if (idLength) {
    if (key === 'parentSpanId' && !value) return undefined;
    if (typeof value !== 'string' || !new RegExp(`^[0-9a-f]{${idLength}}$`).test(value)) {
      throw new Error(`${key} is not hexadecimal`);
    }
    return Buffer.from(value, 'hex').toString('base64');
  }
  if (key.endsWith('UnixNano') && typeof value !== 'string') throw new Error(`${key} is not text`);
  if (Array.isArray(value)) return value.map((item) => withBinaryIds(item));
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, field]) => [name, withBinaryIds(field, name)]),
  );
}

function refuseLostFields(sent: unknown, read: unknown, path: string): void {
  if (sent === null || typeof sent !== 'object') return;
  for (const [name, value] of Object.entries(sent)) {
    if (value === undefined || (Array.isArray(value) && value.length === 0)) continue;
    const field = (read as Record<string, unknown> | undefined)?.[name];
    if (field === undefined) throw new Error(`${path}.${name} is unknown`);
    refuseLostFields(value, field, `${path}.${name}`);
  }
}

function toCollectedSpan(span: SentSpan, scope = ''): CollectedSpan {
  const hex = (id = ''): string => Buffer.from(id, 'base64').toString('hex');
  return {
    name: span.name,
    traceId: hex(span.traceId),
    spanId: hex(span.spanId),
    parentSpanId: hex(span.parentSpanId),
    scope,
    statusCode: span.status?.code ?? 0,
    startMs: Number(span.startTimeUnixNano) / 1e6,
    endMs: Number(span.endTimeUnixNano) / 1e6,
    attributes: toValues(span.attributes),
  };
}

function toValues(attributes: SentSpan['attributes'] = []): Record<string, Value> {
  return Object.fromEntries(attributes.map(({ key, value }) => [key, toValue(value)]));
}

function toValue({ arrayValue, intValue, ...value }: AnyValue): Value {
  if (arrayValue) return (arrayValue.values ?? []).map((item) => item.stringValue ?? '');
  if (intValue !== undefined) return Number(intValue);
  return value.stringValue ?? value.boolValue ?? value.doubleValue;
}
