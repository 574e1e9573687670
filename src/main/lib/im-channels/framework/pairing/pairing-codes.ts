import { randomInt } from 'node:crypto';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  now?: () => number;
  randomInt?: (limit: number) => number;
  log: CategoryLogger;
}

interface PairingCode {
  code: string;
  /** The sign-in for which the code was made. */
  activationKey: string;
  channelId: string;
  createdAt: number;
  expiresAt: number;
}

type CodeCheck = 'accepted' | 'wrong' | { lockedMinutes: number };

const lifetimeMs = 10 * 60_000;
const lockMs = 15 * 60_000;
const allowedMisses = 5;
const maxDraws = 100;
/** Without characters that are easily confused. Twelve of them hold 59 bits. */
const alphabet = '23456789ABCDEFGHJKMNPQRSTVWXYZ';
const format = /^[2-9A-HJKMNP-TV-Z]{4}(?:-[2-9A-HJKMNP-TV-Z]{4}){2}$/i;

/** Returns whether a message can only be meant as a pairing code. */
export function looksLikePairingCode(text: string): boolean {
  return format.test(text.trim());
}

/**
 * Makes the codes by which people pair themselves. A code works once, and after some wrong codes a sender has to
 * wait. The codes live only in memory.
 */
export class PairingCodes {
  readonly #deps: Required<Deps>;
  readonly #codes = new Map<string, PairingCode>();
  readonly #misses = new Map<string, { count: number; latest: number }>();

  constructor({ now = Date.now, randomInt: draw = randomInt, log }: Deps) {
    this.#deps = { now, randomInt: draw, log };
  }

  generateCode(channelId: string): { code: string; expiresAt: number } {
    const activationKey = requireChatIdentityScope().activationId;
    const createdAt = this.#deps.now();
    const expiresAt = createdAt + lifetimeMs;
    this.#dropExpired();
    const code = this.#drawFreeCode();
    this.#codes.set(code, { code, activationKey, channelId, createdAt, expiresAt });
    this.#deps.log.info('Pairing code generated', { channelId, expiresAt });
    return { code, expiresAt };
  }

  /** Consumes a code that somebody has sent to the channel. */
  consume(channelId: string, senderId: string, text: string): CodeCheck {
    const { now } = this.#deps;
    const sender = JSON.stringify([channelId, senderId]);
    this.#dropExpired();
    const misses = this.#misses.get(sender) ?? { count: 0, latest: 0 };
    if (misses.count >= allowedMisses) {
      return { lockedMinutes: Math.ceil((misses.latest + lockMs - now()) / 60_000) };
    }
    const code = this.#codes.get(text.trim().toUpperCase());
    const isValid =
      code?.channelId === channelId &&
      code.activationKey === requireChatIdentityScope().activationId;
    if (!isValid) {
      this.#misses.set(sender, { count: misses.count + 1, latest: now() });
      return 'wrong';
    }
    this.#codes.delete(code.code);
    this.#misses.delete(sender);
    return 'accepted';
  }

  clear(): void {
    this.#codes.clear();
    this.#misses.clear();
  }

  #drawFreeCode(): string {
    for (let draw = 0; draw < maxDraws; draw++) {
      const characters = Array.from(
        { length: 12 },
        () => alphabet[this.#deps.randomInt(alphabet.length)]!,
      );
      const code = characters.join('').replaceAll(/(?<=^.{4}|^.{8})/g, '-');
      if (!this.#codes.has(code)) return code;
    }
    throw new CodedError('CHANNEL_PAIRING_CODE_UNAVAILABLE');
  }

  #dropExpired(): void {
    const now = this.#deps.now();
    for (const [code, { expiresAt }] of this.#codes) if (now >= expiresAt) this.#codes.delete(code);
    for (const [sender, { latest }] of this.#misses) {
      if (now >= latest + lockMs) this.#misses.delete(sender);
    }
  }
}
