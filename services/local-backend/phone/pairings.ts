import { randomBytes, randomUUID } from 'node:crypto';
import type { PhonePairing } from '#shared/phone/access.ts';

/** For scanning the code, and again for the user's decision. */
const lifetimeMs = 2 * 60_000;

export interface WaitingPhone {
  name: string;
  platform: string;
  /** The digest of the token that the phone has received. It has no effect until the user allows the phone. */
  tokenDigest: string;
}

interface Pairing {
  id: string;
  identityId: string;
  code: string;
  state: PhonePairing['state'];
  expiresAt: number;
  phone?: WaitingPhone;
}

/** Holds the phones that are being connected, one for each identity. Nothing is stored. */
export class Pairings {
  readonly #pairings = new Map<string, Pairing>();
  readonly #now: () => number;

  constructor(now = Date.now) {
    this.#now = now;
  }

  /** Creates a code. An earlier one of the same identity stops working. */
  create(identityId: string): { id: string; code: string } {
    const [id, code] = [randomUUID(), randomBytes(24).toString('base64url')];
    const expiresAt = this.#now() + lifetimeMs;
    this.#pairings.set(identityId, { id, identityId, code, state: 'waiting', expiresAt });
    return { id, code };
  }

  find(identityId: string, id: string | undefined): Readonly<Pairing> | undefined {
    const pairing = this.#pairings.get(identityId);
    if (!pairing || pairing.id !== id) return undefined;
    const isOpen = ['waiting', 'asking'].includes(pairing.state);
    if (isOpen && pairing.expiresAt <= this.#now()) pairing.state = 'expired';
    return pairing;
  }

  /** Returns whose phone the code connects. */
  findIdentity(code: string): string | undefined {
    return this.#current().find((each) => each.code === code)?.identityId;
  }

  /** Presents a phone to the user. Returns false if the code is wrong, was used or has expired. */
  claim(code: string, phone: WaitingPhone): boolean {
    const pairing = this.#current().find((each) => each.code === code);
    if (pairing?.state !== 'waiting') return false;
    Object.assign(pairing, { state: 'asking', phone, expiresAt: this.#now() + lifetimeMs });
    return true;
  }

  /** Returns the phone if it waits for this decision. */
  decide(identityId: string, id: string | undefined, isAllowed: boolean): WaitingPhone | undefined {
    const pairing = this.find(identityId, id);
    if (pairing?.state !== 'asking') return undefined;
    this.#pairings.set(identityId, { ...pairing, state: isAllowed ? 'allowed' : 'refused' });
    return pairing.phone;
  }

  /** Returns the digits that a phone shows while the user decides about it. */
  findDigits(tokenDigest: string): string | undefined {
    const isWaiting = this.#current().some(
      ({ state, phone }) => state === 'asking' && phone?.tokenDigest === tokenDigest,
    );
    return isWaiting ? digitsOf(tokenDigest) : undefined;
  }

  cancel(identityId: string, id: string | undefined): void {
    if (this.find(identityId, id)) this.#pairings.delete(identityId);
  }

  #current(): Readonly<Pairing>[] {
    return [...this.#pairings.values()].flatMap(
      ({ identityId, id }) => this.find(identityId, id) ?? [],
    );
  }
}

/** Returns four digits by which the user recognises their phone. Nobody can choose its token. */
export function digitsOf(tokenDigest: string): string {
  const number = Buffer.from(tokenDigest, 'base64url').readUInt32BE();
  return String(number % 10_000).padStart(4, '0');
}
