import { spawn } from 'node:child_process';
import { once } from 'node:events';
import path from 'node:path';
import { delay } from '#shared/async/abort.ts';
import type { AddressMap } from '#shared/address-map.ts';
import { CodedError } from '#shared/errors.ts';
import type { Command } from './system.ts';
import { nativeSystem } from './systems.ts';

/** Rewrites the URL of a hosted service to its local development address, which has no TLS. */
export function toReachable(url: string, { hosts }: AddressMap): string {
  const { protocol, hostname, pathname, search, hash } = new URL(url);
  if (protocol !== 'https:' || !Object.hasOwn(hosts, hostname)) return url;
  return `http://127.0.0.1:${hosts[hostname]}${pathname}${search}${hash}`;
}

/** Opens the URL or path with its default application. */
export async function openOutside(target: string, system = nativeSystem()): Promise<void> {
  await startProgram(system.open(target));
}

/** Reveals the file in the file manager, or opens its folder where that is not supported. */
export async function showInFolder(file: string, system = nativeSystem()): Promise<void> {
  try {
    await startProgram(system.reveal(file), system.revealExitCodes);
  } catch {
    await openOutside(path.dirname(file), system);
  }
}

/** Starts a program without waiting for it to exit. Rejects if it is missing or fails immediately. */
async function startProgram([program, ...args]: Command, successes = [0]): Promise<void> {
  const child = spawn(program, args, { detached: true, stdio: 'ignore' });
  child.unref();
  const stop = new AbortController();
  const ended = once(child, 'exit', { signal: stop.signal });
  const exitCode = await Promise.race([
    ended.then(([code]) => code as number | null).catch(() => null),
    delay(2000, stop.signal).then(() => 0),
  ]).finally(() => stop.abort());
  if (exitCode === null || !successes.includes(exitCode))
    throw new CodedError('PROGRAM_FAILED', { details: { kind: 'shell', program } });
}
