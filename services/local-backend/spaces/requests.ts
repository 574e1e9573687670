import * as z from 'zod/mini';
import { parseJson } from '#shared/json.ts';
import { type Call, HttpError, json } from '../core/call.ts';

/** Returns the checked body, or undefined if it does not fit. */
export function readBody<Schema extends z.core.$ZodType>(
  { body }: Call,
  schema: Schema,
): z.output<Schema> | undefined {
  return z.safeParse(schema, parseJson(body.toString())).data;
}

/** Refuses a request in the form that clients of the space service read. */
export function refuse(status: number, code: string, message?: string): HttpError {
  return new HttpError(code, json({ code, message }, status));
}
