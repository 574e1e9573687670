import { BlockList, isIP } from 'node:net';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';

/** Summarises a bypass list for diagnostics without revealing its rules. */
export interface NoProxySummary {
  present: boolean;
  rule_count: number;
  contains_loopback: boolean;
  contains_dovri: boolean;
  value_hash?: string;
}

export function getNoProxyValueFromEnvironment(
  environment: NodeJS.ProcessEnv = process.env,
): string | undefined {
  return environment.no_proxy || environment.NO_PROXY || undefined;
}

/** Returns whether requests to the origin bypass the proxy. */
export function isProxyBypassed(origin: URL, noProxy: string | undefined): boolean {
  const host = origin.hostname.toLowerCase().replace(/^\[|\]$|\.$/g, '');
  if (isLoopbackHost(host)) return true;
  const port = origin.port || (origin.protocol === 'https:' ? '443' : '80');
  return rulesOf(noProxy).some((rule) => matches(rule.toLowerCase(), host, port));
}

/** Joins bypass lists into one without duplicates. */
export function mergeBypassValues(...values: (string | undefined)[]): string {
  return Array.from(new Set(values.flatMap((value) => rulesOf(value)))).join(',');
}

export function buildNoProxySummary(value: string | undefined): NoProxySummary {
  if (!value) {
    return { present: false, rule_count: 0, contains_loopback: false, contains_dovri: false };
  }
  const rules = rulesOf(value);
  return {
    present: true,
    rule_count: rules.length,
    contains_loopback: rules.some((rule) => isLoopbackHost(splitPort(rule).host)),
    contains_dovri: rules.some((rule) => rule.toLowerCase().includes('dovri')),
    value_hash: sha256Hex(value),
  };
}

function rulesOf(value = ''): string[] {
  return value
    .split(',')
    .map((rule) => rule.trim())
    .filter(Boolean);
}

/**
 * Tests one rule: "*", a domain with an optional leading dot, an address or a network, optionally with a port.
 */
function matches(rule: string, host: string, port: string): boolean {
  if (rule === '*') return true;
  if (rule.includes('/')) return isInNetwork(host, rule);
  const { host: name, port: onlyPort } = splitPort(rule);
  if (onlyPort && onlyPort !== port) return false;
  const domain = name.replace(/^\*?\./, '');
  return host === domain || (isIP(host) === 0 && host.endsWith(`.${domain}`));
}

function splitPort(rule: string): { host: string; port?: string } {
  const [, host, port] = /^\[?(.*?)\]?(?::(\d+))?$/.exec(rule) ?? [];
  return isIP(rule) === 6 || host === undefined ? { host: rule } : { host, port };
}

function isInNetwork(host: string, rule: string): boolean {
  const [network = '', prefix] = rule.split('/');
  const family = isIP(network);
  if (family === 0 || isIP(host) !== family || !/^\d{1,3}$/.test(prefix ?? '')) return false;
  if (Number(prefix) > (family === 4 ? 32 : 128)) return false;
  const type = family === 4 ? 'ipv4' : 'ipv6';
  const list = new BlockList();
  list.addSubnet(network, Number(prefix), type);
  return list.check(host, type);
}
