import * as z from 'zod';
import type { DeviceFrame } from '#shared/device-sync/gateway-frames.ts';
import { parseJson } from '#shared/json.ts';
import type { DeviceConnection } from './device-connection.ts';
import type { Device } from './device-store.ts';

export interface Answer {
  status: number;
  body: object;
}

export type Handler = (caller: Device, body: unknown) => Answer;

export function accept(body: object = {}): Answer {
  return { status: 200, body };
}

export function refuse(status: number, code: string): Answer {
  return { status, body: { code } };
}

export function parsed<Body>(
  schema: z.core.$ZodType<Body>,
  handle: (caller: Device, body: Body) => Answer,
): Handler {
  return (caller, body) => {
    const request = z.safeParse(schema, body);
    return request.success ? handle(caller, request.data) : refuse(400, 'INVALID_REQUEST');
  };
}

/** Returns the answer to a call. A failure is logged, and no reason to end the connection. */
export function answerCall(
  handlers: Readonly<Record<string, Handler>>,
  device: Device,
  { id, route, payload }: Extract<DeviceFrame, { type: 'call' }>,
): Parameters<DeviceConnection['send']>[0] {
  const handle = Object.hasOwn(handlers, route) ? handlers[route] : undefined;
  let answer: Answer;
  try {
    answer =
      handle?.(device, parseJson(Buffer.from(payload, 'base64').toString())) ??
      refuse(404, 'UNKNOWN_ROUTE');
  } catch (error) {
    console.error(`Local services: ${route} failed.`, error);
    answer = refuse(500, 'INTERNAL');
  }
  const body = Buffer.from(JSON.stringify(answer.body)).toString('base64');
  return { type: 'answer', id, status: answer.status, payload: body };
}
