import { randomUUID } from 'node:crypto';
import type { WebSocket } from 'ws';
import type * as z from 'zod';
import { Emitter } from '#shared/async/emitter.ts';
import {
  connectDeviceSchema,
  deleteDeviceSchema,
  DEVICE_SOCKET_PATH,
  type DeviceFrame,
  deviceFrameSchema,
  type DeviceView,
  DISCOVERY_PATH,
  GATEWAY_CLOSE_CODE,
  GATEWAY_ROUTE,
  MAX_GATEWAY_PAYLOAD_BYTES,
  NAME_NOT_COMPLIANT,
  publishedEventSchema,
  publishRecordsSchema,
  renameDeviceSchema,
} from '#shared/device-sync/gateway-frames.ts';
import {
  DEVICE_EVENT,
  DEVICE_STREAM,
  encodeConnectionView,
  encodeDeviceView,
  encodePushPack,
  encodeUploadLogsRequest,
  type PushEvent,
  UPLOAD_LOGS_EVENT,
} from '#shared/device-sync/push-pack.ts';
import { parseJson } from '#shared/json.ts';
import { json, type Route } from '../core/call.ts';
import { pingClient, type SocketRoute } from '../core/sockets.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';
import { accept, type Answer, answerCall, type Handler, parsed, refuse } from './device-calls.ts';
import {
  DeviceConnection,
  deviceOffline,
  DeviceRequestError,
  PushQueue,
} from './device-connection.ts';
import { DeviceLinks } from './device-links.ts';
import { DeviceSessions } from './device-sessions.ts';
import { type Device, DeviceStore, toDeviceView } from './device-store.ts';
import { DiscoverySigner } from './discovery.ts';

export interface DeviceChange {
  identityId: string;
  deviceId: string;
  kind: 'deleted' | 'name' | 'presence' | 'connectability';
}

interface Options {
  folder: string;
  accounts: Accounts;
  pingIntervalMs?: number;
}

/** Knows the user's computers and phones, and leads requests, events and pushes between them. */
export class DeviceService {
  /** Emits after a device has changed. Whoever serves a deleted device stops at once. */
  readonly changed = new Emitter<DeviceChange>();
  readonly sessions: DeviceSessions;
  readonly #accounts: Accounts;
  readonly #store: DeviceStore;
  readonly #signer: DiscoverySigner;
  readonly #pingIntervalMs: number;
  readonly #connections = new Map<string, DeviceConnection>();
  readonly #onlinePhones = new Set<string>();
  readonly #pushes = new Map<string, PushQueue>();
  readonly #links: DeviceLinks;

  constructor({ folder, accounts, pingIntervalMs = 20_000 }: Options) {
    this.#accounts = accounts;
    this.#store = new DeviceStore(folder);
    this.#signer = new DiscoverySigner(folder);
    this.#pingIntervalMs = pingIntervalMs;
    this.#links = new DeviceLinks((identityId, link) =>
      this.#pushToOnline(identityId, {
        streamId: DEVICE_STREAM,
        eventType: DEVICE_EVENT.connection,
        eventKey: link.targetDeviceId,
        data: encodeConnectionView(link),
      }),
    );
    this.sessions = new DeviceSessions({
      ask: (...request) => this.request(...request),
    });
  }

  get routes(): Route[] {
    return [{ method: 'GET', path: DISCOVERY_PATH, handle: () => json(this.#signer.answer()) }];
  }

  get socketRoutes(): SocketRoute[] {
    return [
      {
        path: DEVICE_SOCKET_PATH,
        accept: (call) => {
          const access = this.#accounts.requireAccess(call);
          return (socket) => this.#serve(socket, access, () => this.#accounts.requireAccess(call));
        },
      },
    ];
  }

  /** Lets another service answer the calls of computers to this route. */
  addRoute<Body>(
    route: string,
    schema: z.core.$ZodType<Body>,
    handle: (caller: Device, body: Body) => Answer,
  ): void {
    this.#handlers[route] = parsed(schema, handle);
  }

  list(identityId: string): DeviceView[] {
    return this.#store.list(identityId).map((device) => this.#view(device));
  }

  find(identityId: string, deviceId: string): DeviceView | undefined {
    const device = this.#store.find(identityId, deviceId);
    return device && this.#view(device);
  }

  /** Returns whether the computer has registered under this sign-in. */
  isSignedInAs(identityId: string, deviceId: string, signInId: string): boolean {
    return this.#store.find(identityId, deviceId)?.signInId === signInId;
  }

  addPhone(identityId: string, phone: Pick<Device, 'name' | 'platform'>): DeviceView {
    const device = this.#store.addPhone(identityId, phone);
    this.#announce(device, 'presence');
    return this.#view(device);
  }

  /** Notes whether a phone is connected. Computers are, as long as their socket is open. */
  noteOnline(identityId: string, deviceId: string, isOnline: boolean): void {
    const key = keyOf(identityId, deviceId);
    if (this.#onlinePhones.has(key) === isOnline) return;
    if (isOnline) this.#onlinePhones.add(key);
    else this.#onlinePhones.delete(key);
    this.#notePresence(identityId, deviceId, isOnline);
  }

  /** Returns false if there is no such device. A computer takes over a name that it has not chosen itself. */
  rename(identityId: string, deviceId: string, text: string, isOwnChoice = false): boolean {
    const name = text.replaceAll(/\p{Cc}+/gu, ' ').trim();
    const device = this.#store.update(identityId, deviceId, { name, isRenamed: !isOwnChoice });
    if (device) this.#announce(device, 'name');
    return device !== undefined;
  }

  /** Ends the access of a device at once. A computer may return after its next sign-in. */
  delete(identityId: string, deviceId: string): boolean {
    const device = this.#store.find(identityId, deviceId);
    if (!device) return false;
    const key = keyOf(identityId, deviceId);
    this.#store.delete(identityId, deviceId);
    const connection = this.#connections.get(key);
    this.#connections.delete(key);
    this.#onlinePhones.delete(key);
    this.#pushes.delete(key);
    connection?.close(GATEWAY_CLOSE_CODE.removed);
    this.sessions.forget(identityId, deviceId);
    this.#announce(device, 'deleted');
    return true;
  }

  /** Deletes a device for the user, and signs a computer out. `ownSignInId` is that of the computer that asks. */
  remove(identityId: string, deviceId: string, ownSignInId?: string): void {
    const signInId = this.#store.find(identityId, deviceId)?.signInId;
    this.delete(identityId, deviceId);
    if (signInId && signInId !== ownSignInId) this.#accounts.endSession(signInId);
  }

  /** Asks a computer for an operation. Throws a `DeviceRequestError` if it fails or if the computer is off. */
  async request(
    identityId: string,
    deviceId: string,
    method: string,
    params: unknown,
    options: { signal?: AbortSignal; timeoutMs?: number } = {},
  ): Promise<unknown> {
    const connection = this.#connections.get(keyOf(identityId, deviceId));
    if (!connection) throw deviceOffline();
    return connection.request(method, params, options);
  }

  /**
   * Begins a task on a computer with its first message, and returns its id. A repeated request has the same id and no further
   * effect. Throws a `DeviceRequestError` if the computer is off or admits no other devices.
   */
  async createTask(
    identityId: string,
    deviceId: string,
    { id, prompt }: { id: string; prompt: readonly object[] },
  ): Promise<string> {
    const device = this.find(identityId, deviceId);
    if (device?.presence === 'online' && !device.connectable) {
      const message = 'Remote access is off';
      const reason = 'REMOTE_ACCESS_OFF';
      throw new DeviceRequestError({ code: 'FAILED_PRECONDITION', reason, message });
    }
    const initialTurn = { operationId: id, prompt };
    return this.sessions.create(identityId, deviceId, { id, initialTurn });
  }

  /** Pushes events to one of the identity's computers, or to all. Those that are off get the latest ones later. */
  push(identityId: string, events: readonly PushEvent[], deviceId?: string): void {
    const pack = encodePushPack(events);
    if (pack.length > MAX_GATEWAY_PAYLOAD_BYTES) throw new Error('The push is too large');
    for (const { id, kind } of this.#store.list(identityId)) {
      if (kind !== 'computer' || (deviceId !== undefined && id !== deviceId)) continue;
      this.#pushesOf(keyOf(identityId, id)).add(pack);
    }
  }

  /** Asks the computers of an identity to upload their logs. */
  requestLogs(identityId: string, uid: string, platform = 'all'): void {
    const data = encodeUploadLogsRequest({ commandId: randomUUID(), uid, platform });
    const event = { streamId: DEVICE_STREAM, eventType: UPLOAD_LOGS_EVENT, eventKey: uid, data };
    this.push(identityId, [event]);
  }

  #serve(socket: WebSocket, access: Access, checkAccess: () => unknown): void {
    const identityId = access.identity.id;
    const connection = new DeviceConnection(socket, access.sessionId);
    let device: Device | undefined;
    const isCurrent = (): boolean =>
      device !== undefined && this.#connections.get(keyOf(identityId, device.id)) === connection;
    const hasAccess = (): boolean => {
      try {
        checkAccess();
        return true;
      } catch {
        connection.close(GATEWAY_CLOSE_CODE.tokenExpired);
        return false;
      }
    };

    /** A full disk must not end the program. */
    const guard = (work: () => void): void => {
      try {
        work();
      } catch (error) {
        console.error('Local services: Failed to serve a computer.', error);
        socket.terminate();
      }
    };

    const receive = (data: Buffer, isBinary: boolean): void => {
      // A connection that is being closed may still bring frames.
      if (socket.readyState !== socket.OPEN) return;
      const frame = isBinary ? undefined : deviceFrameSchema.safeParse(parseJson(data.toString()));
      if (!frame?.success) return connection.close(GATEWAY_CLOSE_CODE.invalidFrame);
      if (frame.data.type === 'register') {
        if (!hasAccess()) return;
        const { device: description } = frame.data;
        if (device && device.id !== description.id)
          return connection.close(GATEWAY_CLOSE_CODE.invalidFrame);
        const holder = this.#connections.get(keyOf(identityId, description.id));
        // Nobody else takes the place of a computer that is connected.
        if (holder && holder.signInId !== access.sessionId)
          return connection.close(GATEWAY_CLOSE_CODE.inUse);
        const known = device ?? this.#store.find(identityId, description.id);
        device = this.#store.register(identityId, access.sessionId, description);
        if (!device) return connection.close(GATEWAY_CLOSE_CODE.removed);
        this.#register(connection, device, known);
        if (description.connectable === false) this.sessions.forget(identityId, device.id);
        // The user has renamed the computer elsewhere.
        if (device.name !== description.name) this.#announce(device, 'name');
      } else if (!device || !isCurrent()) connection.close(GATEWAY_CLOSE_CODE.invalidFrame);
      else if (frame.data.type !== 'call') this.#receive(connection, device, frame.data);
      else if (hasAccess()) connection.send(answerCall(this.#handlers, device, frame.data));
    };
    socket.on('message', (data: Buffer, isBinary) => guard(() => receive(data, isBinary)));

    pingClient(socket, this.#pingIntervalMs, hasAccess);
    socket.on('close', () => {
      if (!device || !isCurrent()) return;
      const key = keyOf(identityId, device.id);
      this.#connections.delete(key);
      this.#pushesOf(key).connection = undefined;
      const { id } = device;
      guard(() => this.#notePresence(identityId, id, false));
    });
  }

  #register(connection: DeviceConnection, device: Device, known: Device | undefined): void {
    const { identityId, id } = device;
    const key = keyOf(identityId, id);
    const earlier = this.#connections.get(key);
    this.#connections.set(key, connection);
    connection.send({ type: 'registered' });
    if (earlier !== connection) {
      // The computer has lost the earlier connection before we noticed.
      earlier?.close(GATEWAY_CLOSE_CODE.replaced);
      this.#pushesOf(key).connection = connection;
      if (!earlier) this.#announce(device, 'presence');
      this.sessions.changed.emit({ identityId });
    }
    if (known && known.name !== device.name) this.#announce(device, 'name');
    if (known && known.connectable !== device.connectable) this.#announce(device, 'connectability');
  }

  #receive(
    connection: DeviceConnection,
    { identityId, id }: Device,
    frame: Exclude<DeviceFrame, { type: 'register' | 'call' }>,
  ): void {
    if (frame.type === 'response') connection.settle(frame);
    else this.#pushesOf(keyOf(identityId, id)).acknowledge(frame.mid, frame.status);
  }

  readonly #handlers: Record<string, Handler> = {
    [GATEWAY_ROUTE.listDevices]: ({ identityId }) => accept({ devices: this.list(identityId) }),
    [GATEWAY_ROUTE.renameDevice]: parsed(
      renameDeviceSchema,
      ({ identityId, id }, { device_id: deviceId = id, name }) => {
        if (!name.trim()) return refuse(422, NAME_NOT_COMPLIANT);
        const isFound = this.rename(identityId, deviceId, name, deviceId === id);
        return isFound ? accept() : refuse(404, 'DEVICE_NOT_FOUND');
      },
    ),
    [GATEWAY_ROUTE.deleteDevice]: parsed(deleteDeviceSchema, (caller, request) => {
      // Deleting again has no further effect.
      this.remove(caller.identityId, request.device_id, caller.signInId);
      return accept();
    }),
    [GATEWAY_ROUTE.connectDevice]: parsed(connectDeviceSchema, (caller, request) =>
      this.#connect(caller, request.target_device_id),
    ),
    [GATEWAY_ROUTE.publishRecords]: parsed(publishRecordsSchema, ({ identityId, id }, report) =>
      accept({ refused: this.sessions.publish(identityId, id, report) }),
    ),
    [GATEWAY_ROUTE.publishEvent]: parsed(publishedEventSchema, ({ identityId, id }, event) => {
      if (!this.sessions.addEvent(identityId, id, event)) return refuse(409, 'OTHER_COMPUTER');
      const { runtime_id, session_id, event_stream_id, seq, event_id } = event;
      return accept({ accepted: true, runtime_id, session_id, event_stream_id, seq, event_id });
    }),
  };

  #view(device: Device): DeviceView {
    const key = keyOf(device.identityId, device.id);
    return toDeviceView(device, this.#connections.has(key) || this.#onlinePhones.has(key));
  }

  #pushesOf(key: string): PushQueue {
    const queue = this.#pushes.get(key) ?? new PushQueue();
    this.#pushes.set(key, queue);
    return queue;
  }

  #notePresence(identityId: string, deviceId: string, isOnline: boolean): void {
    const change = isOnline ? { lastOnlineAt: Date.now() } : { lastOfflineAt: Date.now() };
    const device = this.#store.update(identityId, deviceId, change);
    if (device) this.#announce(device, 'presence');
  }

  /** Tells the services and the identity's computers that are connected. The others read the list when they return. */
  #announce(device: Device, kind: DeviceChange['kind']): void {
    const { identityId, id: deviceId } = device;
    this.changed.emit({ identityId, deviceId, kind });
    const event = {
      streamId: DEVICE_STREAM,
      eventType: DEVICE_EVENT[kind],
      eventKey: deviceId,
      data: encodeDeviceView(this.#view(device)),
    };
    // A computer knows everything about itself but a name that was given elsewhere.
    this.#pushToOnline(identityId, event, kind === 'name' ? undefined : deviceId);
    if (kind === 'deleted') this.#links.update(device, 'DELETED');
    else this.#links.update(device, device.connectable ? 'ACTIVE' : 'DISABLED');
  }

  #connect({ identityId, id: controllerDeviceId }: Device, targetDeviceId: string): Answer {
    const target = this.#store.find(identityId, targetDeviceId);
    const isOpen = target?.kind === 'computer' && target.connectable;
    if (!isOpen || targetDeviceId === controllerDeviceId) return refuse(409, 'NOT_CONNECTABLE');
    if (!this.#connections.has(keyOf(identityId, targetDeviceId)))
      return refuse(503, 'DEVICE_OFFLINE');
    return accept({ connection: this.#links.open(identityId, controllerDeviceId, targetDeviceId) });
  }

  #pushToOnline(identityId: string, event: PushEvent, exceptId?: string): void {
    for (const { deviceId, presence } of this.list(identityId))
      if (presence === 'online' && deviceId !== exceptId) this.push(identityId, [event], deviceId);
  }
}

function keyOf(identityId: string, deviceId: string): string {
  return JSON.stringify([identityId, deviceId]);
}
