import type * as z from 'zod';
import { parseExactJson, toExactJson } from '#shared/cloud-schedules/exact-json.ts';
import { type Call, HttpError, type Reply } from '../core/call.ts';

export function readBody<Body>({ body }: Call, schema: z.ZodType<Body>): Body {
  try {
    return schema.parse(parseExactJson(body.toString()));
  } catch {
    throw refusal(400, { code: 'INVALID_REQUEST' });
  }
}

export function readQuery<Query>({ url }: Call, schema: z.ZodType<Query>): Query {
  const query = schema.safeParse(Object.fromEntries(url.searchParams));
  if (query.success) return query.data;
  throw refusal(400, { code: 'INVALID_REQUEST' });
}

export function refusal(status: number, body: { code: string; reason?: string; problem?: string }) {
  return new HttpError(body.code, reply(body, status));
}

export function reply(value: object, status = 200): Reply {
  const headers = { 'content-type': 'application/json', 'cache-control': 'no-store' };
  return { status, headers, body: toExactJson(value) };
}
