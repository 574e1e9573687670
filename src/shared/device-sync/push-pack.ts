import protobuf from 'protobufjs/minimal.js';
import type { ConnectionView, DeviceView } from './gateway-frames.ts';

/** An event that the gateway pushes to the user's computers. */
export interface PushEvent {
  /** Says whom the event is for, such as "nuvikwork.device". */
  streamId: string;
  eventType: string;
  eventKey: string;
  /** A message whose form depends on the event type. */
  data: Uint8Array;
}

/** Tells that one of the user's devices has changed. Each event carries a `DeviceView`, or a `ConnectionView`. */
export const DEVICE_STREAM = 'nuvikwork.device';

export const DEVICE_EVENT = {
  deleted: 'device_deleted',
  name: 'device_name_changed',
  presence: 'device_presence_changed',
  connectability: 'device_connectability_changed',
  connection: 'cross_device_connection_changed',
} as const;

/** Asks a computer for its logs. The event carries an `UploadLogsRequest`. */
export const UPLOAD_LOGS_EVENT = 'upload_logs_requested';

export interface UploadLogsRequest {
  commandId: string;
  /** The user whose logs are wanted. */
  uid: string;
  /** The operating system whose computers are asked, or "all". */
  platform: string;
}

type DevicePushView = Omit<DeviceView, 'kind' | 'presence'> & { presence: string };

type Reader = protobuf.Reader;
/** Reads the fields of a message by their numbers. All others are skipped. */
type Fields = Record<number, (reader: Reader) => void>;

function readFields(bytes: Uint8Array, fields: Fields): void {
  const reader = protobuf.Reader.create(bytes);
  while (reader.pos < reader.len) {
    const tag = reader.uint32();
    const read = fields[tag >>> 3];
    if (read) read(reader);
    else reader.skipType(tag & 7);
  }
}

function readInteger(reader: Reader): number {
  return protobuf.util.LongBits.from(reader.int64()).toNumber(false);
}

const lengthDelimited = 2;
const varint = 0;

function tagOf(field: number, type: number): number {
  return (field << 3) | type;
}

export function encodePushPack(events: readonly PushEvent[]): Uint8Array {
  const writer = protobuf.Writer.create();
  for (const { streamId, eventType, eventKey, data } of events) {
    writer.uint32(tagOf(1, lengthDelimited)).fork();
    for (const [index, text] of [streamId, eventType, eventKey].entries())
      writer.uint32(tagOf(index + 1, lengthDelimited)).string(text);
    writer.uint32(tagOf(4, lengthDelimited)).bytes(data).ldelim();
  }
  return writer.finish();
}

/** Throws if the bytes are no push pack. */
export function decodePushPack(bytes: Uint8Array): PushEvent[] {
  const events: PushEvent[] = [];
  readFields(bytes, {
    1: (reader) => {
      const event: PushEvent = {
        streamId: '',
        eventType: '',
        eventKey: '',
        data: new Uint8Array(),
      };
      readFields(reader.bytes(), {
        1: (field) => (event.streamId = field.string()),
        2: (field) => (event.eventType = field.string()),
        3: (field) => (event.eventKey = field.string()),
        4: (field) => (event.data = field.bytes()),
      });
      events.push(event);
    },
  });
  return events;
}

export function encodeConnectionView(view: ConnectionView): Uint8Array {
  const writer = protobuf.Writer.create();
  const texts = [view.targetDeviceId, view.controllerDeviceId, view.status];
  for (const [index, text] of texts.entries())
    writer.uint32(tagOf(index + 1, lengthDelimited)).string(text);
  writer.uint32(tagOf(4, varint)).int64(view.createdAt);
  writer.uint32(tagOf(5, varint)).int64(view.updatedAt);
  return writer.finish();
}

export function decodeConnectionView(bytes: Uint8Array): ConnectionView {
  const view = {
    targetDeviceId: '',
    controllerDeviceId: '',
    status: '',
    createdAt: 0,
    updatedAt: 0,
  };
  readFields(bytes, {
    1: (reader) => (view.targetDeviceId = reader.string()),
    2: (reader) => (view.controllerDeviceId = reader.string()),
    3: (reader) => (view.status = reader.string()),
    4: (reader) => (view.createdAt = readInteger(reader)),
    5: (reader) => (view.updatedAt = readInteger(reader)),
  });
  return view;
}

export function encodeDeviceView(view: DevicePushView): Uint8Array {
  const writer = protobuf.Writer.create();
  const texts = [view.deviceId, view.deviceName, view.platform, view.presence];
  for (const [index, text] of texts.entries())
    writer.uint32(tagOf(index + 1, lengthDelimited)).string(text);
  writer.uint32(tagOf(5, varint)).int64(view.lastOnlineAt);
  writer.uint32(tagOf(6, varint)).int64(view.lastOfflineAt);
  writer.uint32(tagOf(7, varint)).bool(view.connectable);
  return writer.finish();
}

export function decodeDeviceView(bytes: Uint8Array): DevicePushView {
  const view = {
    deviceId: '',
    deviceName: '',
    platform: '',
    presence: '',
    lastOnlineAt: 0,
    lastOfflineAt: 0,
    connectable: false,
  };
  readFields(bytes, {
    1: (reader) => (view.deviceId = reader.string()),
    2: (reader) => (view.deviceName = reader.string()),
    3: (reader) => (view.platform = reader.string()),
    4: (reader) => (view.presence = reader.string()),
    5: (reader) => (view.lastOnlineAt = readInteger(reader)),
    6: (reader) => (view.lastOfflineAt = readInteger(reader)),
    7: (reader) => (view.connectable = reader.bool()),
  });
  return view;
}

export function encodeUploadLogsRequest({
  commandId,
  uid,
  platform,
}: UploadLogsRequest): Uint8Array {
  const writer = protobuf.Writer.create();
  writer.uint32(tagOf(1, lengthDelimited)).string(commandId);
  writer.uint32(tagOf(2, lengthDelimited)).fork();
  writer.uint32(tagOf(1, lengthDelimited)).string(uid);
  writer.uint32(tagOf(2, lengthDelimited)).string(platform).ldelim();
  return writer.finish();
}

/** Throws if the bytes are no message. */
export function decodeUploadLogsRequest(bytes: Uint8Array): UploadLogsRequest {
  const request = { commandId: '', uid: '', platform: '' };
  readFields(bytes, {
    1: (reader) => (request.commandId = reader.string()),
    2: (reader) =>
      readFields(reader.bytes(), {
        1: (field) => (request.uid = field.string()),
        2: (field) => (request.platform = field.string()),
      }),
  });
  return request;
}
