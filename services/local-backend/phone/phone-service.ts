import { createHash, randomBytes, randomInt } from 'node:crypto';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import * as z from 'zod';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import type { NotificationCard } from '#shared/notification-center/inbox.ts';
import {
  changePhoneAccessSchema,
  deviceNameSchema,
  PHONE_SERVICE_PATH,
  type PhoneAccess,
  type PhonePairing,
} from '#shared/phone/access.ts';
import { type Call, HttpError, json, type Reply, type Route } from '../core/call.ts';
import { Connections } from '../core/connections.ts';
import { Router } from '../core/router.ts';
import { StateFile } from '../core/state-file.ts';
import type { DeviceService } from '../devices/device-service.ts';
import type { FileTransfers } from '../devices/file-transfers.ts';
import type { FeedbackService } from '../feedback/feedback-service.ts';
import type { Inbox, newMessageSchema } from '../notification-center/inbox.ts';
import type { SessionService } from '../sessions/session-service.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import { checkPhoneAddress } from './address-check.ts';
import { digitsOf, Pairings, type WaitingPhone } from './pairings.ts';
import { type Phone, PhonePage } from './phone-page.ts';
import { PhoneTasks } from './phone-tasks.ts';

const stateSchema = z.object({
  /**
   * The origins under which phones reach the page, by identity. Who else uses this computer must not lead them somewhere
   * else.
   */
  addresses: z.record(z.string(), z.string()),
  /** Kept between starts, because the user leads the address to it. */
  port: z.int(),
  /** The computers that admit phones, by their sign-in. */
  admissions: z.array(z.object({ identityId: z.string(), signInId: z.string() })).default([]),
  phones: z.array(
    z.object({ deviceId: z.string(), identityId: z.string(), tokenDigest: z.string() }),
  ),
});

interface Options {
  folder: string;
  accounts: Accounts;
  devices: DeviceService;
  sessions: SessionService;
  transfers: FileTransfers;
  inbox: Pick<Inbox, 'send'>;
  feedback: Pick<FeedbackService, 'isLocalOnly'>;
  now?: () => number;
}

/**
 * Lets the user's phones work with their tasks. They have a loopback port of their own, because the user leads an address
 * to it from outside, and the other port has pages that everybody on this computer may use.
 */
export class PhoneService {
  readonly #accounts: Accounts;
  readonly #devices: DeviceService;
  readonly #state: StateFile<z.infer<typeof stateSchema>>;
  readonly #pairings: Pairings;
  readonly #connections = new Connections();
  readonly #computerId = randomBytes(16).toString('base64url');
  readonly #inbox: Options['inbox'];
  readonly #page: PhonePage;
  readonly #router: Router;
  /** Aborts when a phone is removed or its identity closes the access. */
  readonly #endings = new Map<string, AbortController>();
  #server: Server | undefined;
  #following: Promise<void>;

  constructor(options: Options) {
    const { folder, accounts, devices, sessions, transfers, inbox, feedback, now } = options;
    this.#inbox = inbox;
    this.#accounts = accounts;
    this.#devices = devices;
    this.#pairings = new Pairings(now);
    this.#state = new StateFile({
      file: path.join(folder, 'phones.json'),
      schema: stateSchema,
      initial: () => ({ addresses: {}, port: 0, admissions: [], phones: [] }),
    });
    this.#page = new PhonePage({
      computerId: this.#computerId,
      tasks: new PhoneTasks({ folder, devices, sessions, transfers }),
      devices,
      feedback,
      findPairingAddress: (code) => this.#addressOf(this.#pairings.findIdentity(code)),
      findPhone: (token) => this.#findPhone(token),
      findDigits: (token) => this.#pairings.findDigits(digestOf(token)),
      claim: (code, phone, knownToken) => this.#claim(code, phone, knownToken),
    });
    this.#router = new Router(this.#page.routes);
    devices.changed.on(({ identityId, deviceId, kind }) => {
      if (kind === 'deleted') this.#forget(identityId, deviceId);
    });
    accounts.sessionEnded.on(() => this.#endClosed());
    this.#following = this.#followSwitch();
  }

  get routes(): Route[] {
    const route = (
      method: Route['method'],
      target: string,
      handle: (identityId: string, call: Call, signInId: string) => Reply | Promise<Reply>,
    ): Route =>
      this.#accounts.route(method, PHONE_SERVICE_PATH + target, ({ identity, sessionId }, call) =>
        handle(identity.id, call, sessionId),
      );
    return [
      route('GET', '/access', (identityId) => json(this.#describe(identityId))),
      route('PATCH', '/access', async (identityId, call, signInId) => {
        await this.#change({ identityId, signInId }, readBody(call, changePhoneAccessSchema));
        return json(this.#describe(identityId));
      }),
      route('GET', '/address', async (identityId, call) => {
        const address = this.#addressOf(identityId);
        if (!address || !this.#server) return refuse(409, 'PHONE_ACCESS_CLOSED');
        const fetch = this.#connections.fetchBy(call);
        return json({ state: await checkPhoneAddress(address, this.#computerId, fetch) });
      }),
      route('POST', '/pairings', (identityId) => {
        const address = this.#addressOf(identityId);
        if (!address || !this.#isOpenFor(identityId)) return refuse(409, 'PHONE_ACCESS_CLOSED');
        const { id, code } = this.#pairings.create(identityId);
        const link = `${address}/#${code}`;
        return json({ id, link, state: 'waiting' } satisfies PhonePairing);
      }),
      route('GET', '/pairings/:id', (identityId, { params }) => {
        const pairing = this.#pairings.find(identityId, params.id);
        if (!pairing) return refuse(404, 'PAIRING_NOT_FOUND');
        const { id, code, state, phone } = pairing;
        const link = `${this.#addressOf(identityId)}/#${code}`;
        const asking = phone && { phoneName: phone.name, digits: digitsOf(phone.tokenDigest) };
        return json({ id, link, state, ...asking } satisfies PhonePairing);
      }),
      route('POST', '/pairings/:id/decision', (identityId, call) => {
        const { isAllowed } = readBody(call, z.object({ isAllowed: z.boolean() }));
        const phone = this.#pairings.decide(identityId, call.params.id, isAllowed);
        if (!phone) return refuse(409, 'PAIRING_CLOSED');
        if (isAllowed) this.#admit(identityId, phone);
        return json({});
      }),
      route('DELETE', '/pairings/:id', (identityId, { params }) => {
        this.#pairings.cancel(identityId, params.id);
        return json({});
      }),
      route('PATCH', '/devices/:id', (identityId, call) => {
        const { name } = readBody(call, z.object({ name: deviceNameSchema }));
        const isKnown = this.#devices.rename(identityId, call.params.id ?? '', name);
        return isKnown ? json({}) : refuse(404, 'DEVICE_NOT_FOUND');
      }),
      route('DELETE', '/devices/:id', (identityId, { params }, signInId) => {
        this.#devices.remove(identityId, params.id ?? '', signInId);
        return json({});
      }),
    ];
  }

  /** Returns whether phones have access to the identity's tasks, or to those of any identity. */
  hasPhones(identityId?: string): boolean {
    return this.#state
      .read()
      .phones.some(
        ({ identityId: owner }) => owner === (identityId ?? owner) && this.#isOpenFor(owner),
      );
  }

  async close(): Promise<void> {
    for (const ending of this.#endings.values()) ending.abort();
    await this.#following;
    await closeServer(this.#server);
    this.#page.dispose();
  }

  #addressOf(identityId: string | undefined): string | undefined {
    return this.#state.read().addresses[identityId ?? ''];
  }

  #describe(identityId: string): PhoneAccess {
    const { port } = (this.#server?.address() as AddressInfo | null | undefined) ?? {};
    return {
      isOpen: this.#isOpenFor(identityId),
      address: this.#addressOf(identityId) ?? null,
      localAddress: port ? `http://127.0.0.1:${port}` : null,
      devices: this.#devices.list(identityId),
    };
  }

  /** Returns whether one of the computers on which the user is signed in admits phones. */
  #isOpenFor(identityId: string): boolean {
    const identity = this.#accounts.identities.find(({ id }) => id === identityId);
    const signIns = identity ? this.#accounts.sessionsOf(identity.userId) : [];
    return this.#state
      .read()
      .admissions.some((one) => one.identityId === identityId && signIns.includes(one.signInId));
  }

  async #change(
    admission: { identityId: string; signInId: string },
    { isOpen, address }: z.infer<typeof changePhoneAccessSchema>,
  ): Promise<void> {
    const { identityId } = admission;
    this.#state.update((state) => {
      const others = state.admissions.filter((one) => !isDeepStrictEqual(one, admission));
      return {
        ...state,
        ...(address !== undefined && { addresses: { ...state.addresses, [identityId]: address } }),
        ...(isOpen !== undefined && { admissions: isOpen ? [...others, admission] : others }),
      };
    });
    this.#endClosed();
    this.#following = this.#following.then(() => this.#followSwitch());
    await this.#following;
  }

  /** Opens or closes the port. */
  async #followSwitch(): Promise<void> {
    try {
      const { admissions, port } = this.#state.read();
      const isOpen = admissions.some(({ identityId }) => this.#isOpenFor(identityId));
      if (isOpen === (this.#server !== undefined)) return;
      if (this.#server) {
        const server = this.#server;
        this.#server = undefined;
        await closeServer(server);
        return;
      }
      this.#server = await this.#listen(port);
      const { port: actual } = this.#server.address() as AddressInfo;
      if (actual === port) return;
      // The address still leads to the old port. Whoever has taken it gets the tokens that phones send there.
      for (const { identityId, deviceId } of this.#state.read().phones)
        this.#devices.delete(identityId, deviceId);
      this.#state.update((state) => ({ ...state, port: actual }));
    } catch (error) {
      console.error('Local services: Failed to open or close the port for phones.', error);
    }
  }

  async #listen(port: number): Promise<Server> {
    const server = createServer((request, response) => {
      void this.#router.handle(request, response, false);
    });
    const open = (wanted: number): Promise<void> =>
      new Promise((resolve, reject) => {
        server.once('error', reject);
        server.listen(wanted, '127.0.0.1', () => {
          server.off('error', reject);
          resolve();
        });
      });
    await open(port || choosePort()).catch((error: unknown) => {
      if (!['EADDRINUSE', 'EACCES'].includes(errorCode(error) ?? '')) throw error;
      return open(choosePort());
    });
    return server;
  }

  #claim(
    code: string,
    phone: Pick<Phone, 'name' | 'platform'>,
    knownToken: string,
  ): string | undefined {
    // Another token would end the phone's access even if the user refuses.
    const token = this.#findPhone(knownToken) ? knownToken : randomBytes(32).toString('base64url');
    const isClaimed = this.#pairings.claim(code, { ...phone, tokenDigest: digestOf(token) });
    return isClaimed ? token : undefined;
  }

  #admit(identityId: string, phone: WaitingPhone): void {
    const { tokenDigest } = phone;
    const earlier = this.#state.read().phones.find((known) => known.tokenDigest === tokenDigest);
    if (earlier) this.#devices.delete(earlier.identityId, earlier.deviceId);
    const { deviceId } = this.#devices.addPhone(identityId, phone);
    const added = { deviceId, identityId, tokenDigest };
    this.#state.update((state) => ({ ...state, phones: [...state.phones, added] }));
    this.#inbox.send(identityId, describeAdmission(phone.name));
  }

  #findPhone(token: string): Phone | undefined {
    const { phones } = this.#state.read();
    const tokenDigest = digestOf(token);
    const phone = phones.find((known) => known.tokenDigest === tokenDigest);
    if (!phone || !this.#isOpenFor(phone.identityId)) return undefined;
    const { identityId, deviceId } = phone;
    const device = this.#devices.find(identityId, deviceId);
    if (!device) return undefined;
    const ending = this.#endings.get(deviceId) ?? new AbortController();
    this.#endings.set(deviceId, ending);
    const { deviceName: name, platform } = device;
    const address = this.#addressOf(identityId);
    return { identityId, deviceId, name, platform, address, signal: ending.signal };
  }

  #forget(identityId: string, deviceId: string): void {
    this.#end(deviceId);
    const isOther = (phone: { identityId: string; deviceId: string }): boolean =>
      phone.deviceId !== deviceId || phone.identityId !== identityId;
    if (this.#state.read().phones.every(isOther)) return;
    this.#state.update((state) => ({ ...state, phones: state.phones.filter(isOther) }));
  }

  /** Cuts off the phones that no computer admits any more. */
  #endClosed(): void {
    for (const { identityId, deviceId } of this.#state.read().phones)
      if (!this.#isOpenFor(identityId)) this.#end(deviceId);
  }

  #end(deviceId: string): void {
    this.#endings.get(deviceId)?.abort();
    this.#endings.delete(deviceId);
  }
}

/** Tells the user, who may not have been the one at the computer. */
function describeAdmission(name: string): z.infer<typeof newMessageSchema> {
  const cards = ['en', 'zh-CN'].map((language): [string, NotificationCard] => {
    const t = createTranslator(language);
    const actions = [{ label: t('phoneAccess.devices'), settingsPage: 'phone' }];
    const card = {
      title: t('phoneAccess.granted', { name }),
      pages: [{ text: t('phoneAccess.granted.text'), actions }],
    };
    return [language, card];
  });
  return { category: 'security', cards: Object.fromEntries(cards) };
}

/**
 * Returns a port below those that systems give to connections. One of them could hold the port at a later start, which would
 * cost the user all phones.
 */
function choosePort(): number {
  return randomInt(20_000, 32_768);
}

async function closeServer(server: Server | undefined): Promise<void> {
  if (!server) return;
  await new Promise((resolve) => {
    server.close(resolve);
    server.closeAllConnections();
  });
}

function digestOf(token: string): string {
  return createHash('sha256').update(token).digest('base64url');
}

function refuse(status: number, code: string): Reply {
  return json({ code }, status);
}

function readBody<Body>({ body }: Call, schema: z.ZodType<Body>): Body {
  const parsed = schema.safeParse(parseJson(body.toString()));
  if (parsed.success) return parsed.data;
  throw new HttpError('INVALID_REQUEST', refuse(400, 'INVALID_REQUEST'));
}
