import * as z from 'zod';

/** Where the device gateway names its sockets. The answer is a signed `Discovery`. */
export const DISCOVERY_PATH = '/discovery/v1/lookup';

/**
 * The socket that each of the user's computers keeps open to the gateway. Its frames are JSON texts. The access token is
 * in the handshake's `Authorization` header.
 */
export const DEVICE_SOCKET_PATH = '/gateway/v1/connect';

export const MAX_GATEWAY_FRAME_BYTES = 1024 * 1024;
/** What a call, an answer or a push may carry. In base64 it still fits into a frame. */
export const MAX_GATEWAY_PAYLOAD_BYTES = 700 * 1024;

/** Why the gateway ends a connection. */
export const GATEWAY_CLOSE_CODE = {
  restart: 4001,
  /** Another connection of the same computer has taken its place. */
  replaced: 4002,
  tokenExpired: 4003,
  invalidFrame: 4004,
  /** A computer with this id is connected under another sign-in. */
  inUse: 4005,
  /** The user has removed the computer. It may return after its next sign-in. */
  removed: 4010,
} as const;

export const discoverySchema = z.object({
  /** JSON of `discoveryPayloadSchema` in base64. */
  payload: z.base64(),
  /** The Ed25519 signature over the payload's bytes. */
  signature: z.base64(),
  key_id: z.int().positive(),
});
export type Discovery = z.infer<typeof discoverySchema>;

export const discoveryPayloadSchema = z.object({
  sockets: z.array(z.url({ protocol: /^wss$/ })).min(1),
  /** In milliseconds since the epoch. */
  expires_at: z.number(),
});

const textOf = (length: number) => z.string().min(1).max(length);

export const deviceIdSchema = textOf(128).regex(/^[^\s\p{Cc}]+$/u);

const deviceDescriptionSchema = z.object({
  id: deviceIdSchema,
  name: textOf(256),
  platform: textOf(64),
  version: z.string().max(64),
  /** Whether the user lets other devices work on this one. Left out while that is unknown. */
  connectable: z.boolean().optional(),
  /** Whether its product takes no feedback. */
  hidesFeedback: z.boolean().optional(),
});
export type DeviceDescription = z.infer<typeof deviceDescriptionSchema>;
/** What other devices may do on a computer. */
export type DeviceAccess = Pick<DeviceDescription, 'connectable' | 'hidesFeedback'>;

const frameIdSchema = z.int().positive();

/** What a failed operation tells its caller. */
const operationErrorSchema = z.object({
  code: textOf(64),
  reason: textOf(128),
  message: z.string(),
  details: z.record(z.string(), z.string()).optional(),
});
export type OperationError = z.infer<typeof operationErrorSchema>;

/** What a computer sends. */
export const deviceFrameSchema = z.discriminatedUnion('type', [
  /** The first frame of a connection, repeated when the description changes. */
  z.object({ type: z.literal('register'), device: deviceDescriptionSchema }),
  /** Calls a service of the gateway. */
  z.object({
    type: z.literal('call'),
    id: frameIdSchema,
    route: textOf(128),
    payload: z.base64(),
  }),
  z.object({
    type: z.literal('response'),
    id: frameIdSchema,
    result: z.unknown().optional(),
    error: operationErrorSchema.optional(),
  }),
  /** Takes a push (200), refuses it (400) or wants it again (503). */
  z.object({ type: z.literal('ack'), mid: z.string(), status: z.literal([200, 400, 503]) }),
]);
export type DeviceFrame = z.infer<typeof deviceFrameSchema>;

/** What the gateway sends. */
export const gatewayFrameSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('registered') }),
  /** Answers a call with an HTTP status. */
  z.object({
    type: z.literal('answer'),
    id: frameIdSchema,
    status: z.int(),
    payload: z.base64(),
    retry_after_ms: z.int().nonnegative().optional(),
  }),
  /** Asks for an operation on the computer's sessions. */
  z.object({
    type: z.literal('request'),
    id: frameIdSchema,
    method: z.string(),
    params: z.unknown().optional(),
  }),
  /** Nobody waits for the response any more. */
  z.object({ type: z.literal('cancel'), id: frameIdSchema }),
  /** Carries a push pack, see `push-pack.ts`. */
  z.object({ type: z.literal('push'), mid: z.string(), payload: z.base64() }),
]);
export type GatewayFrame = z.infer<typeof gatewayFrameSchema>;

/** The services that a computer calls. Except for events, a request and its answer are JSON. */
export const GATEWAY_ROUTE = {
  listDevices: 'devices/list',
  renameDevice: 'devices/rename',
  deleteDevice: 'devices/delete',
  /** Opens the connection over which the caller may run tasks on another computer. */
  connectDevice: 'devices/connect',
  publishRecords: 'sessions/records',
  publishEvent: 'sessions/events',
} as const;

export const deviceViewSchema = z.object({
  deviceId: z.string(),
  deviceName: z.string(),
  platform: z.string(),
  kind: z.enum(['computer', 'phone']),
  presence: z.enum(['online', 'offline']),
  /** In milliseconds since the epoch, or 0 if that has not happened. */
  lastOnlineAt: z.number(),
  lastOfflineAt: z.number(),
  connectable: z.boolean(),
  hidesFeedback: z.boolean().optional(),
});
export type DeviceView = z.infer<typeof deviceViewSchema>;

export const deviceListSchema = z.object({ devices: z.array(deviceViewSchema) });

/** Whether one computer may run tasks on another. */
export const connectionViewSchema = z.object({
  targetDeviceId: z.string(),
  controllerDeviceId: z.string(),
  status: z.string(),
  /** In milliseconds since the epoch. */
  createdAt: z.number(),
  updatedAt: z.number(),
});
export type ConnectionView = z.infer<typeof connectionViewSchema>;

/** Without an id, the computer renames itself. */
export const renameDeviceSchema = z.object({
  device_id: deviceIdSchema.optional(),
  name: textOf(256),
});
export const connectDeviceSchema = z.object({ target_device_id: deviceIdSchema });
export const deleteDeviceSchema = z.object({ device_id: deviceIdSchema });

/** In the body of a refused call. */
export const refusalSchema = z.object({ code: z.string() });
export const NAME_NOT_COMPLIANT = 'DEVICE_NAME_NOT_COMPLIANT';

/** Phones get it in a header, which must not gain lines. */
export const eventStreamIdSchema = textOf(256).regex(/^[!-~]+$/);

/** The fields of a session that the gateway reads. All others are passed on as they are. */
export const sessionRecordSchema = z.looseObject({
  sessionId: textOf(256),
  runtimeId: textOf(256),
  title: z.string().optional(),
  runtimeState: z.string(),
  pinned: z.boolean(),
  /** Whether the task has a result that the user has not seen. */
  unread: z.boolean().optional(),
  archived: z.boolean(),
  createdAt: z.iso.datetime(),
  updatedAt: z.iso.datetime(),
  eventStreamId: eventStreamIdSchema,
  lastEventSeq: z.int().nonnegative(),
});
export type PublishedSession = z.infer<typeof sessionRecordSchema>;

export const publishRecordsSchema = z.object({
  records: z.array(sessionRecordSchema).max(10_000),
  removed: z.array(z.string()).optional(),
  /** All sessions of the computer. Others that it has published before are forgotten. */
  session_ids: z.array(z.string()).optional(),
});
export type PublishRecords = z.infer<typeof publishRecordsSchema>;

export const publishedEventSchema = z.object({
  runtime_id: textOf(256),
  session_id: textOf(256),
  event_stream_id: eventStreamIdSchema,
  seq: z.int().positive(),
  event_id: textOf(256),
  turn_id: z.string().optional(),
  occurred_at: z.iso.datetime(),
  /** A JSON-RPC message. */
  raw: z.record(z.string(), z.unknown()),
});
export type PublishedEvent = z.infer<typeof publishedEventSchema>;
