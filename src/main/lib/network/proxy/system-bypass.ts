import { isIPv4, isIPv6 } from 'node:net';
import { domainToASCII } from 'node:url';
import { mergeBypassValues } from '../bypass-list.ts';

/** Keeps the operating system's proxy exceptions as a bypass list. */
export class SystemProxyBypass {
  readonly #readEntries: () => Promise<string[]>;
  #value = '';
  #generation = 0;
  #pending: Promise<void> | undefined;

  constructor(readEntries: () => Promise<string[]>) {
    this.#readEntries = readEntries;
  }

  get value(): string {
    return this.#value;
  }

  /** Reads the exceptions again in the "system" mode, and drops them in any other. Never rejects. */
  async refreshSystemProxyBypass(mode: string): Promise<void> {
    if (mode === 'system') {
      this.#pending ??= this.#read(++this.#generation);
      return this.#pending;
    }
    this.#generation += 1;
    this.#value = '';
    this.#pending = undefined;
  }

  async #read(generation: number): Promise<void> {
    const entries = await this.#readEntries().catch(() => []);
    if (generation !== this.#generation) return this.#pending;
    const rules = entries.flatMap((entry) => entry.split(/[;,]/));
    this.#value = mergeBypassValues(...rules.map(normalizeSystemBypassRule));
    this.#pending = undefined;
  }
}

/** Matches "10.0.0.0/8" and the shorter forms "169.254/16" of macOS and "192.168.*" of Windows. */
const ipv4Network = /^(\d+(?:\.\d+){0,3})(?:\/(\d+)|(?:\.\*)+)$/;

/** Returns the rule as other programs expect it in `NO_PROXY`, or undefined if it has no such form. */
export function normalizeSystemBypassRule(text: string): string | undefined {
  const rule = text.trim().toLowerCase().replace(/^\*\./, '.');
  if (rule === '*') return rule;
  const network = ipv4Network.exec(rule);
  if (network) return toNetwork(network);
  if (/[\s/*?@#<>=\\]/.test(rule)) return undefined;
  if (isIPv6(rule)) return `[${rule}]`;
  const [, host, port] = /^(\[.*\]|[^:]+)(?::(\d+))?$/.exec(rule) ?? [];
  const name = host && normalizeHost(host);
  if (!name || port === undefined) return name;
  return Number(port) >= 1 && Number(port) <= 65_535 ? `${name}:${Number(port)}` : undefined;
}

function normalizeHost(host: string): string | undefined {
  if (host.startsWith('[')) return isIPv6(host.slice(1, -1)) ? host : undefined;
  const dot = host.startsWith('.') ? '.' : '';
  const ascii = domainToASCII(host.slice(dot.length));
  return /^[\w-]+(?:\.[\w-]+)*\.?$/.test(ascii) ? dot + ascii : undefined;
}

function toNetwork([, start = '', prefix]: RegExpExecArray): string | undefined {
  const numbers = start.split('.');
  const address = [...numbers, 0, 0, 0].slice(0, 4).join('.');
  const bits = Number(prefix ?? numbers.length * 8);
  return isIPv4(address) && bits <= 32 ? `${address}/${bits}` : undefined;
}
