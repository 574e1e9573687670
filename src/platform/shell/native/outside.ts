import { spawn } from 'node:child_process';
import { once } from 'node:events';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { delay } from '#shared/async/abort.ts';
import type { AddressMap } from '#shared/address-map.ts';
import { CodedError } from '#shared/errors.ts';

/** Where the person's browser finds a hosted service in development: on this machine, without TLS. */
export function toReachable(url: string, { hosts }: AddressMap): string {
  const { protocol, hostname, pathname, search, hash } = new URL(url);
  if (protocol !== 'https:' || !Object.hasOwn(hosts, hostname)) return url;
  return `http://127.0.0.1:${hosts[hostname]}${pathname}${search}${hash}`;
}

/** Hands the URL or path to the program that the system has for it. */
export async function openOutside(target: string): Promise<void> {
  await startProgram('xdg-open', [target]);
}

/** Selects the file in the file manager, or opens its folder where that is not possible. */
export async function showInFolder(file: string): Promise<void> {
  // In the text form of the call, an apostrophe would end the string.
  const url = pathToFileURL(file).href.replaceAll("'", '%27');
  const call = ['call', '--session', '--timeout=3', '--dest=org.freedesktop.FileManager1'];
  const method = [
    '--object-path=/org/freedesktop/FileManager1',
    '--method=org.freedesktop.FileManager1.ShowItems',
  ];
  try {
    await startProgram('gdbus', [...call, ...method, `['${url}']`, '']);
  } catch {
    await openOutside(path.dirname(file));
  }
}

/** Fails when the program is missing or fails at once. It may run on for as long as what it has opened. */
async function startProgram(program: string, args: string[]): Promise<void> {
  const child = spawn(program, args, { detached: true, stdio: 'ignore' });
  child.unref();
  const stop = new AbortController();
  const ended = once(child, 'exit', { signal: stop.signal });
  const exitCode = await Promise.race([
    ended.then(([code]) => code as number | null).catch(() => null),
    delay(2000, stop.signal).then(() => 0),
  ]).finally(() => stop.abort());
  if (exitCode !== 0)
    throw new CodedError('PROGRAM_FAILED', { details: { kind: 'shell', program } });
}
